// A program that drops its own variables, such as _numval_, at the end.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "score_code/program_text.h"

namespace zolt {

class ProgramLines : public ProgramText {
 public:
  using ProgramText::ProgramText;

  // Adds lines that are indented with three blanks per level. Ignores an empty first line.
  void AddLines(std::string_view lines);
  // Adds a list, broken into as many lines as necessary.
  void AddList(std::string_view head, const std::vector<std::string>& items, std::string_view end);
  void AddDrop();

 private:
  void AddDeeper(int levels, std::string_view line);

  std::vector<std::string> dropped;  // variables assigned by the program itself
};

}  // namespace zolt
