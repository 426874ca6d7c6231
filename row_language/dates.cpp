// Finds date literals, and conditions that include rows without a date unintentionally.
#include <algorithm>
#include <map>
#include <set>

#include "row_language/analyzed_text.h"
#include "row_language/lexer.h"
#include "row_language/mistakes.h"

namespace zolt {
namespace {

using namespace programs;

bool IsOfDates(Opcode function) {
  return function == Opcode::Year || function == Opcode::Month || function == Opcode::Day ||
         function == Opcode::Weekday;
}

// Operations whose result is a date, too.
bool KeepsDates(Opcode operation) {
  return operation == Opcode::Add || operation == Opcode::Subtract || operation == Opcode::Minimum ||
         operation == Opcode::Maximum;
}

// Operations whose result is missing, and thus less than all numbers, if an operand is.
bool KeepsMissing(Opcode operation) {
  constexpr Opcode kOthers[] = {Opcode::AddSkipping, Opcode::OrZero,  Opcode::IfPresent,
                                Opcode::Choose,      Opcode::Minimum, Opcode::Maximum};
  return operation >= Opcode::Add && operation <= Opcode::Weekday &&
         std::ranges::find(kOthers, operation) == std::end(kOthers);
}

using Columns = std::set<const KnownColumn*>;

// Adds the columns whose missing values make `value` missing.
void AddNeeded(const AnalyzedText& analysis, const Node* value, Columns& needed) {
  for (std::vector<const Node*> left{value}; !left.empty();) {
    const Node* const each = left.back();
    left.pop_back();
    if (!each) continue;
    if (const KnownColumn* const column = analysis.ColumnOf(*each)) needed.insert(column);
    if (each->kind != Node::Operation || !KeepsMissing(each->opcode)) continue;
    left.insert(left.end(), each->arguments.begin(), each->arguments.end());
  }
}

// Finds the places in a text where dates can be written.
class DateFinder {
 public:
  explicit DateFinder(const SourceText& itsText) : source(itsText), analysis(source) {}

  std::vector<DatePosition> Find() {
    if (!analysis.Compiles()) return {};
    for (const Node& node : analysis.Parsed().tree.nodes) Look(node);
    for (const Statement& statement : analysis.Parsed().statements) {
      if (statement.kind != Statement::Assign) continue;
      const KnownColumn* const column = analysis.ColumnOf(*statement.target);
      if (column && column->isDate) AddConstant(*statement.value, *column);
    }
    std::ranges::sort(places, {}, &DatePosition::begin);
    const auto isSame = [](const DatePosition& a, const DatePosition& b) { return a.begin == b.begin; };
    const auto twice = std::unique(places.begin(), places.end(), isSame);  // of lists with numbers and texts
    places.erase(twice, places.end());
    return std::move(places);
  }

 private:
  void Look(const Node& node) {
    const KnownColumn* column = analysis.ColumnOf(node);
    if (column && column->isDate) dated.emplace(&node, column);
    if (node.kind != Node::Operation) return;
    for (const Node* const each : node.arguments) {
      const auto known = dated.find(each);
      if (known != dated.end()) column = known->second;
    }
    if (!column || node.isText) return;  // a date that is formatted as a text is compared with texts
    if (IsOfDates(node.opcode)) {
      if (column->hasTimes && node.arguments[0]->kind == Node::Variable)
        Add(*node.arguments[0], {.hasTimes = true, .isColumn = true});
      return;
    }
    if (node.opcode == Opcode::IsAmongNumbers) return AddList(node, *column);
    for (const Node* const each : node.arguments) {
      const bool isSubtracted = node.opcode == Opcode::Subtract && each == node.arguments[1];
      if (each && !dated.contains(each)) AddConstant(*each, *column, isSubtracted);
    }
    if (KeepsDates(node.opcode)) dated.emplace(&node, column);
  }

  // 2015-01-31 without quotes is parsed as a difference whose first operand is a literal.
  void AddConstant(const Node& value, const KnownColumn& column, bool isSubtracted = false) {
    const Node* first = &value;
    while (first->kind == Node::Operation && first->opcode == Opcode::Subtract) first = first->arguments[0];
    if (IsLiteral(*first)) Add(*first, {.hasTimes = column.hasTimes, .isSubtracted = isSubtracted});
  }
  void Add(const Node& leaf, DatePosition place) {
    if (leaf.position >= source.text.size()) return;  // a value that isn't in the source
    place.begin = leaf.position;
    place.end = leaf.position + analysis.Spelling(leaf).size();
    places.push_back(place);
  }
  void AddList(const Node& list, const KnownColumn& column) {
    for (Lexer lexer(source.text.substr(list.position)); !lexer.Current().Is(")"); lexer.Next()) {
      const Token& token = lexer.Current();
      if (token.kind == Token::Symbol) continue;
      places.push_back({list.position + token.position, list.position + token.end, column.hasTimes});
    }
  }

  const SourceText& source;
  const AnalyzedText analysis;
  // Values that are dates, with the column that makes them so.
  std::map<const Node*, const KnownColumn*> dated;
  std::vector<DatePosition> places;
};

}  // namespace

std::vector<DatePosition> FindDates(const SourceText& source) { return DateFinder(source).Find(); }

std::vector<Text> FindImplicitlyMissing(const SourceText& clause) {
  const AnalyzedText analysis(clause);
  Columns open, told;
  if (!analysis.Compiles()) return {};
  const auto& nodes = analysis.Parsed().tree.nodes;
  const bool hasNot = std::ranges::find(nodes, Node::Not, &Node::kind) != nodes.end();
  for (const Node& node : nodes) {
    if (node.kind != Node::Operation) continue;
    const Node* const second = node.arguments[1];
    const bool isLess = node.opcode == Opcode::IsLess || node.opcode == Opcode::IsLessOrEqual,
               isGreater = node.opcode == Opcode::IsGreater || node.opcode == Opcode::IsGreaterOrEqual,
               isOther = node.opcode == Opcode::IsUnequal, isAmong = node.opcode == Opcode::IsAmongNumbers;
    const bool isMissing = second && second->kind == Node::Number && IsMissing(second->number);
    if (isLess || isOther || (hasNot && (IsComparison(node) || isAmong))) {
      AddNeeded(analysis, node.arguments[0], open);
    }
    if (isGreater || isOther || (hasNot && IsComparison(node))) AddNeeded(analysis, second, open);
    if (node.opcode == Opcode::IsMissingNumber || isMissing) AddNeeded(analysis, node.arguments[0], told);
  }
  std::vector<Text> names;
  for (const KnownColumn& column : clause.columns) {
    if (open.contains(&column) && !told.contains(&column)) names.push_back(column.name);
  }
  return names;
}

}  // namespace zolt
