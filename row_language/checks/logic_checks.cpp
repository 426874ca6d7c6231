// Finds operands of `and`, `or` and `not` that aren't conditions, such as 'West' in region = 'East' or
// 'West', and comparisons with the result of these operators: age = (15 or 30).
#include <algorithm>
#include <array>
#include <functional>
#include <map>
#include <optional>

#include "host/api/formats.h"
#include "row_language/checks/checks.h"
#include "row_language/where.h"

namespace zolt::programs {
namespace {

bool IsJoin(const Node& node) { return Is(node, Opcode::Join); }
bool HasVariable(const Node& value) {
  return HasPart(value, [](const Node& part) { return part.kind == Node::Variable; });
}

Text Part(const AnalyzedText& text, std::size_t begin, std::size_t end) {
  return Text(text.Written().substr(begin, end - begin));
}

bool IsOr(const Token& token) { return IsAmong(token, {"or", "|"}); }

// The tokens on both sides of a place between them.
std::pair<Token, Token> TokensAt(const AnalyzedText& text, std::size_t place) {
  Token before;
  Lexer lexer(text.Written());
  for (; lexer.Current().kind != Token::End && lexer.Current().position < place; lexer.Next())
    before = lexer.Current();
  return {before, lexer.Current()};
}

// Encloses conditions that belong together if there is an `and` or `not` beside them, which has a higher
// precedence.
void Enclose(const AnalyzedText& text, const SourceRange& all, std::vector<Correction>& corrections) {
  const Token before = TokensAt(text, all.begin).first, next = TokensAt(text, all.end).second;
  if (!IsAmong(before, {"and", "&", "not", "~"}) && !IsAmong(next, {"and", "&"})) return;
  corrections.insert(corrections.begin(), {all.begin, all.begin, U"("});
  corrections.push_back({all.end, all.end, U")"});
}

// A comparison or other test that an incomplete operand lacks.
struct Test {
  const Node *whole, *part;  // the operand stands for this part: the value, or the constant
  bool isNegative;           // <> or `not`
};

// An operand of `and` or `or` that isn't a condition.
struct Incomplete {
  const Node *node, *operand, *whole;  // `whole` has the `not` before the operand
  std::optional<Test> test;
};

// The part of a test for which an operand can stand, which is of the same kind. Null if there is none.
const Node* PartFor(const AnalyzedText& text, const Node& test, const Node& operand) {
  const std::size_t place = text.IsConstant(*test.arguments[0]) ? 1 : 0;
  const Node *const value = test.arguments[place], *const constant = test.arguments[1 - place];
  const Node* const part = text.IsConstant(operand) ? constant : value;
  const bool isTest = value && !text.IsConstant(*value) && (!constant || text.IsConstant(*constant));
  if (!isTest || !part || part->isText != operand.isText) return nullptr;
  if (part == constant) return part;
  if (text.DatesOf(*value) != text.DatesOf(operand)) return nullptr;
  const bool isZero = constant && !constant->isText && text.SourceOf(*constant).number == 0;
  if (!constant || text.HasDates(*value) || isZero) return part;
  // A discount isn't compared with the limit of a price.
  const Text name = NameLiteral(*text.ColumnOf(text.SourceOf(operand))), limit = text.InClauses(*constant);
  if (constant->isText) return text.HasRows(name + U" = " + limit) ? part : nullptr;
  return text.HasRows(name + U" <= " + limit) && text.HasRows(name + U" >= " + limit) ? part : nullptr;
}

// The nearest test, if possible before a constant, as in age = 15 or 30, but behind a column, as in a or b
// > 8. Nothing if it is in other parentheses.
std::optional<Test> FindTest(const AnalyzedText& text, const Node& operand) {
  const SourceRange place = text.RangeOf(operand);
  std::optional<Test> nearest;
  std::pair least{true, text.Written().size()};  // whether it is on the other side, and its distance
  VisitOperands(ConditionWith(text, operand), [&](const Node& node) {
    const Node* test = &node;
    bool isNegative = false;
    for (; test->kind == Node::Not; test = test->arguments[0]) isNegative = !isNegative;
    if (!IsTruth(*test) || IsJoined(*test)) return IsJoined(*test);
    const SourceRange range = text.RangeOf(node);
    const bool isBefore = range.end <= place.begin;
    const std::size_t begin = isBefore ? range.end : place.end;
    const TextView between = text.Written().substr(begin, (isBefore ? place.begin : range.begin) - begin);
    const bool isReversed = text.IsConstant(*test->arguments[0]);
    const std::pair distance{isBefore != (text.IsConstant(operand) != isReversed), between.size()};
    const bool isNear = between.find_first_of(U"()") == between.npos && distance <= least;
    const Node* const part = isNear ? PartFor(text, *test, operand) : nullptr;
    if (!part) return false;
    nearest = {&node, part, isNegative != Is(*test, Opcode::IsUnequal)};
    least = distance;
    return false;
  });
  return nearest;
}

// Whether an operand is a column of other numbers than 0 and 1, or of texts by which `or` is always true. But
// late and not excused may ask which columns have other values than 0, unlike x = bonus or discount.
bool IsOtherColumn(const AnalyzedText& text, const Node& node, const Node& operand) {
  const Node& all = ConditionWith(text, operand);
  const auto isCondition = [&](const Statement& each) {
    return each.kind == Statement::JumpIf && each.value == &all;
  };
  const auto isOther = [](const Node& part) { return part.kind == Node::Operation || IsLiteral(part); };
  const bool mayAsk =
      node.kind == Node::And || &all == text.Clause() || std::ranges::any_of(text.Statements(), isCondition);
  if (operand.kind != Node::Variable || (mayAsk && !HasPart(all, isOther))) return false;
  return text.HasOtherNumbers(operand) ||
         (operand.isText && node.kind == Node::Or &&
          text.LacksRows(text.InClauses(operand), U"not " + text.InClauses(node)));
}

std::vector<Incomplete> FindIncomplete(const AnalyzedText& text) {
  std::vector<Incomplete> found;
  for (const Node& node : text.Nodes()) {
    if (!IsJoined(node)) continue;
    for (const Node* const whole : {node.arguments[0], node.arguments[1]}) {
      const Node& operand = whole->kind == Node::Not ? *whole->arguments[0] : *whole;
      if (!text.IsConstant(operand) && !IsOtherColumn(text, node, *whole)) continue;
      const std::optional<Test> test = FindTest(text, operand);
      // Programs that generate clauses begin or end them with a truth value: 1 and region = 'East'.
      const bool isTruth = operand.kind == Node::Number && (operand.number == 0 || operand.number == 1),
                 isNeutral = operand.number == (node.kind == Node::And ? 1 : 0),
                 isElement = test && whole == node.arguments[1] && text.ColumnOf(*test->whole->arguments[0]);
      if (!isTruth || (test && (!isNeutral || isElement))) found.push_back({&node, &operand, whole, test});
    }
  }
  return found;
}

Text WithCompleted(const AnalyzedText& text, const std::vector<Incomplete>& operands) {
  std::vector<Correction> corrections;
  std::map<const Node*, SourceRange> joined;  // by `or`
  for (const auto& [node, operand, complete, test] : operands) {
    if (!test) continue;
    const SourceRange all = text.RangeOf(*test->whole), part = text.RangeOf(*test->part),
                      whole = text.RangeOf(*complete),
                      replaced = test->isNegative ? whole : text.RangeOf(*operand);
    const Token word =
        all.begin < whole.begin ? TokensAt(text, whole.begin).first : TokensAt(text, whole.end).second;
    if (IsOr(word)) {
      SourceRange& range = joined.try_emplace(test->whole, all).first->second;
      range = {std::min(range.begin, whole.begin), std::max(range.end, whole.end)};
    }
    corrections.push_back(
        {replaced.begin, replaced.end,
         Part(text, all.begin, part.begin) + Text(text.Whole(*operand)) + Part(text, part.end, all.end)});
  }
  for (const auto& [test, range] : joined) Enclose(text, range, corrections);
  std::ranges::stable_sort(corrections, {}, &Correction::begin);
  // region <> 'a' or 'b', where nobody means region <> 'a' or region <> 'b'
  CheckOperators(AnalyzedText(text, Corrected(text.Written(), corrections)));
  return text.WithAll(std::move(corrections));
}

// A condition such as age > 18, or not 18 >= age.
struct Limit {
  const Node *value = nullptr, *constant = nullptr;  // null for other conditions
  std::array<bool, 3> meets{};  // whether values below, at and above the constant meet the condition

  bool IsOrder() const { return meets.front() != meets.back(); }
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

// The last two conditions that `and` or `or` joins there.
std::pair<Limit, Limit> ReadLimits(const AnalyzedText& text, const Node& node) {
  const Node& left = *node.arguments[0];
  return {ReadLimit(text, left.kind == node.kind ? *left.arguments[1] : left),
          ReadLimit(text, *node.arguments[1])};
}

// The truth of a condition without columns.
std::optional<bool> Evaluate(const AnalyzedText& text, const Text& condition) {
  std::shared_ptr<const WhereClause> clause;
  const WhereText alone{condition, [](TextView) { return std::optional<ValueLocation>(); }};
  if (CompileWhere({alone}, {&text.Source().encoding}, clause).Failed()) return {};
  return clause->CreateProgram()->Evaluate(nullptr);
}

// The order of the constants of two limits for the same value. Nothing if it isn't known: texts may be
// numbers, which only have the order of their characters if they are equally long.
std::optional<int> Order(const AnalyzedText& text, const Limit& first, const Limit& second) {
  const Node &a = text.SourceOf(*first.constant), &b = text.SourceOf(*second.constant);
  const auto numberOf = [&](const Node& node) -> std::optional<double> {  // '9:30 AM', '250' or '2024/3/5'
    const Text written = text.Source().encoding.Decode(node.text);
    const std::optional<WrittenTime> time = ReadTime(written);
    if (time && !time->IsNumber()) return time->seconds;
    if (first.value->isText) return {};
    const std::optional<std::int32_t> day = ReadDay(written);
    return day ? std::optional<double>(*day) : TextToNumber(node.text);
  };
  if (a.kind == Node::Text && b.kind == Node::Text) {
    const std::optional<double> x = numberOf(a), y = numberOf(b);
    if (x && y) return (*x > *y) - (*x < *y);
  }
  // With times, dates have the order of their characters, but '31.01.2024 10:00' is invalid.
  const bool areDates = a.text.find('-') == 4 && b.text.find('-') == 4,
             areSorted =
                 a.text.size() == b.text.size() && (a.text.empty() || first.value->isText || areDates);
  if ((first.IsOrder() || second.IsOrder()) && !areSorted) return {};
  const Text x = U'(' + Text(text.Whole(a)) + U')', y = U'(' + Text(text.Whole(b)) + U')';
  const std::optional<bool> isLess = Evaluate(text, x + U" < " + y), isMore = Evaluate(text, x + U" > " + y);
  return isLess && isMore ? std::optional(*isMore - *isLess) : std::nullopt;
}

// 18 <= age <= 30, of which the parser makes two comparisons
bool IsChain(const Node& node) {
  return node.kind == Node::And && IsComparison(*node.arguments[1]) &&
         node.arguments[1]->arguments[0]->isShared;
}

// Whether a value begins again after its last one: month(day), mod(at, 86400)
bool IsRound(const Node& value) {
  return Is(value, Opcode::Modulo) || (IsOfDates(value) && !Is(value, Opcode::Year));
}

// Whether two conditions on the same value, such as region <> 'East' or region <> 'West', age > 18 or age <
// 65 and region = 'East' and region = 'West', are always or never true, unlike with the other operator.
bool IsWithWrongOperator(const AnalyzedText& text, const Node& node) {
  if (!IsJoined(node)) return false;
  const auto [a, b] = ReadLimits(text, node);
  const bool haveSame = a.value && b.value && text.Whole(*a.value) == text.Whole(*b.value);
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

// Whether the other operator is certainly meant, as in region = 'East' and region = 'West' and month(day) >=
// 11 and month(day) <= 2. In day >= '2024-05-01' and day < '2024-04-01', a date may be wrong.
bool MeansOtherOperator(const AnalyzedText& text, const Node& node) {
  const Node& left = *node.arguments[0];
  const auto [begin, end] = text.RangeOf(left);
  const bool isEnclosed = text.Whole(left).size() < end - begin;
  if (left.kind == node.kind && isEnclosed) return false;  // (member and city = 'Rome') and city = 'Bonn'
  const auto [a, b] = ReadLimits(text, node);
  return node.kind == Node::Or || (a.IsOrder() == b.IsOrder() && (!a.IsOrder() || IsRound(*a.value)));
}

}  // namespace

const Node& ConditionWith(const AnalyzedText& text, const Node& operand) {
  const Node* whole = &operand;
  for (const Node& node : text.Nodes()) {  // from the inner to the outer ones
    const bool isIt = IsJoined(node) || node.kind == Node::Not;
    if (isIt && std::ranges::find(node.arguments, whole) != node.arguments.end()) whole = &node;
  }
  return *whole;
}

// price = 5 and units = 3, and price = units = 0, which set the price to 0 or 1.
void CheckSeveralAssigned(const AnalyzedText& text, const Statement& statement) {
  const Node &target = *statement.target, *first = statement.value;
  const KnownColumn* const column = text.ColumnOf(target);
  const auto isAssignment = [&](const Node& part) {
    const KnownColumn* const other = Is(part, Opcode::IsEqual) ? text.ColumnOf(*part.arguments[0]) : nullptr;
    return other && other != column;
  };
  if (!column || text.Source().purpose != Purpose::Update) return;
  Text others;
  for (; first->kind == Node::And && isAssignment(*first->arguments[1]); first = first->arguments[0])
    others = U"; " + Text(text.Whole(*first->arguments[1])) + others;
  const bool isEnclosed = text.Written()[text.RangeOf(*first).begin] == U'(';
  if (others.empty() && !isEnclosed && isAssignment(*first) && text.IsConstant(*first->arguments[1]) &&
      text.HasOtherNumbers(*column)) {
    others = U"; " + Text(text.Whole(*first));
    first = first->arguments[1];
  }
  if (others.empty() || IsTruth(*first) || !(text.IsConstant(*first) || text.HasOtherNumbers(*column)))
    return;
  const Text all = Text(text.Spelling(target)) + U" = " + Text(text.Whole(*first)) + others;
  const auto& statements = text.Statements();
  const bool hasBranches =
      std::ranges::find(statements, Statement::JumpIf, &Statement::kind) != statements.end();
  const std::size_t end = text.Written().find_first_of(U";\n", text.RangeOf(*statement.value).end);
  throw LikelyMistake(U"To change several columns, write: ",
                      text.With({target.position, std::min(end, text.Written().size()),
                                 hasBranches ? U"do; " + all + U"; end" : all}));
}

// age = (15 or 30), (a and b) > 3, price = not 5, price = (units > 3)
void CheckComparedTruth(const AnalyzedText& text, const Node& comparison) {
  if (!IsComparison(comparison) || IsTruth(*comparison.arguments[0]) == IsTruth(*comparison.arguments[1]))
    return;
  const std::size_t place = IsTruth(*comparison.arguments[0]) ? 0 : 1;
  const Node &truth = *comparison.arguments[place], &other = *comparison.arguments[1 - place],
             &negated = *truth.arguments[0];
  const SourceRange all = text.RangeOf(comparison), range = text.RangeOf(truth);
  if (Part(text, all.begin, range.begin).find(U';') != Text::npos) {
    if (text.IsConstant(other)) return;  // select (1); when (age > 18)
    throw LikelyMistake(
        text.Whole(truth),
        U" is true or false. Write values such as when (18, 35), or begin with \"select;\" to "
        U"write conditions.");
  }
  Text corrected;
  if (truth.kind == Node::Not && negated.kind == Node::Text &&
      text.Written()[range.begin] == U'~') {  // city =~ '^Ne'
    Text pattern(WithoutQuotes(text.Spelling(negated)));
    pattern = pattern.starts_with(U'^') ? pattern.substr(1) : U'%' + pattern;
    pattern = pattern.ends_with(U'$') ? pattern.substr(0, pattern.size() - 1) : pattern + U'%';
    corrected = MatchPattern(text.Whole(other), InQuotes(pattern), false);
  } else if (truth.kind == Node::Not && text.IsConstant(negated)) {
    corrected = Text(text.Whole(other)) + U" <> " + Text(text.Whole(negated));
  }
  if (!corrected.empty())
    throw LikelyMistake(text.Whole(truth), U" is true or false. Write: ",
                        text.With({all.begin, all.end, corrected}));
  if (IsJoined(truth)) {  // the same mistake as age = 15 or 30
    const Correction without{range.begin, range.end, Text(text.Whole(truth))};
    CheckConditions(AnalyzedText(text, Corrected(text.Written(), {without})));
  }
  if (text.HasOtherNumbers(other))
    throw LikelyMistake(text.Whole(truth), U" is true or false, but ", text.Whole(other),
                        U" has other numbers than 0 and 1.");
}

// rent = persons > 3, but price = price > 3 may be intended
void CheckAssignedTruth(const AnalyzedText& text, const Statement& statement) {
  const KnownColumn* const column = text.ColumnOf(*statement.target);
  const Node& value = *statement.value;
  if (!column || !IsTruth(value) || text.Source().purpose != Purpose::Update) return;
  const bool readsColumn = HasPart(value, [&](const Node&part) { return text.ColumnOf(part) == column; }),
             hasOthers = column->isText ? text.HasRows(U"not (# in ('' '0' '1'))", NameLiteral(*column))
                                        : !readsColumn && text.HasOtherNumbers(*column);
  if (!hasOthers) return;
  throw LikelyMistake(U"\"", column->name, U"\" has other ", column->isText ? U"texts" : U"numbers",
                      U" than 0 and 1. To replace them by these, write: ",
                      text.With(text.Replace(value, U'(' + Text(text.Whole(value)) + U") + 0")));
}

// region = 'East' or 'West'
void CheckConditions(const AnalyzedText& text) {
  const Node* const clause = text.Clause();
  if (clause && clause->kind == Node::Text) throw LikelyMistake(text.Whole(*clause), U" isn't a condition.");
  const std::vector<Incomplete> found = FindIncomplete(text);
  if (found.empty()) return;
  const Incomplete& its = found.front();
  Text advice;
  if (its.test) {
    advice = U" Write: " + WithCompleted(text, found);
  } else if (!text.Clause() && its.node->kind == Node::Or &&
             !IsTruth(*its.node->arguments[1])) {  // x = bonus or 0
    advice = U" To replace missing values, write for example: if missing(" +
             Text(text.Whole(*its.node->arguments[0])) + U") then ...";
  }
  throw LikelyMistake(text.Whole(*its.operand), U" isn't a condition.", advice);
}

void CheckOperators(const AnalyzedText& text) {
  std::vector<Correction> corrections;
  const Node *first = nullptr, *last = nullptr;
  bool isCertain = true;
  for (const Node& node : text.Nodes()) {
    if ((last && node.arguments[0] != last) || !IsWithWrongOperator(text, node)) continue;
    if (!first) first = &node;
    last = &node;
    isCertain &= MeansOtherOperator(text, node);
    const std::size_t place = text.RangeOf(*node.arguments[0]).end;
    if (IsChain(node)) {  // 11 <= month(day) <= 2
      const Node& value = *node.arguments[1]->arguments[0];
      corrections.push_back({place, place, U" or " + Text(text.Whole(value))});
    } else {
      const Token word = TokensAt(text, place).second;
      corrections.push_back(Replace(text.Written(), word.position, word.end, IsOr(word) ? U"and" : U"or"));
    }
  }
  if (!first) return;
  const bool isOr = first->kind == Node::Or;
  const Node* left = first->arguments[0];
  if (left->kind == Node::And && !IsChain(*left)) left = left->arguments[1];
  if (!isOr) Enclose(text, {text.RangeOf(*left).begin, text.RangeOf(*last).end}, corrections);
  throw LikelyMistake(text.Whole(*last), isOr ? U" is true for all rows." : U" is true for no row.",
                      isCertain ? U" Write: " + text.WithAll(std::move(corrections)) : Text());
}

// price < 3 || price > 9, where || joins 3 and `price`, since it has a higher precedence than comparisons
void CheckJoinForOr(const AnalyzedText& text, const Node& node) {
  const Node *const first = node.arguments[0], *const second = node.arguments[1];
  const auto isFlag = [&](const Node* part) {
    return text.ColumnOf(*part) && !part->isText && !text.HasOtherNumbers(*part);
  };
  const auto isForOr = [&](const auto& operands) {
    const auto& [joined, other] = operands;
    // Not 'a' <= (x || y) <= 'b'.
    if (!joined || !IsJoin(*joined) || text.Written()[text.RangeOf(*joined).begin] == U'(') return false;
    if (joined->isShared || (other && !other->isText)) return true;
    // late || city = 'Rome', city = 'Rome' || late
    const Text value = text.InClauses(*joined),
               equal = other ? value + U" = " + text.InClauses(*other) : text.InClauses(node);
    return isFlag(joined->arguments[joined == first ? 0 : 1]) && text.LacksRows(value, equal);
  };
  const auto replacesMissing = [&](const Statement& each) {  // bonus = bonus || 0
    return each.value == &node && each.target && each.target->symbol == first->symbol && !first->isText &&
           second->kind == Node::Number;
  };
  bool isFound = false;
  if (IsJoin(node)) {
    isFound = IsTruth(*first) || IsTruth(*second) || std::ranges::any_of(text.Statements(), replacesMissing);
  } else if (IsComparison(node) || IsList(node)) {
    const bool joinsConstants =
        second && IsJoin(*second) && !HasVariable(*second);  // region = 'East' || 'West'
    isFound = joinsConstants || std::ranges::any_of(BothOrders(node), isForOr) ||
              (IsList(node) && IsComparison(*first) && IsJoin(*first->arguments[1]));
  }
  if (isFound) RefuseForeign(text, *FindForeignOperators(text.Written(), true));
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
  if (HasVariable(part)) return {};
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
    std::optional<bool>& truth = truths[&node];
    const bool decisive = node.kind == Node::Or;
    if (node.kind == Node::Not) {
      if (of(0)) truth = !*of(0);
    } else if (!IsJoined(node)) {
      truth = TruthOfPart(*analysis, node);
    } else if (of(0) == decisive || of(1) == decisive) {
      truth = decisive;
    } else if (of(0) && of(1)) {
      truth = !decisive;
    }
  }
  return truths.at(clause);
}

}  // namespace zolt
