// Finds constants that the parser reads as something else than people mean: as a calculation, such as 18-64
// and 2024-03, or as another number, such as 10.000.
#include <algorithm>
#include <optional>
#include <regex>
#include <utility>

#include "host/api/formats.h"
#include "row_language/checks/checks.h"

namespace zolt::programs {
namespace {

using Kind = WrittenConstant::Kind;

// Whether the result of 7/8, 2010-12 or 0 - 5 may be meant, since some values are like it.
bool MayBeResult(const AnalyzedText& text, const ComparedConstant& its) {
  const Text value = text.InClauses(*its.value), result = U'(' + Text(its.written) + U')',
             isLike = U"# ~= floor(#) and " + result + U" >= 0 or . < # <= " + result;
  return !text.LacksRows(
      value, Fill(its.IsOrdered() ? isLike : isLike + U" and " + result + U" = floor" + result, value));
}

// age = 18-64, month(when) in (1-3)
void CheckRange(const AnalyzedText& text, const ComparedConstant& its, const WrittenConstant& constant) {
  const bool isDate = text.HasDates(*its.value);
  const auto limit = [&](const Text& written) {
    if (isDate) CheckDate(text, ToUtf8(WithoutQuotes(written)));
    return isDate ? InQuotes(WithoutQuotes(written)) : written;
  };
  const Text range =
      limit(constant.from) + U" <= " + Text(text.Whole(*its.value)) + U" <= " + limit(constant.to);
  throw LikelyMistake(its.IsInList() ? U"A list can't contain a range. Write: " : kSelectRange,
                      WithWholeDays(text, text.With({its.all.begin, its.all.end,
                                                     its.isNegated ? U"not (" + range + U')' : range})));
}

// date = 2024-03, date >= 2024-03
void CheckMonth(const AnalyzedText& text, const ComparedConstant& its) {
  const auto [first, last] = ReadMonth(WithoutQuotes(its.written));
  if (first.empty() || !text.HasDates(*its.value)) return;
  if (!its.IsOrdered()) return CheckRange(text, its, {Kind::Range, first, last});
  const auto [ifLess, ifEqual, ifGreater] = AcceptedOrders(*its.node, its.isReversed);
  const Correction day = text.Replace(its.Constant(), ifLess == ifEqual ? last : first);
  throw LikelyMistake(U"\"", WithoutQuotes(its.written), U"\" isn't a date. Write: ",
                      WithWholeDays(text, text.With(day)));
}

// Whether a number that is compared with this value or added to it stands beside amounts from 1000 on: those
// of columns and results with the same unit, also both operands of actual - planned. Leaves out columns of
// three decimals, such as weights, beside which 10.250 is a decimal.
bool HasLargeAmounts(const AnalyzedText& text, const Node& value) {
  bool areLarge = false;
  VisitOperands(text.SourceOf(value), [&](const Node& each) {
    if (IsSum(each) || Is(each, Opcode::Negate, Opcode::Absolute)) return true;
    const KnownColumn* const column = text.ColumnOf(each);
    const Text amount = column ? NameLiteral(*column) : text.InClauses(each);
    const auto has = [&](TextView rows) { return text.HasRows(rows, amount); };
    areLarge |= !each.isText && !text.IsConstant(each) && !amount.empty() && has(U"abs(#) >= 1000") &&
                (!column || !has(U"# ~= round(#, 0.01)") || has(U"# ~= round(#, 0.001)"));
    return false;
  });
  return areLarge;
}

// amount > 10.000 and sales = 380-12.000, if the column has amounts from 1000 on, which people write with
// separators
void CheckWrittenPoint(const AnalyzedText& text, const Node& value, TextView written) {
  constexpr int kWidth = 24;
  // Nobody writes the last zero of 2.5.
  static const std::regex kGroups(R"((^|-)[' ]*(-? *[1-9]\d{0,2}\.\d\d0)(?=[' ]*(-|$)))");
  const std::string constant = ToUtf8(written);
  std::smatch parts;
  if (!std::regex_search(constant, parts, kGroups) || !HasLargeAmounts(text, value)) return;
  std::string number = parts.str(2);
  std::erase(number, ' ');
  const double decimal = TextToNumber(number).value_or(0);
  throw LikelyMistake(FromAscii(parts.str(2)), U" may mean ", FromAscii(NumberToText(decimal, kWidth)),
                      U" or ", FromAscii(NumberToText(1000 * decimal, kWidth)), U". Write one of these.");
}

// land = 5 and land = '5' beside 05, since spreadsheets show such codes without their zeros, and price =
// '100' beside 100.00
void CheckCode(const AnalyzedText& text, const ComparedConstant& its) {
  constexpr std::size_t kMostZeros = 10;
  const TextView digits = WithoutQuotes(its.written);
  const bool isNumber = digits.find_first_not_of(U"0123456789.") == digits.npos &&
                        digits.find_first_not_of(U"0.") == 0 && TextToNumber(ToUtf8(digits));
  const Text value = !its.IsOrdered() && isNumber && its.value->isText ? text.InClauses(*its.value) : Text();
  const auto has = [&](const Text& code) { return text.HasRows(value + U" = " + InQuotes(code)); };
  if (value.empty() || has(Text(digits)) || !text.HasRows(value + U" + 0 = " + Text(digits))) return;
  for (Text code = U'0' + Text(digits); code.size() <= digits.size() + kMostZeros; code.insert(0, 1, U'0')) {
    if (has(code))
      throw LikelyMistake(U"Codes in \"", text.Whole(text.SourceOf(*its.value)),
                          U"\" have leading zeros. Write ", InQuotes(code), U" instead of ", digits, U".");
  }
  if (its.isOnly)
    throw LikelyMistake(U"No text is ", InQuotes(digits), U". To compare numbers, write: ",
                        text.WithAll({text.Replace(*its.value, Text(text.Whole(*its.value)) + U" + 0"),
                                      {its.place.begin, its.place.end, Text(digits)}}));
}

// rate in (1,7, 2,3), if the column has decimals
void CheckCommas(const AnalyzedText& text, const ComparedConstant& its) {
  TextView written = text.Written().substr(text.Written().find_last_of(U" (", its.place.begin) + 1);
  written = written.substr(0, written.find_first_of(U" )"));
  written.remove_suffix(written.ends_with(U','));
  const bool isDecimal = std::ranges::count(written, U',') == 1 && written.find(U'.') == written.npos &&
                         written.size() - written.find(U',') <= 3;
  if (!isDecimal || text.Spelling(*its.node).find(U", ") == TextView::npos) return;
  Text decimal(written);
  std::ranges::replace(decimal, U',', U'.');
  if (!text.HasRows(text.InClauses(*its.value) + U" = " + decimal)) return;
  throw LikelyMistake(written,
                      U" may be one value or two. Write decimals with a point, and blanks between values.");
}

void Check(const AnalyzedText& text, const ComparedConstant& its) {
  const WrittenConstant constant = ReadConstant(its.written);
  const bool isUnclear = constant.from == U"0" && !constant.isCalculated && !its.IsInList(),  // 0 - 5
      isRange = !constant.from.empty() && !(isUnclear && MayBeResult(text, its));
  // Which the parser reads as two elements, such as 250 and -1.
  if (its.IsInList() &&
      ((constant.isCalculated && constant.kind == Kind::Number) || (isRange && !its.isOnly)))
    throw LikelyMistake(U"A list can't contain a calculation such as ", its.written, U".");
  if (!its.IsInList()) CheckMonth(text, its);
  CheckWrittenPoint(text, *its.value, its.written);
  CheckCode(text, its);
  const bool isNumber = !its.value->isText && !text.HasDates(*its.value);
  if (isNumber && its.IsInList()) CheckCommas(text, its);
  if (constant.kind == Kind::Number && !constant.isCalculated) return;
  const auto isName = [&](const KnownColumn& column) { return column.name == its.written; };
  if (std::ranges::any_of(text.Source().columns, isName)) return;  // see CheckNumbers
  const Node& value = text.SourceOf(*its.value);
  const bool isMonth =
      constant.kind == Kind::Date && (value.opcode == Opcode::Month || HasLeadingZeros(its.written));
  if (isRange && !isMonth && !its.IsOrdered() && (!its.value->isText || IsQuoted(constant.from)))
    return CheckRange(text, its, constant);
  if (isNumber && constant.isCalculated &&
      (isMonth || (!its.IsOrdered() && Is(value, Opcode::Month, Opcode::Day, Opcode::Weekday)) ||
       !MayBeResult(text, its)))
    throw LikelyMistake(its.written, U" may be a date, a range or a calculation. Write ",
                        its.written.find(U'/') == its.written.npos ? U"" : U"decimals with a point, ",
                        U"dates as '2005-01-31', and calculations with blanks around their signs.");
  if (text.HasDates(*its.value) && its.IsInList() && constant.kind == Kind::Date) RefuseDate(its.written);
  if (text.HasDates(*its.value) || !its.value->isText) return;
  CheckUnreadDate(text, *its.value, its.written, its.IsOrdered());
}

// cost + 5.000, cost / 1.000
void CheckPointIn(const AnalyzedText& text, const Node& calculation) {
  if (!IsSum(calculation) && !IsProduct(calculation)) return;
  for (const auto& [value, constant] : BothOrders(calculation)) {
    if (IsSum(calculation) || text.SourceOf(*constant).number == 1) CheckPoint(text, *value, *constant);
  }
}

// age >= 18 <= 64
void CheckChain(const AnalyzedText& text, const Node& node) {
  const auto& [first, second, third] = node.arguments;
  if (!IsComparison(node) || !first->isShared || !text.IsConstant(*first) || !text.IsConstant(*second))
    return;
  if (first->kind == Node::Text) CheckNameInQuotes(text, *first);
  throw LikelyMistake(text.Whole(*first), U" is compared with ", text.Whole(*second),
                      U". To select a range, write for example: 18 <= age <= 64");
}

}  // namespace

void CheckPoint(const AnalyzedText& text, const Node& value, const Node& constant) {
  if (text.IsNew() && text.IsConstant(constant))
    CheckWrittenPoint(text, value, text.Whole(text.SourceOf(constant)));
}

// code = 0104, phone = 555-1234
void CheckWrittenText(const AnalyzedText& text, const Node& value, bool isOfText) {
  const TextView written = text.IsNew() && text.IsConstant(value) ? text.Whole(value) : TextView();
  const WrittenConstant constant = ReadConstant(written);
  const bool isCalculation = constant.kind == Kind::Number ||
                             (constant.kind == Kind::Date && !HasYear(written)) ||
                             (!ReadMonth(written).first.empty() && !HasLeadingZeros(written)),
             isText = constant.kind == Kind::Code || (constant.isCalculated && (isOfText || !isCalculation));
  if (!isText || IsQuoted(written)) return;
  if (constant.kind == Kind::Date) RefuseDate(written);
  throw LikelyMistake(written, U" is read as a number. Put text in quotes: ",
                      text.With(text.Replace(value, InQuotes(written))));
}

// Refuses 1,02 and 1.2 * 12,50, but not lists, and 1,022 if that is a factor, since it may also mean 1022.
void CheckDecimalComma(const AnalyzedText& text, const Token& number, const Token& decimals, bool isFactor) {
  constexpr std::size_t kDigits = 3;
  const TextView written = text.Written().substr(number.position, decimals.end - number.position),
                 whole = written.substr(0, number.end - number.position),
                 rest = written.substr(whole.size() + 1);
  const bool isWhole = written.find(U'.') == written.npos && rest != U"000" &&
                       !text.Written().substr(decimals.end).starts_with(U','),
             isGroup = rest.size() == kDigits && whole != U"0";
  if (!isWhole || whole.size() + rest.size() + 1 != written.size() || (isGroup && !isFactor)) return;
  const Correction point{number.position, decimals.end, Text(whole) + U'.' + Text(rest)};
  if (!AnalyzedText(text, Corrected(text.Written(), {point})).Compiles()) return;
  throw LikelyMistake(isGroup ? Text(written) + U" may mean " + point.text + U" or " + Text(whole) +
                                    Text(rest) + U". Write one of these."
                              : U"Write decimals with a point: " + text.With(point));
}

// Finds numbers with separators. In lists, 1,250 may also be two numbers, unless there are blanks elsewhere:
// min(amount, 1,000), amount in (999.5, 1,250)
void CheckThousands(const AnalyzedText& text) {
  const auto refuse = [&](std::size_t begin) {
    const TextView rest = text.Written().substr(begin),
                   written = rest.substr(0, rest.find_first_not_of(U"0123456789,._"));
    Text plain(written);
    std::erase_if(plain, [](QJChar each) { return each == U',' || each == U'_'; });
    const Correction correction{begin, begin + written.size(), plain};
    static const std::regex kNumber(R"(\d{1,3}([,_]?\d{3})+(\.\d*)?)");
    const bool isNumber = std::regex_match(ToUtf8(written), kNumber);  // not 1,000,2,500
    const bool isComplete = isNumber && CheckCorrected(text, {correction});
    throw LikelyMistake(U"Write numbers without separators", !isNumber    ? U", and blanks between values."
                                                             : isComplete ? U": " + text.With(correction)
                                                                          : U", such as " + plain + U'.');
  };
  struct Parentheses {
    std::optional<std::size_t> number;  // the first one with a separator
    bool haveBlanks = false;            // between values
  };
  std::vector<Parentheses> open(1);
  bool isFactor = false;
  for (Lexer lexer(text.Written()); lexer.Current().kind != Token::End; lexer.Next()) {
    const Token &token = lexer.Current(), next = lexer.Peek();
    const bool isApart = next.position > token.end;
    if (token.Is("(")) {
      open.emplace_back();
    } else if (token.Is(")") && open.size() > 1) {
      if (open.back().number && open.back().haveBlanks) refuse(*open.back().number);
      open.pop_back();
    } else {
      open.back().haveBlanks |= isApart && !next.Is(")");
    }
    const bool isNext = std::exchange(isFactor, token.Is("*") || token.Is("/"));
    if (token.kind != Token::Number) continue;
    if (next.kind == Token::Name && next.text.starts_with(U'_') && !isApart) refuse(token.position);  // 1_250
    const Token group = next.Is(",") ? lexer.Peek(next) : Token();
    const TextView digits = text.Written().substr(group.position, group.end - group.position);
    if (group.kind == Token::Number && group.position == token.end + 1 && open.size() == 1)
      CheckDecimalComma(text, token, group, isNext);
    constexpr std::size_t kDigits = 3;
    const bool isGroup =
        group.position == token.end + 1 && digits.substr(0, digits.find(U'.')).size() == kDigits;
    const bool areTwo = token.end - token.position >= kDigits && !digits.starts_with(U'0');  // 100,200
    if (group.kind != Token::Number || !isGroup || (areTwo && open.size() > 1)) continue;
    const bool isZero = digits.starts_with(U"000") && token.number > 0;  // never a value
    if (open.size() == 1 || isZero) refuse(token.position);
    if (!open.back().number) open.back().number = token.position;
  }
}

std::vector<ComparedConstant> FindComparedConstants(const AnalyzedText& text) {
  std::vector<ComparedConstant> found;
  const auto placeOf = [&](TextView written) {
    const auto begin = static_cast<std::size_t>(written.data() - text.Written().data());
    return SourceRange{begin, begin + written.size()};
  };
  for (const Node& node : text.Nodes()) {
    const auto& [first, second, third] = node.arguments;
    if (IsList(node)) {
      const TextView list = text.Spelling(node);
      const SourceRange range = text.RangeOf(*first), all{range.begin, node.position + list.size()};
      const TextView between = text.Written().substr(range.end, node.position - range.end);
      const std::vector<TextView> elements = ReadList(list);
      for (const TextView each : elements)
        found.push_back({first, &node, each, placeOf(each), all, Lexer(between).Current().Is("not"), false,
                         elements.size() == 1});
    } else if (IsComparison(node) && text.IsConstant(*first) != text.IsConstant(*second)) {
      const bool isReversed = text.IsConstant(*first);
      const TextView written = text.Whole(text.SourceOf(isReversed ? *first : *second));
      found.push_back({isReversed ? second : first, &node, written, placeOf(written),
                       placeOf(text.Whole(node)), node.opcode == Opcode::IsUnequal, isReversed});
    }
  }
  return found;
}

void CheckConstants(const AnalyzedText& text) {
  CheckThousands(text);
  for (const Node& node : text.Nodes()) {
    CheckPointIn(text, node);
    CheckChain(text, node);
  }
  for (const ComparedConstant& its : FindComparedConstants(text)) Check(text, its);
}

}  // namespace zolt::programs
