// Defaults for the inputs and the target of models.
#pragma once

#include <vector>

#include "programs/commands/command.h"

namespace zolt {

// Default inputs: all columns but the target and those that name or number the rows, which are reported.
// Empty if no column is excluded, as this is the server's default.
std::vector<Text> ChooseInputs(const ServerAddress& server, const TableRows& rows, const Text& target);

// The values of a target.
struct TargetValues {
  static constexpr std::int64_t kMost = 1024;

  bool areTexts;
  std::int64_t distinct;  // limited to kMost
  std::int64_t rows;      // with a value

  // Numbers with few distinct values, such as 0 and 1, may be classes. Measurements of a few rows aren't.
  bool MayBeClasses() const { return areTexts || distinct <= 2 || (distinct <= 10 && rows >= 2 * distinct); }
};
TargetValues AskTargetValues(const ServerAddress& server, const TableRows& rows, const Text& target);

}  // namespace zolt
