// Finds operands of `and`, `or` and `not` that aren't conditions, such as 'West' in region = 'East' or
// 'West', and comparisons with the result of these operators: age = (15 or 30).
#include <algorithm>
#include <optional>

#include "row_language/checks/checks.h"

namespace zolt::programs {
namespace {

bool IsJoined(const Node& node) { return node.kind == Node::And || node.kind == Node::Or; }
bool IsJoin(const Node& node) { return node.kind == Node::Operation && node.opcode == Opcode::Join; }
bool IsTruth(const Node& node) {
  const bool isTest = node.kind == Node::Operation && SignatureOf(node.opcode).result == OperandKind::None;
  return isTest || IsJoined(node) || node.kind == Node::Not;
}

Text Part(const AnalyzedText& text, std::size_t begin, std::size_t end) {
  return Text(text.Written().substr(begin, end - begin));
}

// A column of other numbers than 0 and 1 isn't a condition, and neither is a constant.
bool IsValue(const AnalyzedText& text, const Node& operand) {
  return text.IsConstant(operand) || text.HasOtherNumbers(operand);
}

// The comparison next to an operand of `and` or `or`: before a constant, as in age = 15 or 30, but behind a
// column, as in a or b > 8, if there is one. Null if it is in other parentheses or another statement.
const Node* FindComparison(const AnalyzedText& text, const Node& operand) {
  const SourceRange place = text.RangeOf(operand);
  const bool isConstant = text.IsConstant(operand);
  const Node* nearest = nullptr;
  std::pair<bool, std::size_t> least{true,
                                     text.Written().size()};  // whether it is on the other side, distance
  for (const Node& node : text.Parsed().tree.nodes) {
    const bool isWhole =
        IsComparison(node) && text.IsConstant(*node.arguments[1]) && !text.IsConstant(*node.arguments[0]);
    if (!isWhole) continue;
    const SourceRange range = text.RangeOf(node);
    const bool isBefore = range.end <= place.begin;
    if (!isBefore && range.begin < place.end) continue;
    const std::size_t begin = isBefore ? range.end : place.end, end = isBefore ? place.begin : range.begin;
    const TextView between = text.Written().substr(begin, end - begin);
    const std::pair distance{isBefore != isConstant, between.size()};
    if (between.find_first_of(U"();") != between.npos || distance >= least) continue;
    nearest = &node;
    least = distance;
  }
  return nearest;
}

// An operand of `node` that lacks a part of a comparison.
struct Incomplete {
  const Node *node, *operand;

  bool IsSecond() const { return node->arguments[1] == operand; }
};

// Replaces the `or` of this node.
Correction UseAnd(const AnalyzedText& text, const Node& node) {
  const std::size_t end = text.RangeOf(*node.arguments[0]).end;
  const Token word = Lexer(text.Written().substr(end)).Current();
  return Replace(text.Written(), end + word.position, end + word.end, U"and");
}

// The parts of the other comparison that the operand lacks. Nobody means region <> 'East' or region <>
// 'West', which is always true.
std::vector<Correction> Complete(const AnalyzedText& text, const Incomplete& its) {
  const Node* const comparison = FindComparison(text, *its.operand);
  if (!comparison) return {};
  const SourceRange all = text.RangeOf(*comparison), value = text.RangeOf(*comparison->arguments[0]),
                    constant = text.RangeOf(*comparison->arguments[1]), operand = text.RangeOf(*its.operand);
  std::vector<Correction> corrections;
  if (comparison->opcode == Opcode::IsUnequal && its.node->kind == Node::Or)
    corrections.push_back(UseAnd(text, *its.node));
  text.IsConstant(*its.operand)
      ? corrections.push_back({operand.begin, operand.begin, Part(text, value.begin, constant.begin)})
      : corrections.push_back(
            {operand.end, operand.end, Part(text, value.end, std::max(all.end, constant.end))});
  return corrections;
}

std::vector<Incomplete> FindIncomplete(const AnalyzedText& text) {
  std::vector<Incomplete> found;
  for (const Node& node : text.Parsed().tree.nodes) {
    if (!IsJoined(node)) continue;
    for (const Node* const operand : {node.arguments[0], node.arguments[1]}) {
      const bool isNumber = operand->kind == Node::Variable && !operand->isText,
                 isIncomplete = text.IsConstant(*operand) ||
                                (text.IsNew() && isNumber && FindComparison(text, *operand) &&
                                 text.HasOtherNumbers(*operand));
      if (isIncomplete) found.push_back({&node, operand});
    }
  }
  return found;
}
Text WithAllCompleted(const AnalyzedText& text, std::size_t place) {
  std::vector<Correction> corrections;
  for (const Incomplete& each : FindIncomplete(text))
    std::ranges::copy(Complete(text, each), std::back_inserter(corrections));
  std::ranges::sort(corrections, {}, &Correction::begin);
  return ApplyCorrections(text.Written(), place, corrections);
}

[[noreturn]] void Refuse(const AnalyzedText& text, const Incomplete& its) {
  Text sentence = Text(text.Whole(*its.operand)) + U" isn't a condition.";
  const std::size_t begin = text.RangeOf(*its.operand).begin;
  if (!Complete(text, its).empty()) sentence += U" Write: " + WithAllCompleted(text, begin);
  throw LikelyMistake{sentence};
}

// age = (15 or 30), (a and b) > 3, price = not 5
void CheckComparedTruth(const AnalyzedText& text, const Node& comparison) {
  const bool isFirst = IsTruth(*comparison.arguments[0]);
  const Node &joined = *comparison.arguments[isFirst ? 0 : 1],
             &other = *comparison.arguments[isFirst ? 1 : 0];
  const SourceRange all = text.RangeOf(comparison), range = text.RangeOf(joined), rest = text.RangeOf(other);
  const bool isUnequal = comparison.opcode == Opcode::IsUnequal;
  Text corrected;
  const Node& negated = *joined.arguments[0];
  if (joined.kind == Node::Not && negated.kind == Node::Text &&
      text.Written()[range.begin] == U'~') {  // city =~ '^Ne'
    Text pattern(text.Spelling(negated));
    pattern[1] == U'^' ? (void)pattern.erase(1, 1) : (void)pattern.insert(1, U"%");
    const std::size_t last = pattern.size() - 1;
    pattern[last - 1] == U'$' ? (void)pattern.erase(last - 1, 1) : (void)pattern.insert(last, U"%");
    corrected = MatchPattern(text.Whole(other), pattern, isUnequal);
  } else if (joined.kind == Node::Not && text.IsConstant(negated)) {
    corrected = Text(text.Whole(other)) + (isUnequal ? U" = " : U" <> ") + Text(text.Whole(negated));
  }
  std::vector<const Node*> parts;
  const Node* each = &joined;
  for (; IsJoined(*each) && each->kind == joined.kind; each = each->arguments[0])
    parts.push_back(each->arguments[1]);
  if (IsJoined(joined)) parts.push_back(each);
  if (corrected.empty() &&
      !std::ranges::any_of(parts, [&](const Node* part) { return IsValue(text, *part); }))
    return;
  const Text before = isFirst ? Text() : Part(text, rest.begin, range.begin),
             after = isFirst ? Part(text, range.end, rest.end) : Text();
  for (auto part = parts.rbegin(); part != parts.rend(); ++part) {
    const bool isOr = joined.kind == Node::Or && !isUnequal;
    if (!corrected.empty()) corrected += isOr ? U" or " : U" and ";
    corrected += before + Text(text.Whole(**part)) + after;
  }
  if (parts.size() > 1 && all.end - all.begin < text.Written().size()) corrected = U'(' + corrected + U')';
  throw LikelyMistake{Text(text.Whole(joined)) + U" is true or false. Write: " +
                      text.With({all.begin, all.end, corrected})};
}

// Whether a value is always unequal to one of two constants: region <> 'East' or not region = 'West'
bool IsAlwaysTrue(const AnalyzedText& text, const Node& node) {
  if (node.kind != Node::Or) return false;
  const auto findInequality = [&](const Node& operand) -> const Node* {
    const bool isNegated = operand.kind == Node::Not;
    const Node& comparison = isNegated ? *operand.arguments[0] : operand;
    const bool isIt = IsComparison(comparison) && text.IsConstant(*comparison.arguments[1]) &&
                      comparison.opcode == (isNegated ? Opcode::IsEqual : Opcode::IsUnequal);
    return isIt ? &comparison : nullptr;
  };
  const Node& left = *node.arguments[0];
  const Node *const first = findInequality(left.kind == Node::Or ? *left.arguments[1] : left),
                    *const second = findInequality(*node.arguments[1]);
  const auto haveSame = [&](std::size_t operand) {
    return text.Whole(*first->arguments[operand]) == text.Whole(*second->arguments[operand]);
  };
  return first && second && haveSame(0) && !haveSame(1);
}
void CheckInequalities(const AnalyzedText& text) {
  std::vector<Correction> corrections;
  for (const Node& node : text.Parsed().tree.nodes) {
    if (IsAlwaysTrue(text, node)) corrections.push_back(UseAnd(text, node));
  }
  if (corrections.empty()) return;
  std::ranges::sort(corrections, {}, &Correction::begin);
  throw LikelyMistake{U"With \"or\", this is true for all values. Write: " +
                      ApplyCorrections(text.Written(), corrections.front().begin, corrections)};
}

// 'East' || 'West', which is unlikely to mean 'EastWest'.
bool JoinsConstants(const AnalyzedText& text, const Node& node) {
  const Node* first = &node;
  while (IsJoin(*first) && text.IsConstant(*first->arguments[1])) first = first->arguments[0];
  return IsJoin(node) && text.IsConstant(*first);
}

}  // namespace

void CheckLogic(const AnalyzedText& text) {
  const Node* const clause = text.Clause();
  if (clause && clause->kind == Node::Text) Refuse(text, {clause, clause});
  for (const Node& node : text.Parsed().tree.nodes) {
    if (text.IsNew() && IsComparison(node) && IsTruth(*node.arguments[0]) != IsTruth(*node.arguments[1]))
      CheckComparedTruth(text, node);
  }
  if (text.IsNew()) CheckInequalities(text);
  for (const Statement& statement : text.Parsed().statements) {  // x = a or 0
    const Node* const value = statement.kind == Statement::Assign ? statement.value : nullptr;
    if (!value || value->kind != Node::Or || value->arguments[1]->kind != Node::Number ||
        !text.HasOtherNumbers(*value->arguments[0]))
      continue;
    throw LikelyMistake{Text(text.Whole(*value)) +
                        U" is 1 or 0. To replace missing values, write for example: if missing(" +
                        Text(text.Whole(*value->arguments[0])) + U") then ..."};
  }
  for (const Incomplete& its : FindIncomplete(text)) {
    // Programs that generate clauses begin or end them with a neutral element: 1 and region = 'East'.
    const Node& operand = *its.operand;
    const bool isNeutral =
        operand.kind == Node::Number && operand.number == (its.node->kind == Node::And ? 1 : 0);
    if (isNeutral && !its.IsSecond()) continue;
    const Node* const comparison = FindComparison(text, *its.operand);
    if (isNeutral && !(comparison && text.ColumnOf(*comparison->arguments[0]))) continue;
    if (operand.kind == Node::Number && !comparison) continue;
    Refuse(text, its);
  }
  for (const Node& node : text.Parsed().tree.nodes) {
    if (node.kind == Node::Not && node.arguments[0]->kind == Node::Text)
      Refuse(text, {&node, node.arguments[0]});
  }
}

// In `x = a || b = y`, the operator || is applied to `a` and `b`, since it has a higher precedence than
// comparisons.
void CheckJoinForOr(const AnalyzedText& text, const Node& node) {
  bool isForOr = false;
  if (IsJoin(node)) {
    isForOr = IsTruth(*node.arguments[0]) || IsTruth(*node.arguments[1]);
  } else if (IsComparison(node)) {
    const Node &first = *node.arguments[0], &second = *node.arguments[1];
    isForOr = (text.ColumnOf(first) && JoinsConstants(text, second)) || (IsJoin(first) && first.isShared) ||
              (IsJoin(first) && second.kind == Node::Number) || (IsJoin(second) && !first.isText);
  } else if (IsList(node) && IsComparison(*node.arguments[0])) {
    isForOr = IsJoin(*node.arguments[0]->arguments[1]);
  }
  if (!isForOr) return;
  SourceText corrected = text.Source();
  const std::size_t place = text.RangeOf(node).begin;
  std::vector<Correction> corrections;
  for (Lexer lexer(text.Written()); lexer.Current().kind != Token::End; lexer.Next()) {
    const Token& token = lexer.Current();
    if (token.Is("||")) corrections.push_back(Replace(text.Written(), token.position, token.end, U"or"));
  }
  corrected.text = Corrected(text.Written(), corrections);
  const AnalyzedText analysis(corrected);
  throw LikelyMistake{U"\"||\" concatenates texts. Use \"or\": " + WithAllCompleted(analysis, place)};
}

}  // namespace zolt::programs
