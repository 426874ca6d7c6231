// Programs that drop what they assign to names of their own, such as _numval_, in the end.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "results/program_text.h"

namespace zolt {

class ProgramLines : public ProgramText {
 public:
  using ProgramText::ProgramText;

  // Lines as they shall stand, with three blanks for each level. An empty one at the beginning doesn't count.
  void AddLines(std::string_view lines);
  // Items on as many lines as they take.
  void AddList(std::string_view head, const std::vector<std::string>& items, std::string_view end);
  void AddDrop();

 private:
  void AddDeeper(int levels, std::string_view line);

  std::vector<std::string> dropped;  // its own, as it writes them
};

}  // namespace zolt
