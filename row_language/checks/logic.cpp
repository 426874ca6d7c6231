// Finds operands of `and`, `or` and `not` that aren't conditions, such as 'West' in region = 'East' or
// 'West', and conditions that are true for all rows or for none.
#include "row_language/checks/checks.h"

namespace zolt::programs {
namespace {

// A comparison with a constant, also behind `not`.
struct Limit {
  const Node *value = nullptr, *constant = nullptr;  // null for other conditions
  std::array<bool, 3> meets{};  // whether values below, at and above the constant meet it

  bool IsEquality() const { return value && meets.front() == meets.back(); }
};
Limit ReadLimit(const AnalyzedText& text, const Node& condition) {
  const Node* test = &condition;
  while (test->kind == Node::Not) test = test->arguments[0];
  const auto& [first, second, third] = test->arguments;
  if (!IsComparison(*test) || text.IsConstant(*first) == text.IsConstant(*second)) return {};
  const bool isReversed = text.IsConstant(*first);
  return {isReversed ? second : first, isReversed ? first : second, AcceptedOrders(condition, isReversed)};
}

// Columns of 0 and 1 are conditions, and so are these numbers. Sums are only if they count conditions.
bool MayBeCondition(const AnalyzedText& text, const Node& node) {
  const Node& value = text.SourceOf(node);
  if (text.IsConstant(node)) return value.kind == Node::Number && (value.number == 0 || value.number == 1);
  if (text.IsEmptyColumn(node)) return true;
  return !node.isText && !text.HasDates(node) &&
         ((!IsCalculation(node) && !IsOfDates(node)) || HasPart(node, IsTruth));
}

void CheckCondition(const AnalyzedText& text, const Node& operand) {
  if (MayBeCondition(text, operand)) return;
  const TextView written = text.Whole(operand);
  if (operand.isText && !text.IsConstant(operand))
    throw Mistake(written, U" is a text, not a condition. Write for example: ", written, U" = 'yes'");
  if (&operand == text.Clause()) throw Mistake(ExplainSingleValue(written));
  throw Mistake(written, U" isn't a condition.");
}

// name = first & last, price = 5 and units = 3, also active = 1 and units = 3
void CheckJoinedValue(const AnalyzedText& text, const Node& value) {
  VisitOperands(value, [&](const Node& part) {
    if (&part != &value && (text.IsConstant(part) || !MayBeCondition(text, part)))
      throw Mistake(text.Whole(part), U" isn't a condition. Write || between texts, and ; between changes.");
    return part.kind == Node::And;
  });
}

// region = 'East' or 'West' or 'North'. But generated conditions may end with ... and 1.
void CheckElement(const AnalyzedText& text, const Node& joined) {
  const Node *before = &joined, *const last = joined.arguments[1];
  const auto element = [&](const Node& constant) {
    Text written(text.Whole(constant));
    if (!constant.isText) std::erase(written, U' ');  // - 5
    return written;
  };
  Text list;
  for (; before->kind == joined.kind && text.IsConstant(*before->arguments[1]); before = before->arguments[0])
    list.insert(0, U' ' + element(*before->arguments[1]));
  if (before->kind == joined.kind) before = before->arguments[1];
  const Limit limit = ReadLimit(text, *before);
  const bool isGenerated = joined.kind == Node::And && limit.meets[1] && MayBeCondition(text, *last);
  if (list.empty() || isGenerated || !limit.IsEquality() || limit.constant->isText != last->isText ||
      !(IsLiteral(*last) || Is(*last, Opcode::Negate)))
    return;
  const std::size_t begin = text.RangeOf(*before).begin;
  throw Mistake(text.Whole(*last), U" isn't a condition.",
                Instead(Text(text.Whole(*limit.value)) + (limit.meets[1] ? U" in (" : U" not in (") +
                            element(*limit.constant) + list + U')',
                        text.Written().substr(begin, text.RangeOf(*last).end - begin)));
}

// The order of the constants of two limits. Texts have that of their characters only if they are equally
// long, and dates such as '2024-03-01' + 7 aren't read here.
std::optional<int> Order(const AnalyzedText& text, const Limit& first, const Limit& second) {
  const auto read = [&](const Limit& limit) {  // as the value is compared with it
    const Node& constant = text.SourceOf(*limit.constant);
    const Text whole(text.Whole(constant));
    if (!IsTextLiteral(constant) || limit.value->isText)
      return HasPart(constant, IsTextLiteral) == IsTextLiteral(constant) ? whole : Text();
    return KindOfConstant(whole) == ConstantKind::Numeral ? Text(WithoutQuotes(whole))
                                                          : QuoteDates(WithoutQuotes(whole));
  };
  const Text a = read(first), b = read(second);
  if (first.IsEquality() && second.IsEquality())  // 5 and 5.0
    return !IsQuoted(a) && FindTruth(text, a + U" = " + b) == true
               ? 0
               : WithoutQuotes(a).compare(WithoutQuotes(b));
  const bool areAlike = !IsQuoted(a) || (a.size() == b.size() && a.find(U'T') == b.find(U'T'));
  const std::optional<bool> isLess =
      areAlike && IsQuoted(a) == IsQuoted(b) ? FindTruth(text, a + U" < " + b) : std::nullopt;
  if (!isLess) return {};
  return *isLess ? -1 : *FindTruth(text, a + U" > " + b);
}

// Whether two limits of a value are true for all rows together, or for none, but not opposites such as
// price > 5 or price <= 5.
bool AreFixed(const AnalyzedText& text, const Limit& a, const Limit& b, bool isOr) {
  const bool haveSame = a.value && b.value && text.Whole(*a.value) == text.Whole(*b.value);
  const std::optional<int> order = haveSame ? Order(text, a, b) : std::nullopt;
  bool isSame = true, isOpposite = true;
  for (int i = 0; order && i < 5; ++i) {  // values below the constants, at them, between them and above them
    const auto meets = [i](const Limit& limit, int at) { return limit.meets[1 + (i > at) - (i < at)]; };
    const bool ofA = meets(a, *order > 0 ? 3 : 1), ofB = meets(b, *order < 0 ? 3 : 1);
    isSame &= isOr ? ofA || ofB : !(ofA && ofB);
    isOpposite &= ofA != ofB;
  }
  return order && isSame && !isOpposite;
}

// region <> 'East' or region <> 'West', age > 65 and age < 18
void CheckOperator(const AnalyzedText& text, const Node& joined) {
  constexpr int kLongest = 20;  // operands; longer conditions have been generated
  const bool isOr = joined.kind == Node::Or;
  const Limit last = ReadLimit(text, *joined.arguments[1]);
  for (const Node* const each : {joined.arguments[0], joined.arguments[1]}) {  // 1 or 2 = units
    if (each->kind == Node::Number && each->number == isOr)
      throw Mistake(text.Whole(*each), U" isn't a condition.");
  }
  int count = 0;
  VisitOperands(*joined.arguments[0], [&](const Node& part) {
    if (part.kind == joined.kind) return ++count < kLongest;
    if (AreFixed(text, ReadLimit(text, part), last, isOr))
      throw Mistake(text.Whole(joined),
                    isOr ? U" is true for all rows. Did you mean \"and\"?" : U" is true for no row.");
    return false;
  });
}

// if nights > 7 then ...; else if nights > 21 then ...
void CheckElse(const AnalyzedText& text, const SourcePlace& otherwise, const SourcePlace& next) {
  const bool isElseIf = otherwise.kind == SourcePlace::Branch && !otherwise.sense &&
                        next.kind == SourcePlace::Branch && next.sense;
  if (!isElseIf) return;
  Limit before = ReadLimit(text, *otherwise.value);
  for (bool& meets : before.meets) meets = !meets;
  if (AreFixed(text, before, ReadLimit(text, *next.value), false))
    throw Mistake(U"No row reaches ", text.Whole(*next.value), U", because ", text.Whole(*otherwise.value),
                  U" comes first. Change their order.");
}

// if kind = 'book' then vat = 0.07; if kind = 'toy' then vat = 0.16; else vat = 0.19
void CheckOverwritten(const AnalyzedText& text, std::span<const SourcePlace> places) {
  using enum SourcePlace::Kind;
  constexpr std::array kKinds{Branch,     Assignment, BranchEnd, Branch,
                              Assignment, BranchEnd,  Branch,    Assignment};
  const Node* const first = places[1].target;
  const auto reads = [&](const Node& value) {
    return HasPart(value, [&](const Node& part) { return part.symbol == first->symbol; });
  };
  if (!std::ranges::equal(places, kKinds, {}, &SourcePlace::kind) || !places[3].sense || places[6].sense)
    return;
  for (const std::size_t i : {4, 7}) {
    if (places[i].target->symbol != first->symbol || reads(*places[i].value)) return;
  }
  if (reads(*places[3].value) || first->array) return;
  throw Mistake(text.Whole(*first), U" = ", text.Whole(*places[1].value),
                U" has no effect, because the next \"if\" changes all rows. Write \"else if\" there.");
}

// (price and cost) > 3, select (price); when (price > 3)
void CheckTruth(const AnalyzedText& text, const Node& test) {
  for (const auto& [truth, other] : BothOrders(test)) {
    if (IsTruth(*truth) && !text.IsConstant(*other) && !text.Clause() &&
        text.Whole(test).find(U';') != TextView::npos)
      throw Mistake(U"Conditions in when (...) need a \"select;\" without a value.");
    const bool isOther = other->kind == Node::Number && other->number != 0 && other->number != 1;
    if (IsTruth(*truth) && isOther && !IsMissingLiteral(*other))
      throw Mistake(text.Whole(*truth), U" is true or false, but never ", text.Whole(*other), U".");
  }
}

// start = end; end = start, and low = min(low, high); high = max(low, high)
void CheckSwap(const AnalyzedText& text, const Statement& before, const Statement& each) {
  const auto isOther = [](const Node& part) {
    return part.kind != Node::Variable && !Is(part, Opcode::Minimum, Opcode::Maximum);
  };
  const auto reads = [&](const Statement& one, const Statement& other) {
    return one.kind == Statement::Assign && text.ColumnOf(*one.target) && !HasPart(*one.value, isOther) &&
           HasPart(*one.value, [&](const Node& part) { return part.symbol == other.target->symbol; });
  };
  if (!each.target || !before.target || before.target->symbol == each.target->symbol) return;
  if (!reads(before, each) || !reads(each, before)) return;
  const TextView first = text.Whole(*before.target);
  throw Mistake(first, U" already has its new value there. Begin with old = ", first, U"; and use that.");
}

}  // namespace

void CheckLogic(const AnalyzedText& text) {
  const std::vector<Statement>& statements = text.Parsed().statements;
  for (std::size_t i = 1; i < statements.size(); ++i) CheckSwap(text, statements[i - 1], statements[i]);
  const std::vector<SourcePlace>& places = text.Parsed().places;
  for (std::size_t i = 1; i < places.size(); ++i) CheckElse(text, places[i - 1], places[i]);
  for (std::size_t i = 8; i <= places.size(); ++i)
    CheckOverwritten(text, std::span(places).subspan(i - 8, 8));
  if (text.Clause()) CheckCondition(text, *text.Clause());
  for (const Statement& each : statements) {
    if (each.kind == Statement::JumpIf) CheckCondition(text, *each.value);
  }
  for (auto node = text.Nodes().rbegin(); node != text.Nodes().rend(); ++node) {  // the outer ones first
    if (IsJoined(*node)) CheckElement(text, *node);
  }
  for (const auto& [target, value] : text.Assignments()) CheckJoinedValue(text, *value);
  for (const Node& node : text.Nodes()) {
    if (IsComparison(node)) CheckTruth(text, node);
    if (IsJoined(node)) CheckOperator(text, node);
    if (!IsJoined(node) && node.kind != Node::Not) continue;
    for (const Node* const each : node.arguments) {
      if (each) CheckCondition(text, *each);
    }
  }
}

}  // namespace zolt::programs
