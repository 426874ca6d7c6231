// Finds values that can't be meant beside each other, such as a number beside a date. One table decides that
// for all constants.
#include <regex>

#include "host/api/formats.h"
#include "row_language/checks/checks.h"

namespace zolt::programs {
namespace {

enum class Verdict : std::uint8_t { Fine, NoNumber, NoDate, NoTime, NeedsQuotes, IsCalculated };
using enum Verdict;

// What a constant is beside a number, a text, a date, and a date with a time.
constexpr Verdict kVerdicts[][8] = {
    // .  18           0104         18-64         '18'    '2024-03-05' '9:30'    'East'
    {Fine, Fine, Fine, IsCalculated, Fine, NoNumber, NoNumber, NoNumber},
    {Fine, NeedsQuotes, NeedsQuotes, NeedsQuotes, Fine, Fine, Fine, Fine},
    {Fine, NoDate, NoDate, NoDate, NoDate, Fine, NoDate, NoDate},
    {Fine, NoDate, NoDate, NoDate, NoDate, Fine, NoTime, NoDate},
};

// age = 18-64, income = -5 - 5
void CheckRange(const AnalyzedText& text, TextView value, TextView constant, const Node& test) {
  static const std::regex kRange(R"(\(?(-?[\d.]{1,20})\)?-\(?(-?[\d.]{1,20})\)?)");
  std::string range = ToUtf8(constant);
  std::erase(range, ' ');
  std::smatch parts;
  if (IsOrder(test) || !std::regex_match(range, parts, kRange)) return;
  const std::optional<double> from = TextToNumber(parts.str(1)), to = TextToNumber(parts.str(2));
  if (!from || !to || *from >= *to) return;
  const Text all = FromAscii(parts.str(1)) + U" <= " + Text(value) + U" <= " + FromAscii(parts.str(2));
  const bool isNegated = test.kind == Node::Not || Is(test, Opcode::IsUnequal);
  throw Mistake(constant, U" is read as a calculation.",
                Instead(isNegated ? U"not (" + all + U')' : all, text.Whole(test)));
}

// upper(city) = 'Rome', which would have to be 'ROME'
bool IsChanged(const AnalyzedText& text, const Node& value, TextView constant) {
  const TextView call = text.Whole(value);
  return Is(value, Opcode::Upper, Opcode::Lower) && text.IsWritten(value) &&
         FindTruth(text, Text(Lexer(call).Spelling()) + U'(' + Text(constant) + U") = " + Text(constant)) ==
             false;
}

// `test` is the comparison or list in which they meet, if any.
void CheckConstant(const AnalyzedText& text, const Node& value, TextView constant, const Node* test) {
  const DateKind dates = text.DatesOf(value);
  const std::size_t row = dates == DateKind::DateTimes ? 3 : dates == DateKind::Dates ? 2 : value.isText;
  const TextView name = text.Whole(value);
  const bool isOrder = test && IsOrder(*test);  // which converts texts to numbers
  if (row == 0 && test) CheckRange(text, name, constant, *test);
  switch (kVerdicts[row][static_cast<std::size_t>(KindOfConstant(constant))]) {
    case Fine:
      if (row == 1 && test && !isOrder && constant == U".")
        throw Mistake(name, U" is a text.", Instead(U"''", U"."));
      if (test && !isOrder && IsChanged(text, value, constant))
        throw Mistake(name, U" is never ", constant, U".");
      if (Is(text.SourceOf(value), Opcode::Year) && constant.size() == 2 && IsAsciiDigit(constant.front()))
        throw Mistake(name, U" has four digits.");
      if (IsOfDates(text.SourceOf(value)) && constant.find(U'/') != constant.npos)
        break;  // month(when) = 12/1
      return;
    case NoNumber:
      throw Mistake(name, U" is a number, but ", constant, U" isn't.",
                    EquivalentName(WithoutQuotes(constant)) == U"." ? Instead(U".", constant) : Text());
    case NoTime:
      if (test)
        throw Mistake(name, U" is a date. To compare times of the day, write for example: 9 * 3600 <= mod(",
                      name, U", 86400) < 17 * 3600");
      [[fallthrough]];
    case NoDate: throw Mistake(constant, U" isn't a date. Write dates as '2005-01-31'.");
    case NeedsQuotes:
      if (text.ColumnOf(value) && !isOrder && !text.IsEmptyColumn(value))
        throw Mistake(name, U" is a text. Put texts in quotes.");
      return;
    case IsCalculated: break;
  }
  throw Mistake(constant,
                U" is read as a calculation. Write dates as '2005-01-31', texts in quotes, and "
                U"calculations with blanks around their signs.");
}

[[noreturn]] void RefuseAsText(const AnalyzedText& text, const Node& date) {
  throw Mistake(text.Whole(date), U" is a date, not a text. For its text, write for example: ",
                AsText(text, date));
}

// Whether a value is certainly no date, unlike round(day) + 1.
bool IsNumber(const AnalyzedText& text, const Node& value) {
  const Node& source = text.SourceOf(value);
  const bool isDifference = Is(source, Opcode::Subtract) && text.HasDates(*source.arguments[0]) &&
                            (text.HasDates(*source.arguments[1]) || text.TextLiteral(*source.arguments[1]));
  bool mayBeDate = false;
  VisitOperands(source, [&](const Node& part) {
    mayBeDate |= !IsOfDates(part) &&
                 (text.HasDates(part) || part.kind == Node::Element ||
                  (part.symbol && !text.ColumnOf(part)) || (text.TextLiteral(part) && MeetsDate(text, part)));
    return !IsOfDates(part);  // month(day) is a number
  });
  return isDifference || !mayBeDate;
}

// price > 'x', when > founded, region = when
void CheckPair(const AnalyzedText& text, const Node& value, const Node& other, const Node* test = nullptr) {
  const bool isDate = text.TextLiteral(other) && MeetsDate(text, other);
  if (text.IsConstant(value) || (isDate && !text.HasDates(value))) return;
  if (text.IsConstant(other)) {
    const Node& constant = text.SourceOf(other);
    if (IsLiteral(constant) || !HasPart(constant, IsTextLiteral))
      return CheckConstant(text, value, text.Whole(constant), test);
    return VisitOperands(constant, [&](const Node& part) {  // '2024-03-01' + 30
      if (IsTextLiteral(part)) CheckConstant(text, value, text.Whole(part), test);
      if (IsTextLiteral(part) && KindOfConstant(text.Whole(part)) == ConstantKind::Numeral)  // '18'-'64'
        throw Mistake(text.Whole(constant), U" is read as a calculation.");
      return true;
    });
  }
  if (!text.HasDates(value) || text.HasDates(other) || text.IsEmptyColumn(other)) return;
  const TextView date = text.Whole(value), name = text.Whole(other);
  if (other.isText && other.kind == Node::Variable && !text.ColumnOf(other))
    throw Mistake(name, U" contains text. To make it a date, begin with: ", name, U" = ", date, U";");
  if (other.isText && test) RefuseAsText(text, value);
  if (other.isText || IsNumber(text, other))
    throw Mistake(date, U" is a date, but ", name, other.isText ? U" is a text." : U" is a number.");
}

// month(when) in (1-3), region in ('East' 5)
void CheckList(const AnalyzedText& text, const Node& list) {
  const Node& value = *list.arguments[0];
  const std::vector<TextView> elements = text.ElementsOf(list);
  const TextView all(text.Written().begin() + static_cast<std::ptrdiff_t>(list.position + 1),
                     elements.back().end());  // with their signs
  const Node& test = text.Located(list);      // also its `not`
  // 18-64, which the parser reads as two elements
  const auto areJoined = [](TextView before, TextView each) {
    static const std::regex kSign(R"(| *[-+] +|[-+]| */ *)");
    return std::regex_match(ToUtf8(TextView(before.end(), each.begin()).substr(0, 9)), kSign);
  };
  if (std::ranges::adjacent_find(elements, areJoined) != elements.end()) {
    if (!all.starts_with(U"- "))
      CheckRange(text, text.Whole(value), all, test);  // (- 9 - 5) may have two numbers
    throw Mistake(U"A list can't contain ranges or calculations: (", all, U")");
  }
  for (const TextView each : elements) CheckConstant(text, value, each, &test);
}

// 'unit price' > 3, year("paid on"), price > 'cost', '2024'n / '2023', but not region = 'price' and 'price'
// || id
void CheckNamesInQuotes(const AnalyzedText& text, const Node& node) {
  const auto isText = [&](const Node* each) { return each && each->isText && !text.IsConstant(*each); };
  if (!IsIn(node, Opcode::Add, Opcode::Index) || Is(node, Opcode::Join) ||
      std::ranges::any_of(node.arguments, isText))
    return;
  for (const Node* const each : node.arguments) {
    if (each) CheckNameInQuotes(text, *each, IsCalculation(node));
  }
}

// 'x' + region, index(when, '2024'), index(code, 004), 2025 - when
void CheckOperands(const AnalyzedText& text, const Node& node) {
  for (const Node* const each : OperandsAs(OperandKind::Number, node)) {
    const Node* const literal = text.IsWritten(*each) ? text.TextLiteral(*each) : nullptr;
    if (!literal || MeetsDate(text, *each)) continue;
    if (Is(node, Opcode::IsMissingNumber)) continue;  // x = 'a'; if missing(x) then ...
    const ConstantKind kind = KindOfConstant(text.Whole(*literal));
    if (kind == ConstantKind::Date)
      throw Mistake(U"Dates can only be compared with date columns and subtracted from them: ",
                    text.Whole(*literal));
    if (kind != ConstantKind::Numeral && kind != ConstantKind::Missing)
      throw Mistake(text.Whole(*literal), U" isn't a number. To join texts, write || between them.");
  }
  for (const Node* const each : OperandsAs(OperandKind::Text, node)) {
    const TextView written = text.IsConstant(*each) ? text.Whole(*each) : TextView();
    if (text.HasDates(*each) && text.IsWritten(node)) RefuseAsText(text, *each);
    if (KindOfConstant(written) == ConstantKind::Code)
      throw Mistake(written, U" is read as a number.", Instead(InQuotes(written), written));
  }
  const auto& [first, second, third] = node.arguments;
  if (IsSum(node) && text.DatesOf(*first) == DateKind::Dates && text.IsConstant(*second) &&
      FindTruth(text, U"abs(" + Text(text.Whole(*second)) + U") >= 36525") == true)  // day + 7 * 86400
    throw Mistake(text.Whole(*first), U" contains dates without times, to which days are added.");
  const bool isChoice = Is(node, Opcode::Minimum, Opcode::Maximum);
  const bool isDifference = Is(node, Opcode::Subtract);
  if (isChoice || (isDifference && second->isText)) CheckPair(text, *first, *second);
  if (isChoice || (isDifference && text.HasDates(*second))) CheckPair(text, *second, *first);
}

// length n 20, which declares a number. These have up to 8 bytes.
void CheckDeclaredLength(const AnalyzedText& text, const Node& target, const Node& value) {
  const Symbol* const variable = target.symbol;
  if (!variable || !variable->isDeclared || variable->isText || !value.isText) return;
  Lexer lexer(text.Written().substr(variable->position));
  while (lexer.Current().kind == Token::Name) lexer.Next();
  if (lexer.Current().kind != Token::Number || lexer.Current().number <= 8) return;
  throw Mistake(U"The length of a text needs a dollar sign.",
                Instead(U'$' + Text(lexer.Spelling()), lexer.Spelling()));
}

void CheckAssigned(const AnalyzedText& text, const Node& target, const Node& value) {
  CheckDeclaredLength(text, target, value);
  const KnownColumn* const column = text.ColumnOf(target);
  const TextView written = text.IsConstant(value) ? text.Whole(text.SourceOf(value)) : TextView();
  const ConstantKind kind = KindOfConstant(written);
  if (!column && kind == ConstantKind::Code)
    throw Mistake(written, U" is read as a number.", Instead(InQuotes(written), written));
  if (!column && kind == ConstantKind::Calculation && std::ranges::count(written, U'/') == 2)
    throw Mistake(written, U" isn't a date. Write dates as '2005-01-31'.");
  if (target.isText && text.HasDates(value)) RefuseAsText(text, value);
  if (text.Source().isStored && target.isText && IsMissingLiteral(value))
    throw Mistake(text.Whole(target), U" is a text.", Instead(U"''", U"."));
  if (!target.isText && Is(value, Opcode::Join) && text.IsConstant(*value.arguments[1]))  // a || 0
    throw Mistake(
        U"\"||\" joins texts. To replace missing values, write for example: if missing(price) then price = "
        U"0");
  const auto isVariable = [](const Node& part) { return part.symbol || part.array; };
  if (Is(value, Opcode::Join) && !HasPart(value, isVariable))  // name = "first name" || "last name"
    VisitOperands(value, [&](const Node& part) { return CheckNameInQuotes(text, part), true; });
  if (!column) return;
  if (!target.isText) CheckNameInQuotes(text, value);
  CheckPair(text, target, value);
  if (text.DatesOf(target) == DateKind::Dates && text.DatesOf(value) == DateKind::DateTimes) {
    const Node* time = &value;  // lent + 28, but not lent + 3600
    while (IsSum(*time) && AreDays(text, *time->arguments[1])) time = time->arguments[0];
    const Text its(text.Whole(*time)), whole = IsSum(*time) ? U"(" + its + U")" : its;
    throw Mistake(text.Whole(target), U" contains dates without times.",
                  Instead(U"floor(" + whole + U" / 86400)", its));
  }
  if (!column->isDate && text.HasDates(value) && text.Source().purpose == Purpose::Update)  // year = acquired
    throw Mistake(text.Whole(target), U" is a number, but ", text.Whole(value),
                  U" is a date. For its year, write year(", text.Whole(value), U").");
}

// 'x' > 3, age >= 18 <= 64
void CheckConstants(const AnalyzedText& text, const Node& first, const Node& second) {
  const bool areLiterals = first.kind != Node::Variable && second.kind != Node::Variable;
  if (areLiterals && (first.isShared || first.isText != second.isText))
    throw Mistake(text.Whole(first), U" is compared with ", text.Whole(second),
                  U", which are both constants.");
}

}  // namespace

Text AsText(const AnalyzedText& text, const Node& date) {
  const bool hasTimes = text.DatesOf(date) == DateKind::DateTimes;
  return U"put(" + Text(text.Whole(date)) + (hasTimes ? U", E8601DT19.)" : U", E8601DA10.)");
}

void CheckKinds(const AnalyzedText& text) {
  for (const Node& node : text.Nodes()) {
    const auto& [first, second, third] = node.arguments;
    CheckNamesInQuotes(text, node);
    if (IsList(node)) {
      CheckList(text, node);
    } else if (IsComparison(node)) {
      for (const auto& [value, other] : BothOrders(node)) CheckPair(text, *value, *other, &node);
      if (text.IsConstant(*first) && text.IsConstant(*second)) CheckConstants(text, *first, *second);
    } else if (node.kind == Node::Operation) {
      CheckOperands(text, node);
    }
  }
  for (const auto& [target, value] : text.Assignments()) CheckAssigned(text, *target, *value);
}

}  // namespace zolt::programs
