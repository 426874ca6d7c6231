// Programs that have names of their own, such as _numval_. Columns that are called so keep their names, and
// the program uses others; what it assigns to its own is dropped in the end.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "results/program_text.h"

namespace zolt {

class ProgramLines : public ProgramText {
 public:
  using ProgramText::ProgramText;

  void KeepName(const Text& columnName);

  // Lines as they shall stand, with three blanks for each level. An empty one at the beginning doesn't count.
  void AddLines(std::string_view lines);
  // Items on as many lines as they take.
  void AddList(std::string_view head, const std::vector<std::string>& items, std::string_view end);
  void AddDrop();

 private:
  std::string WithOwnNames(std::string_view line) const;
  void AddDeeper(int levels, std::string_view line);

  std::vector<std::string> taken;    // names that look like the program's own
  std::vector<std::string> dropped;  // its own, as it writes them
};

}  // namespace zolt
