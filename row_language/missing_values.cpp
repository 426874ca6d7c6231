// Finds conditions that are true because a value is missing, and thus less than all numbers.
#include <algorithm>
#include <array>
#include <set>
#include <unordered_map>

#include "row_language/checks/checks.h"

namespace zolt {
namespace {

using namespace programs;

// Whether a condition may be false, or true, in rows without a value in a column: never, depending on other
// values, or because this one is missing.
enum Outcome : std::uint8_t { Never, ByOthers, ByMissing };
using Outcomes = std::array<Outcome, 2>;
Outcome OfBoth(Outcome a, Outcome b) { return std::min(a, b) == Never ? Never : std::max(a, b); }
Outcome OfAny(Outcome a, Outcome b) { return std::max(a, b); }

class MissingValueFinder {
 public:
  explicit MissingValueFinder(const AnalyzedText& itsText) : text(itsText), nodes(text.Parsed().tree.nodes) {
    for (const Node& node : nodes) {
      const auto& [first, second, third] = node.arguments;
      const Node* const literal = second ? text.TextLiteral(*second) : nullptr;
      const bool isMissing =
          literal ? TrimRight(std::string_view(literal->text)).empty() : second && IsMissingLiteral(*second);
      const bool isTest =
          node.kind == Node::Operation && (node.opcode == Opcode::IsMissingNumber || isMissing);
      if (isTest) AddNeeded(first, tested);
      const bool isJoined = node.kind == Node::And || node.kind == Node::Or || node.kind == Node::Not;
      if (!isJoined && !IsComparison(node) && !IsList(node)) continue;
      uses[&node] = {!text.Clause(), true};  // programs store 0, too
      const bool isOrder = isJoined ? ordered.contains(first) || ordered.contains(second)
                                    : !IsList(node) && node.opcode != Opcode::IsEqual;
      if (isOrder) ordered.insert(&node);
      if (isJoined) {
        uses.erase(first), uses.erase(second);
        continue;
      }
      // In programs, only region ~= 'East' may forget empty texts: mark = 'x' finds none, and programs of
      // models compare texts with their formatted values, and test these.
      if (first->isText && !(literal && isOrder) && !text.Clause()) continue;
      Compared& its = compared[&node];
      AddNeeded(first, its.first);
      AddNeeded(second, its.second);
      all.insert(its.first.begin(), its.first.end());
      all.insert(its.second.begin(), its.second.end());
    }
    FindUses();
  }

  // Whether rows are selected or changed, or get a truth value, because they have no value in a column. Not
  // if the text tests that.
  bool Selects(const KnownColumn& column) const {
    if (!all.contains(&column) || tested.contains(&column)) return false;
    std::unordered_map<const Node*, Outcomes> outcomes;
    for (const Node& node : nodes) outcomes.emplace(&node, Find(node, column, outcomes));  // arguments first
    return std::ranges::any_of(uses, [&](const auto& use) {
      const Outcomes& its = outcomes.at(use.first);
      return (use.second[0] && its[0] == ByMissing) || (use.second[1] && its[1] == ByMissing);
    });
  }

 private:
  using Columns = std::set<const KnownColumn*>;
  struct Compared {
    Columns first, second;  // whose missing values make an operand missing
  };

  void AddNeeded(const Node* value, Columns& needed) const {
    for (std::vector<const Node*> left{value}; !left.empty();) {
      const Node* const each = left.back();
      left.pop_back();
      if (!each) continue;
      if (const KnownColumn* const column = text.ColumnOf(*each)) needed.insert(column);
      if (each->kind != Node::Operation || !KeepsMissing(each->opcode)) continue;
      left.insert(left.end(), each->arguments.begin(), each->arguments.end());
    }
  }

  // Finds out for which outcomes of conditions statements are run.
  void FindUses() {
    const auto& statements = text.Parsed().statements;
    const std::vector<std::size_t> places = PlacesOfLabels(text.Parsed());
    for (const Statement& statement : statements) {
      if (statement.kind != Statement::JumpIf) continue;
      // `if` ends with a jump over the statements after `else`, a loop with one to its beginning.
      const std::size_t next = places[static_cast<std::size_t>(statement.label)];
      const Statement& last = statements[next - 1];
      const bool hasElse =
          last.kind == Statement::Jump && places[static_cast<std::size_t>(last.label)] > next + 1;
      auto& its = uses[statement.value];
      its[!statement.sense] = true;
      its[statement.sense] = hasElse && ordered.contains(statement.value);
    }
  }

  Outcomes Find(const Node& node, const KnownColumn& column,
                const std::unordered_map<const Node*, Outcomes>& known) const {
    if (node.kind == Node::Not) {
      const Outcomes& its = known.at(node.arguments[0]);
      return {its[1], its[0]};
    }
    if (node.kind == Node::And || node.kind == Node::Or) {
      const Outcomes &a = known.at(node.arguments[0]), &b = known.at(node.arguments[1]);
      return node.kind == Node::And ? Outcomes{OfAny(a[0], b[0]), OfBoth(a[1], b[1])}
                                    : Outcomes{OfBoth(a[0], b[0]), OfAny(a[1], b[1])};
    }
    const auto found = compared.find(&node);
    if (found == compared.end()) return {ByOthers, ByOthers};
    const auto& [first, second] = found->second;
    const bool isFirst = first.contains(&column), isSecond = second.contains(&column),
               isLess = node.opcode == Opcode::IsLess || node.opcode == Opcode::IsLessOrEqual,
               isGreater = node.opcode == Opcode::IsGreater || node.opcode == Opcode::IsGreaterOrEqual,
               isStrict = node.opcode == Opcode::IsLess || node.opcode == Opcode::IsGreater,
               isTrue = node.opcode == Opcode::IsUnequal || (isFirst ? isLess : isGreater);
    if (!isFirst && !isSecond) return {ByOthers, ByOthers};
    // Two missing values are equal. For clauses, only rows that they select are counted.
    if (text.Clause() && !isStrict && !(isFirst ? second : first).empty()) return {ByMissing, ByMissing};
    return isTrue ? Outcomes{Never, ByMissing} : Outcomes{ByMissing, Never};
  }

  const AnalyzedText& text;
  const std::deque<Node>& nodes;
  Columns all, tested;
  std::set<const Node*> ordered;  // conditions with comparisons other than tests for equality
  std::unordered_map<const Node*, Compared> compared;         // comparisons and lists
  std::unordered_map<const Node*, std::array<bool, 2>> uses;  // of the outcomes of whole conditions
};

}  // namespace

std::vector<Text> ParsedText::FindImplicitlyMissing() const {
  std::vector<Text> names;
  if (!analysis->Compiles()) return names;
  const MissingValueFinder finder(*analysis);
  for (const KnownColumn& column : analysis->Source().columns) {
    if (finder.Selects(column)) names.push_back(column.name);
  }
  return names;
}

}  // namespace zolt
