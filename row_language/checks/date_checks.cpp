// Finds invalid dates, and dates that meet texts or dates with times.
#include <algorithm>

#include "row_language/checks/checks.h"

namespace zolt::programs {
namespace {

[[noreturn]] void RefuseAsText(const AnalyzedText& text, const Node& date) {
  const bool hasTimes = text.DatesOf(date) == DateKind::DateTimes;
  throw LikelyMistake(U"Dates can't be used as text. To convert them to texts such as 2005-01-31",
                      hasTimes ? U"T09:30:00" : U"", U", write: ", ConvertDate(text, date));
}
[[noreturn]] void RefuseTimes(const AnalyzedText& text, const Text& column, const Node& value) {
  const Text whole(text.Whole(value));
  throw LikelyMistake(column, U" contains dates without times. To leave out the times, write: floor(",
                      text.IsWritten(value) ? whole : U'(' + whole + U')', U" / 86400)");
}

// Whether a number means a day many years before or after those in the table: month(when), 12, or 45000,
// which is a day in 2023 only for spreadsheets.
bool IsFarFrom(const AnalyzedText& text, const Node& date, const Node& number) {
  const KnownColumn* const column = text.ColumnOf(date);  // maybe the target of an assignment
  const Text dates = column ? NameLiteral(*column) : text.InClauses(date), value = text.InClauses(number);
  if (dates.empty() || value.empty()) return false;
  const Text days =
      U"abs(" + dates + U" - " + value + (text.DatesOf(date) == DateKind::DateTimes ? U") / 86400" : U")");
  return text.LacksRows(days, U"0 <= " + days + U" < 20 * 365");
}

// when > when - at, year('2024-06-30' - when)
void CheckDifference(const AnalyzedText& text, const Node& value) {
  const auto& [first, second, third] = text.SourceOf(value).arguments;
  if (text.IsNew() && Is(text.SourceOf(value), Opcode::Subtract) && !text.HasDates(value) &&
      (text.HasDates(*first) || text.HasDates(*second)))
    throw LikelyMistake(text.Whole(text.SourceOf(value)), U" is a difference of dates, not a date.");
}

// Refuses constants that were written as dates but aren't read as such: 2005, which means a day in 1965,
// '20050131', 1/31/2005, 31-1-2005 + 7
void CheckWrittenDate(const AnalyzedText& text, const Node& date, const Node& value) {
  constexpr double kFirstYear = 1900;  // when - 1826 is five years earlier
  const bool mayBeDays = value.kind == Node::Number && value.number < kFirstYear;
  if (!text.HasDates(date) || text.HasDates(value) || mayBeDays) return;
  const Node* const literal = text.TextLiteral(value);
  const TextView all = text.Whole(text.SourceOf(value)),
                 whole = literal && TextToNumber(literal->text) ? WithoutQuotes(all) : all;
  for (const TextView written : {whole, IsQuoted(whole) ? TextView() : whole.substr(0, whole.find(U' '))}) {
    if (ReadConstant(written).kind == WrittenConstant::Date) RefuseDate(written);
  }
}

}  // namespace

void RefuseDate(TextView written) {
  throw LikelyMistake(U"\"", written, U"\" isn't a date. Write dates as '2005-01-31'.");
}

bool MeetsDate(const AnalyzedText& text, const Node& literal) {
  const auto& places = text.Dates().places;
  return std::ranges::find(places, literal.position, &DatePosition::begin) != places.end();
}

Text ConvertDate(const AnalyzedText& text, const Node& date) {
  const bool hasTimes = text.DatesOf(date) == DateKind::DateTimes;
  return U"put(" + Text(text.Whole(date)) + (hasTimes ? U", E8601DT19.)" : U", E8601DA10.)");
}

void CheckUnits(const AnalyzedText& text) {
  if (text.Dates().mistake) throw LikelyMistake(*text.Dates().mistake);
}

// when > 'soon'
void CheckDate(const AnalyzedText& text, const std::string& value) {
  const auto column = std::ranges::find_if(text.Source().columns, &KnownColumn::isDate);
  const bool isMissing = value.find_first_not_of(" .") == std::string::npos;
  const Text date = text.Source().encoding.Decode(value);
  if (!isMissing && column != text.Source().columns.end() && !column->isDate(date)) RefuseDate(date);
}

// when > 2005, when = 45000, when = when - at
void CheckIsDate(const AnalyzedText& text, const Node& date, const Node& value) {
  if (!text.HasDates(date) || text.HasDates(value)) return;
  if (!text.IsNew()) return;  // models compare dates with numbers
  CheckWrittenDate(text, date, value);
  const Node& source = text.SourceOf(value);
  CheckDifference(text, value);
  const bool isNumber = source.kind == Node::Number ? source.number > 0 : text.IsConstant(source);
  const auto isText = [](const Node& part) { return part.isText; };
  const auto isLarge = [](const Node& part) { return Is(part, Opcode::Multiply) || part.number > kMostDays; };
  const bool hasNoYear = source.kind == Node::Operation && !HasPart(source, isLarge);  // 12/24
  if (isNumber && !HasPart(source, isText) && (hasNoYear || IsFarFrom(text, date, source)))
    RefuseDate(text.Whole(source));
  CheckYears(text, value);
}

// when > founded, where all values of `founded` are years
void CheckYears(const AnalyzedText& text, const Node& value, const std::optional<Correction>& correction) {
  const Text written =
      value.isText || text.HasDates(value) || text.IsConstant(value) ? Text() : text.InClauses(value);
  const Text isYear = WithinYears(written);
  if (written.empty() || !text.HasRows(isYear) ||
      text.HasRows(U"not missing(" + written + U") and not (" + isYear + U')'))
    return;
  throw LikelyMistake(text.Whole(value), U" contains years, not dates.",
                      correction ? U" Write: " + text.With(*correction) : Text());
}

// year(founded), month(period) and day(visited), where the columns have numbers such as 1987, 202311 and 7,
// and year(shipped - ordered)
void CheckArgument(const AnalyzedText& text, const Node& call) {
  if (!IsOfDates(call)) return;
  const Node& argument = *call.arguments[0];
  CheckDifference(text, argument);
  CheckYears(text, argument,
             call.opcode == Opcode::Year ? std::optional(text.Replace(call, Text(text.Whole(argument))))
                                         : std::nullopt);
  const KnownColumn* const column = text.ColumnOf(argument);
  const Text value = column && !column->isText && !column->isDate ? text.InClauses(argument) : Text();
  if (text.LacksRows(value, U"1970 <= year" + value + U" <= 2100"))
    throw LikelyMistake(text.Whole(argument), U" contains numbers, not dates.");
}

// max(when, 2024-03), 2025 - when
void CheckCalculatedDate(const AnalyzedText& text, const Node& node) {
  const bool isChoice = Is(node, Opcode::Minimum, Opcode::Maximum);
  if (!isChoice && !Is(node, Opcode::Subtract)) return;
  for (const auto& [date, value] : BothOrders(node))
    isChoice ? CheckIsDate(text, *date, *value) : CheckWrittenDate(text, *date, *value);
}

// shipped > note
void RefuseDateWithText(const AnalyzedText& text, const Node& date, const Node& other) {
  if (!text.TextsOf(other).dates.empty()) CheckUnreadDate(text, other, U"2005-01-31", true);
  RefuseAsText(text, date);
}

// index(shipped, '2024'), but `put` and || may write numbers, and index(code, 004)
void CheckDatesAsTexts(const AnalyzedText& text, const Node& node) {
  if (IsList(node)) return;
  const bool isCall = node.position != Text::npos, isKey = node.opcode == Opcode::AddTextToKey;
  for (const Node* const each : OperandsAs(OperandKind::Text, node)) {
    if ((isCall || isKey) && text.HasDates(*each)) RefuseAsText(text, *each);
    if (!each->isText) CheckWrittenText(text, *each);
  }
}

// lookup('rates', 'rate', 'day', ordered)
void CheckKey(const AnalyzedText& text, const Node& node) {
  if (!Is(node, Opcode::AddNumberToKey) || node.constant == 0) return;
  const Node& value = *node.arguments[1];
  if (const Node* const literal = text.TextLiteral(value)) CheckDate(text, literal->text);
  if (static_cast<DateKind>(node.constant) < text.DatesOf(value)) RefuseTimes(text, U"The key column", value);
}

// day = ordered
void CheckAssignedDate(const AnalyzedText& text, const Node& target, const Node& value) {
  const DateKind unit = text.DatesOf(value);
  if (target.isText && unit != DateKind::None) {
    RefuseDateInText(text, target);
    RefuseAsText(text, value);
  }
  if (!target.isText && value.isText) RefuseDateInText(text, value);
  const KnownColumn* const column = text.ColumnOf(target);
  const bool isVariable = target.symbol && text.IsConstant(value);
  for (const Statement& each : text.Statements()) {  // if missing(day) then first = 1981; else first = day
    if (isVariable && each.kind == Statement::Assign && each.target->symbol == target.symbol)
      CheckIsDate(text, *each.value, value);
  }
  const bool isNumber = text.HasDates(target) && unit == DateKind::None && !value.isText;
  if (text.IsNew() && isNumber && IsFarFrom(text, target, value))  // when = month(when)
    throw LikelyMistake(text.Whole(value), U" contains numbers, not dates.");
  const bool isDay = column && column->isDate && !column->hasTimes;
  if (isDay && unit == DateKind::DateTimes) RefuseTimes(text, U'"' + column->name + U'"', value);
}

}  // namespace zolt::programs
