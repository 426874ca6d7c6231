// A text that a person wrote, parsed once for everything that its reader wants to know: its syntax tree, with
// references to the columns of a table and to the source.
#pragma once

#include <algorithm>
#include <array>
#include <iterator>
#include <map>
#include <optional>
#include <string>
#include <unordered_set>
#include <vector>

#include "host/api/missing.h"
#include "row_language/checks/constants.h"
#include "row_language/lexer.h"
#include "row_language/mistakes.h"
#include "row_language/program.h"
#include "row_language/program_units.h"

namespace zolt::programs {

// The text that must be changed so that values with different units can be compared, and the dates in it.
struct DateUses {
  std::vector<DatePosition> places;
  std::optional<Text> mistake;  // if the text can't be changed
};

// A value that a variable has in all rows.
struct AssignedValue {
  const Node* value = nullptr;  // null: as before the program
  Text written{};               // with columns only; empty if the parser has added it

  bool operator==(const AssignedValue& other) const {
    return value == other.value || (!written.empty() && written == other.written);
  }
};

using NodePair = std::pair<const Node*, const Node*>;

class AnalyzedText {
 public:
  explicit AnalyzedText(SourceText itsSource);
  AnalyzedText(const AnalyzedText&) = delete;
  AnalyzedText& operator=(const AnalyzedText&) = delete;

  const SourceText& Source() const { return source; }
  TextView Written() const { return source.text; }
  bool Compiles() const { return !failure; }
  const std::optional<CompileError>& Failure() const { return failure; }
  const Program& Parsed() const { return program; }
  const std::deque<Node>& Nodes() const { return program.tree.nodes; }      // arguments first
  const std::vector<NodePair>& Assignments() const { return assignments; }  // targets and values
  const Node* Clause() const { return clause; }                             // null for programs
  // Whether the user can correct all of the text. Models keep the formulas of their columns.
  bool IsNew() const { return isNew; }

  // The column that the node is, or that its variable always contains there. Null for other values.
  const KnownColumn* ColumnOf(const Node& node) const;
  // Whether the node is a column without values, which gets its type from appended rows.
  bool IsEmptyColumn(const Node& node) const {
    return node.symbol && node.symbol->isInput && !columns.contains(node.symbol);
  }
  // Whether the node is a variable or column that the program has assigned in no row so far.
  bool IsUnchanged(const Node& node) const { return unchanged.contains(&node); }
  // Whether the program reads the variable where its value isn't known, as it depends on conditions.
  bool Varies(const Symbol& variable) const { return varying.contains(&variable); }
  // The value that a variable has there in all rows. Returns other nodes unchanged, also changed columns.
  const Node& SourceOf(const Node& node) const {
    const auto found = columns.contains(node.symbol) ? sources.end() : sources.find(&node);
    return found == sources.end() ? node : *found->second->value;
  }
  // The text literal that the node is, or that its variable always contains there. Null for other values.
  const Node* TextLiteral(const Node& node) const {
    const Node& value = SourceOf(node);
    return value.kind == Node::Text ? &value : nullptr;
  }
  // Whether the value is written in the text, also as a calculation or by a variable.
  bool IsConstant(const Node& node) const;

  // The kind of a value that is a date, also if it is a variable or a result.
  DateKind DatesOf(const Node& node) const {
    const auto found = units.units.find(&node);
    return found == units.units.end() ? DateKind::None : found->second.kind;
  }
  // The kind of dates that the target of an assignment has in all rows.
  DateKind DatesInTarget(const Node& target) const;
  bool HasDates(const Node& node) const { return DatesOf(node) != DateKind::None; }
  // Whether the value is in days in some rows and in seconds in others.
  bool HasMixedDates(const Node& node) const { return units.mixed.contains(&node); }
  const DateUses& Dates() const { return dates; }

  // Whether the node is in the source, unlike values that the parser adds or copies.
  bool IsWritten(const Node& node) const { return node.position < source.text.size(); }
  // The constants of a list, without their signs.
  std::vector<TextView> ElementsOf(const Node& list) const;
  // The characters of a value with all its operands.
  SourceRange RangeOf(const Node& value) const;
  TextView Whole(const Node& value) const;  // without parentheses around it
  // The node, or the one around it if the source has no characters of its own for it: a < b < c, x not in (1)
  const Node& Located(const Node& part) const;
  // Texts that replace parts of a value.
  using Replacements = std::map<const Node*, Text>;
  Text Replace(const Node& value, const Replacements& parts) const;
  // The value in parentheses for clauses, with the sources of its variables. Empty if it doesn't only depend
  // on columns.
  Text InClauses(const Node& value) const;

 private:
  void FindSources();
  std::optional<Text> WithColumns(const Node& value) const;

  SourceText source;
  Program program;
  std::vector<NodePair> assignments;
  const Node* clause = nullptr;
  const bool isNew;
  std::optional<CompileError> failure;
  std::map<const Symbol*, const KnownColumn*> columns;
  std::deque<AssignedValue> values;
  std::unordered_map<const Node*, const AssignedValue*> sources;  // of variables and changed columns
  std::unordered_set<const Node*> unchanged;
  std::unordered_set<const Symbol*> varying;
  NodeUnits units;
  DateUses dates;
};

DateUses FindDateUses(const AnalyzedText& text);
bool MeetsDate(const AnalyzedText& text, const Node& literal);  // whether a date can be written in its place

// Whether the node is one of these operations.
template <typename... Opcodes>
bool Is(const Node& node, Opcodes... operations) {
  return node.kind == Node::Operation && ((node.opcode == operations) || ...);
}
// The same for all from `first` to `last`, in the order of operations.def.
inline bool IsIn(const Node& node, Opcode first, Opcode last) {
  return node.kind == Node::Operation && first <= node.opcode && node.opcode <= last;
}
inline bool IsOrder(const Node& node) { return IsIn(node, Opcode::IsLess, Opcode::IsGreaterOrEqual); }
inline bool IsComparison(const Node& node) { return IsIn(node, Opcode::IsEqual, Opcode::IsGreaterOrEqual); }
inline bool IsList(const Node& node) { return Is(node, Opcode::IsAmongNumbers); }
inline bool IsSum(const Node& node) { return Is(node, Opcode::Add, Opcode::Subtract); }
inline bool IsProduct(const Node& node) { return Is(node, Opcode::Multiply, Opcode::Divide); }
inline bool IsCalculation(const Node& node) { return IsIn(node, Opcode::Add, Opcode::Negate); }
inline bool IsJoined(const Node& node) { return node.kind == Node::And || node.kind == Node::Or; }
inline bool IsTextLiteral(const Node& node) { return node.kind == Node::Text; }
inline bool IsLiteral(const Node& node) { return IsTextLiteral(node) || node.kind == Node::Number; }
inline bool IsMissingLiteral(const Node& node) {  // a dot
  return node.kind == Node::Number && IsMissing(node.number);
}
bool IsTruth(const Node& node);  // whether the result is true or false
// Whether a comparison or list, or its negation, is true for lower, equal and greater values of the operand.
std::array<bool, 3> AcceptedOrders(const Node& comparison, std::size_t operand);
// Whether the result of an operation is missing, and thus less than all numbers, if an operand is.
inline bool KeepsMissing(const Node& node) {
  return IsCalculation(node) || IsIn(node, Opcode::Absolute, Opcode::Weekday) ||
         IsIn(node, Opcode::Left, Opcode::Substring);
}
// Whether the value is a sum, minimum or maximum of those operands that aren't missing.
inline bool LeavesOutMissing(const Node& value) {
  return Is(value, Opcode::AddSkipping, Opcode::Minimum, Opcode::Maximum);
}
// year(), month(), day() and weekday()
inline bool IsOfDates(const Node& call) { return IsIn(call, Opcode::Year, Opcode::Weekday); }
// The operands of a comparison or calculation in both orders.
inline std::array<NodePair, 2> BothOrders(const Node& node) {
  const auto& [first, second, third] = node.arguments;
  return {NodePair(first, second), NodePair(second, first)};
}
// The operands that an operation uses as texts or numbers, into which it converts others.
std::vector<const Node*> OperandsAs(OperandKind kind, const Node& operation);
// Calls `visit` for a value, then for its operands and theirs where it returns true.
template <typename Visit>
void VisitOperands(const Node& value, Visit visit) {
  for (std::vector<const Node*> left{&value}; !left.empty();) {
    const Node& each = *left.back();
    left.pop_back();
    if (!visit(each)) continue;
    std::ranges::copy_if(each.arguments, std::back_inserter(left), [](const Node* node) { return node; });
  }
}
// Whether a value or any of its operands, and theirs, is like that.
template <typename Test>
bool HasPart(const Node& value, Test test) {
  bool isFound = false;
  VisitOperands(value, [&](const Node& part) { return !(isFound |= test(part)); });
  return isFound;
}

}  // namespace zolt::programs
