// Builds programs in the language of clauses and formulas for clients, such as fitted models that can be
// applied to other tables.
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

// How the lines of a program are laid out in the rows of a table.
struct ProgramLayout {
  std::size_t lineLength = 72;
  std::size_t indentation = 3;  // blanks per level
  std::size_t rowLength = 1024;
  bool hasComments = false;
  bool hasRowPerLine = false;  // else each row of the table contains as many lines as fit
};

// A program to which lines are added. All texts are in UTF-8.
class ProgramText {
 public:
  explicit ProgramText(const ProgramLayout& itsLayout) : layout(itsLayout) {}

  const ProgramLayout& Layout() const { return layout; }

  // Renames a variable of the program, such as _numval_, if a column has the same name. Doesn't change quoted
  // names, which denote columns (see ColumnInProgram).
  void ReserveName(const Text& columnName);

  void Indent(int levels) { level += levels; }
  // Adds one or several lines. Long lines are broken at blanks outside of quotes, comments and brackets.
  void Add(std::string_view line = {});
  // Does nothing if comments are disabled.
  void AddComment(std::string_view text);
  // Adds a box of comment lines.
  void AddComments(std::initializer_list<std::string_view> lines);

  // Returns the program as a table with a text column, "ULBCode".
  QJTable Finish(TextView name);

 private:
  std::string Blanks() const {
    return std::string(static_cast<std::size_t>(level) * layout.indentation, ' ');
  }
  std::string WithOwnNames(std::string_view line) const;
  void Break(std::string_view line);
  void Append(std::string_view line);

  const ProgramLayout layout;
  std::vector<std::string> taken;  // column names that look like variables of the program
  int level = 1;
  std::vector<std::string> rows;
  bool isOpen = false;  // whether the last row can take more lines
};

// Modifies a text so that it can't end the comment that contains it.
std::string CommentText(std::string_view text);

}  // namespace zolt
