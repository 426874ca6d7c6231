// Programs that the server writes for its clients in the language of clauses and formulas, such as fitted
// models that they can apply to other tables.
//
//   ProgramText program({.hasComments = true});
//   program.Add("if missing(x) then do;");
//   program.Indent(1);
//   program.Add("_badval_ = 1;");
//   ...
//   program.Finish(U"CodeGen");
#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "host/api/results.h"

namespace zolt {

struct ProgramLayout {
  std::size_t lineLength = 72;
  std::size_t indentation = 3;  // blanks for each level
  std::size_t rowLength = 1024;
  bool hasComments = false;
  bool hasRowPerLine = false;  // otherwise a row of the table has as many lines as it can take
};

// Texts are in UTF-8.
class ProgramText {
 public:
  explicit ProgramText(const ProgramLayout& itsLayout) : layout(itsLayout) {}

  const ProgramLayout& Layout() const { return layout; }

  // From now on the program calls a variable of its own otherwise, such as _numval_, where a column has that
  // name. What stands in quotes stays as it is: columns do (ColumnInProgram).
  void KeepName(const Text& columnName);

  void Indent(int levels) { level += levels; }
  // A line, or several: where it's too long it is broken at blanks outside of quotes, comments and brackets.
  void Add(std::string_view line = {});
  // Nothing without comments.
  void AddComment(std::string_view text);
  // A box around lines of comments.
  void AddComments(std::initializer_list<std::string_view> lines);

  // The table of what has been written: one column of text, "ULBCode".
  QJTable Finish(TextView name);

 private:
  std::string Blanks() const {
    return std::string(static_cast<std::size_t>(level) * layout.indentation, ' ');
  }
  std::string WithOwnNames(std::string_view line) const;
  void Break(std::string_view line);
  void Append(std::string_view line);

  const ProgramLayout layout;
  std::vector<std::string> taken;  // names that look like the program's own
  int level = 1;
  std::vector<std::string> rows;
  bool isOpen = false;  // the last row takes more lines
};

// Text that a comment can hold without being ended by it.
std::string CommentText(std::string_view text);

}  // namespace zolt
