// Finds operands of `and`, `or` and `not` that aren't conditions, such as 'West' in region = 'East' or
// 'West', and comparisons with the result of these operators: age = (15 or 30).
#include <algorithm>
#include <array>
#include <functional>
#include <optional>

#include "row_language/checks/checks.h"
#include "row_language/where.h"

namespace zolt::programs {
namespace {

bool IsJoin(const Node& node) { return Is(node, Opcode::Join); }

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
  for (const Node& node : text.Nodes()) {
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

// Replaces the `or` of this node by `and`, or the reverse.
Correction UseOther(const AnalyzedText& text, const Node& node) {
  const std::size_t end = text.RangeOf(*node.arguments[0]).end;
  const Token word = Lexer(text.Written().substr(end)).Current();
  return Replace(text.Written(), end + word.position, end + word.end, node.kind == Node::Or ? U"and" : U"or");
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
    corrections.push_back(UseOther(text, *its.node));
  text.IsConstant(*its.operand)
      ? corrections.push_back({operand.begin, operand.begin, Part(text, value.begin, constant.begin)})
      : corrections.push_back(
            {operand.end, operand.end, Part(text, value.end, std::max(all.end, constant.end))});
  return corrections;
}

std::vector<Incomplete> FindIncomplete(const AnalyzedText& text) {
  std::vector<Incomplete> found;
  for (const Node& node : text.Nodes()) {
    if (!IsJoined(node) && node.kind != Node::Not) continue;
    for (const Node* const operand : node.arguments) {
      if (!operand) continue;
      const bool isNumber = operand->kind == Node::Variable && !operand->isText,
                 isIncomplete = node.kind == Node::Not ? operand->kind == Node::Text
                                                       : text.IsConstant(*operand) ||
                                                             (isNumber && FindComparison(text, *operand) &&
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
  throw LikelyMistake(sentence);
}

// A condition such as age > 18, or not 18 >= age.
struct Limit {
  const Node *value = nullptr, *constant = nullptr;  // null for other conditions
  std::array<bool, 3> meets{};  // whether values below, at and above the constant meet the condition
};
Limit ReadLimit(const AnalyzedText& text, const Node& condition) {
  if (condition.kind == Node::Not) {
    Limit limit = ReadLimit(text, *condition.arguments[0]);
    std::ranges::transform(limit.meets, limit.meets.begin(), std::logical_not());
    return limit;
  }
  const auto& [first, second, third] = condition.arguments;
  if (!IsComparison(condition) || text.IsConstant(*first) == text.IsConstant(*second)) return {};
  if (text.IsConstant(*first)) return {second, first, AcceptedOrders(condition, 1)};
  return {first, second, AcceptedOrders(condition, 0)};
}

// The truth of a condition without columns.
std::optional<bool> Evaluate(const AnalyzedText& text, const Text& condition) {
  std::shared_ptr<const WhereClause> clause;
  const WhereText alone{condition, [](TextView) { return std::optional<ValueLocation>(); }};
  if (CompileWhere({alone}, {&text.Source().encoding}, clause).Failed()) return {};
  return clause->CreateProgram()->Evaluate(nullptr);
}

// The order of the constants of two limits for the same value. Nothing if it isn't known: texts may be
// numbers or times, which only have the order of their characters if they are equally long.
std::optional<int> Order(const AnalyzedText& text, const Limit& first, const Limit& second) {
  const Node &a = text.SourceOf(*first.constant), &b = text.SourceOf(*second.constant);
  const auto isOrder = [](const Limit& limit) { return limit.meets.front() != limit.meets.back(); };
  if ((isOrder(first) || isOrder(second)) && a.text.size() != b.text.size()) return {};
  const Text x = U'(' + Text(text.Whole(a)) + U')', y = U'(' + Text(text.Whole(b)) + U')';
  const std::optional<bool> isLess = Evaluate(text, x + U" < " + y), isMore = Evaluate(text, x + U" > " + y);
  return isLess && isMore ? std::optional(*isMore - *isLess) : std::nullopt;
}

// 18 <= age <= 30, of which the parser makes two comparisons
bool IsChain(const Node& node) {
  return node.kind == Node::And && IsComparison(*node.arguments[1]) &&
         node.arguments[1]->arguments[0]->isShared;
}

// Whether two conditions on the same value, such as region <> 'East' or region <> 'West', age > 18 or age <
// 65 and region = 'East' and region = 'West', are always or never true, unlike with the other operator.
bool IsWithWrongOperator(const AnalyzedText& text, const Node& node) {
  if (!IsJoined(node)) return false;
  const Node& left = *node.arguments[0];
  const Limit a = ReadLimit(text, left.kind == node.kind ? *left.arguments[1] : left),
              b = ReadLimit(text, *node.arguments[1]);
  const bool haveSame =
      a.value && b.value && !b.value->isShared && text.Whole(*a.value) == text.Whole(*b.value);
  const std::optional<int> order = haveSame ? Order(text, a, b) : std::nullopt;
  if (!order) return false;
  bool isAlways = true, isNever = true;
  for (int value = 0; value <= 4; ++value) {  // below, between and above the constants
    const auto meets = [&](const Limit& limit, int constant) {
      return limit.meets[static_cast<std::size_t>(1 + (value > constant) - (value < constant))];
    };
    const bool meetsA = meets(a, *order > 0 ? 3 : 1), meetsB = meets(b, *order < 0 ? 3 : 1);
    isAlways &= meetsA || meetsB;
    isNever &= !(meetsA && meetsB);
  }
  return isAlways != isNever && (node.kind == Node::Or ? isAlways : isNever);
}
// 'East' || 'West', which is unlikely to mean 'EastWest'.
bool JoinsConstants(const AnalyzedText& text, const Node& node) {
  const Node* first = &node;
  while (IsJoin(*first) && text.IsConstant(*first->arguments[1])) first = first->arguments[0];
  return IsJoin(node) && text.IsConstant(*first);
}

}  // namespace

// price = 5 and units = 3, and price = units = 0, which set the price to 0 or 1.
void CheckSeveralAssigned(const AnalyzedText& text, const Statement& statement) {
  const auto isAssignment = [&](const Node& part) {
    return Is(part, Opcode::IsEqual) && text.ColumnOf(*part.arguments[0]);
  };
  const Node &target = *statement.target, *first = statement.value;
  const KnownColumn* const column = text.ColumnOf(target);
  if (!column) return;
  const auto holdsNumbers = [&] {
    return text.Source().purpose == Purpose::Update && text.HasOtherNumbers(*column);
  };
  Text others;
  for (; first->kind == Node::And && isAssignment(*first->arguments[1]); first = first->arguments[0])
    others = U"; " + Text(text.Whole(*first->arguments[1])) + others;
  if (others.empty() && isAssignment(*first) && text.IsConstant(*first->arguments[1]) && holdsNumbers()) {
    others = U"; " + Text(text.Whole(*first));
    first = first->arguments[1];
  }
  if (others.empty() || IsTruth(*first) || !(text.IsConstant(*first) || holdsNumbers())) return;
  const Text all = Text(text.Spelling(target)) + U" = " + Text(text.Whole(*first)) + others;
  const auto& statements = text.Statements();
  const bool hasBranches =
      std::ranges::find(statements, Statement::JumpIf, &Statement::kind) != statements.end();
  const std::size_t end = text.Written().find_first_of(U";\n", text.RangeOf(*statement.value).end);
  throw LikelyMistake(U"To change several columns, write: ",
                      text.With({target.position, std::min(end, text.Written().size()),
                                 hasBranches ? U"do; " + all + U"; end" : all}));
}

// age = (15 or 30), (a and b) > 3, price = not 5
void CheckComparedTruth(const AnalyzedText& text, const Node& comparison) {
  if (!IsComparison(comparison) || IsTruth(*comparison.arguments[0]) == IsTruth(*comparison.arguments[1]))
    return;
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
  throw LikelyMistake(text.Whole(joined), U" is true or false. Write: ",
                      text.With({all.begin, all.end, corrected}));
}

// x = a or 0
void CheckAlternative(const AnalyzedText& text, const Statement& assignment) {
  const Node& value = *assignment.value;
  if (value.kind != Node::Or || value.arguments[1]->kind != Node::Number ||
      !text.HasOtherNumbers(*value.arguments[0]))
    return;
  throw LikelyMistake(text.Whole(value),
                      U" is 1 or 0. To replace missing values, write for example: if missing(",
                      text.Whole(*value.arguments[0]), U") then ...");
}

// rent = persons > 3, but price = price > 3 may be intended
void CheckAssignedTruth(const AnalyzedText& text, const Statement& statement) {
  const KnownColumn* const column = text.ColumnOf(*statement.target);
  const Node& value = *statement.value;
  if (!column || !IsTruth(value) || text.Source().purpose != Purpose::Update) return;
  const bool readsColumn = HasPart(value, [&](const Node& part) { return text.ColumnOf(part) == column; });
  if (readsColumn || !text.HasOtherNumbers(*column)) return;
  throw LikelyMistake(U"\"", column->name,
                      U"\" has other numbers than 0 and 1. To replace them by these, write: ",
                      text.With(text.Replace(value, U'(' + Text(text.Whole(value)) + U") + 0")));
}

// region = 'East' or 'West'
void CheckConditions(const AnalyzedText& text) {
  const Node* const clause = text.Clause();
  if (clause && clause->kind == Node::Text) Refuse(text, {clause, clause});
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
}

void CheckOperators(const AnalyzedText& text) {
  std::vector<Correction> corrections;
  const Node *first = nullptr, *last = nullptr;
  std::ptrdiff_t joined = 0;
  for (const Node& node : text.Nodes()) {
    joined += IsJoined(node) && !IsChain(node);
    if ((last && node.arguments[0] != last) || !IsWithWrongOperator(text, node)) continue;
    if (!first) first = &node;
    last = &node;
    corrections.push_back(UseOther(text, node));
  }
  if (!first) return;
  const bool isOr = first->kind == Node::Or;
  if (!isOr && joined > std::ssize(corrections)) {  // `and` has a higher precedence
    const Node* left = first->arguments[0];
    if (left->kind == Node::And && !IsChain(*left)) left = left->arguments[1];
    const std::size_t begin = text.RangeOf(*left).begin, end = text.RangeOf(*last).end;
    corrections.insert(corrections.begin(), Correction{begin, begin, U"("});
    corrections.push_back({end, end, U")"});
  }
  throw LikelyMistake(U"With \"", isOr ? U"or" : U"and", U"\", this is true for ",
                      isOr ? U"all values" : U"no value", U". Write: ", text.WithAll(std::move(corrections)));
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
  const std::size_t place = text.RangeOf(node).begin;
  std::vector<Correction> corrections;
  for (Lexer lexer(text.Written()); lexer.Current().kind != Token::End; lexer.Next()) {
    const Token& token = lexer.Current();
    if (token.Is("||")) corrections.push_back(Replace(text.Written(), token.position, token.end, U"or"));
  }
  const AnalyzedText analysis(text, Corrected(text.Written(), corrections));
  throw LikelyMistake(U"\"||\" concatenates texts. Use \"or\": ", WithAllCompleted(analysis, place));
}

}  // namespace zolt::programs

namespace zolt {
namespace {

using namespace programs;

// The truth of a condition without columns, such as 1 = 1, or that compares a value with itself.
std::optional<bool> TruthOfPart(const AnalyzedText& text, const Node& part) {
  const auto& [first, second, third] = part.arguments;
  const bool isPair = IsComparison(part) && !first->isShared && !second->isShared,
             isSame = isPair && (first->symbol ? first->symbol == second->symbol
                                               : text.Whole(*first) == text.Whole(*second));
  if (isSame) return AcceptedOrders(part, 0)[1];
  if (HasPart(part, [](const Node& each) { return each.kind == Node::Variable; })) return {};
  return Evaluate(text, IsList(part) ? Text(text.Whole(*first)) + U" in " + Text(text.Spelling(part))
                                     : Text(text.Whole(part)));
}

}  // namespace

std::optional<bool> ParsedText::FindFixedTruth() const {
  const Node* const clause = analysis->Clause();
  if (!clause || !analysis->Compiles()) return {};
  std::map<const Node*, std::optional<bool>> truths;
  for (const Node& node : analysis->Nodes()) {  // arguments first
    const auto of = [&](std::size_t i) { return truths.at(node.arguments[i]); };
    std::optional<bool> truth;
    if (node.kind == Node::Not) {
      if (of(0)) truth = !*of(0);
    } else if (IsJoined(node)) {
      const std::optional<bool> decisive = node.kind == Node::Or;
      if (of(0) == decisive || of(1) == decisive || (of(0) && of(1)))
        truth = of(1) == decisive ? decisive : of(0);
    } else {
      truth = TruthOfPart(*analysis, node);
    }
    truths.emplace(&node, truth);
  }
  return truths.at(clause);
}

}  // namespace zolt
