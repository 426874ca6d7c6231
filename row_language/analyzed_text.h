// Result of parsing a text for diagnostics: its syntax tree, with references to the columns of a table and to
// the source.
#pragma once

#include <map>
#include <optional>
#include <string_view>
#include <vector>

#include "row_language/lexer.h"
#include "row_language/mistakes.h"
#include "row_language/program.h"
#include "row_language/program_units.h"

namespace zolt::programs {

class AnalyzedText {
 public:
  explicit AnalyzedText(const SourceText& itsText);

  bool Compiles() const { return compiles; }
  const std::optional<CompileError>& Failure() const { return failure; }
  const Program& Parsed() const { return program; }
  const Node* Clause() const { return clause; }         // null for programs
  const KnownColumn* ColumnOf(const Node& node) const;  // null unless the node is a column
  // Whether the user can correct all of the text. Models keep the formulas of their columns.
  bool IsNew() const { return isNew; }

  // The kind of a value that is a date, also if it is a variable or a result.
  DateKind DatesOf(const Node& node) const;
  bool HasDates(const Node& node) const { return DatesOf(node) != DateKind::None; }
  // Whether the value is in days in some rows and in seconds in others.
  bool HasMixedDates(const Node& node) const { return units.mixed.contains(&node); }
  // The text literal or column that a variable always contains there. Returns other nodes unchanged.
  const Node& SourceOf(const Node& node) const;
  // The text literal that the node is, or that its variable always contains there. Null for other values.
  const Node* TextLiteral(const Node& node) const;

  // The characters of a literal, variable, element of an array, call or list in the source.
  TextView Spelling(const Node& node) const;

 private:
  void FindConstants();

  const SourceText& source;
  Program program;
  const Node* clause = nullptr;
  bool compiles = false;
  const bool isNew;
  std::optional<CompileError> failure;
  std::map<const Symbol*, const KnownColumn*> columns;
  std::map<const Symbol*, const Node*> constants;  // texts or columns of variables with a single assignment
  NodeUnits units;
};

// The text that must be changed so that values with different units can be compared, and the dates in it.
struct DateUses {
  std::vector<DatePosition> places;
  std::optional<Text> mistake;  // if the text can't be changed
};
DateUses FindDateUses(const AnalyzedText& analysis, TextView text);

// Sentences about texts that are used as numbers or conditions, although they are neither.
std::vector<Text> FindMisusedTexts(const AnalyzedText& analysis, const SourceText& source);

bool IsComparison(const Node& node);
// Whether the result of an operation is missing, and thus less than all numbers, if an operand is.
bool KeepsMissing(Opcode operation);
const Node& FirstLeaf(const Node& node);
inline bool IsLiteral(const Node& node) { return node.kind == Node::Text || node.kind == Node::Number; }

}  // namespace zolt::programs
