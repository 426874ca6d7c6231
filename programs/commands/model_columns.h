// What models learn from, and how, where people leave it open.
#pragma once

#include <vector>

#include "programs/commands/command.h"

namespace zolt {

// The inputs of a model when none are named: all other columns, apart from texts that differ in nearly all
// rows, such as names. Says which columns are left out. Empty when there are none.
std::vector<Text> ChooseInputs(const ServerAddress& server, const TableRows& rows, const Text& target);

// The values of a target.
struct TargetValues {
  static constexpr std::int64_t kMost = 1024;

  bool areTexts;
  std::int64_t distinct;  // kMost when there are more

  // Few different numbers, such as 0 and 1, may stand for classes.
  bool MayBeClasses() const { return areTexts || distinct <= 10; }
};
TargetValues AskTargetValues(const ServerAddress& server, const TableRows& rows, const Text& target);

}  // namespace zolt
