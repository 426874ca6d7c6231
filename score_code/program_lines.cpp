/*
 * Splits blocks of program text and long lists into lines at the right depth, and keeps track of
 * the program's own variables. AddLines passes each line to AddDeeper and records the names it
 * sees assigned, which AddDrop later writes through AddList. AddDrop therefore belongs after the
 * last AddLines, and variables assigned through a plain Add aren't dropped.
 */
#include "score_code/program_lines.h"

#include <algorithm>

namespace zolt {

void ProgramLines::AddLines(std::string_view lines) {
  if (lines.starts_with('\n')) lines.remove_prefix(1);
  std::size_t levels = 0;
  while (!lines.empty()) {
    const std::string_view line = lines.substr(0, lines.find('\n'));
    lines.remove_prefix(std::min(line.size() + 1, lines.size()));
    const std::size_t blanks = std::min(line.find_first_not_of(' '), line.size());
    const bool isContinuation = line.substr(blanks).starts_with('(');  // it belongs to the previous line
    if (!isContinuation) levels = blanks / Layout().indentation;
    const std::string_view own = line.substr(levels * Layout().indentation);
    AddDeeper(static_cast<int>(levels), own);

    std::string_view rest = own.substr(own.starts_with("do _") ? 3 : 0);
    const std::string_view name = rest.substr(0, rest.find(' '));
    rest.remove_prefix(name.size());
    // The name ends at the first blank, so an assignment is noticed only with a blank before the
    // equals sign: `_i_ = 1` is recorded, `_i_=1` isn't.
    const bool isAssigned = name.starts_with('_') && name.ends_with('_') && TrimBlanks(rest).starts_with('=');
    if (isAssigned && !std::ranges::count(dropped, name)) dropped.emplace_back(name);
  }
}

void ProgramLines::AddList(std::string_view head, const std::vector<std::string>& items,
                           std::string_view end) {
  std::string line(head);
  int depth = 0;
  const auto append = [&](std::string_view item) {
    // Leaves room for the program's base level, the list's own depth and a trailing blank: with 72
    // characters and 3 blanks per level, 68 on the first line and 65 on later ones.
    const std::size_t capacity =
        Layout().lineLength - static_cast<std::size_t>(1 + depth) * Layout().indentation - 1;
    if (line.size() + item.size() >= capacity) {
      AddDeeper(depth, line);
      line.clear();
      depth = 1;
    }
    (line += item) += ' ';
  };
  for (const std::string& item : items) append(item);
  append(end);
  AddDeeper(depth, line);
}

void ProgramLines::AddDrop() { AddList("drop ", dropped, ";"); }

void ProgramLines::AddDeeper(int levels, std::string_view line) {
  Indent(levels);
  Add(line);
  Indent(-levels);
}

}  // namespace zolt
