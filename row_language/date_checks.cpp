// Finds invalid dates, and dates that meet texts or dates with times.
#include <algorithm>

#include "row_language/checks.h"

namespace zolt::programs {
namespace {

[[noreturn]] void RefuseDate(TextView written) {
  throw LikelyMistake{U"\"" + Text(written) + U"\" isn't a date. Write dates as '2005-01-31'."};
}

// when > 2005, which means a day in 1965
template <typename Word>
bool IsWrittenAsDate(const Word& word) {
  return word.kind == Word::Number && LooksLikeDate(word.number);
}
// Dates that have been replaced by such numbers are written as +1947.
bool IsSigned(const AnalyzedText& text, std::size_t number) {
  return number > 0 && text.Written()[number - 1] == U'+';
}
// Three numbers without spaces that are no date, but a calculation: when > 1/31/2005, when = 2005-02-30
TextView CalculatedDate(const AnalyzedText& text, const Node& value, std::size_t begin) {
  if (!text.IsNew() || text.HasDates(value)) return {};
  const TextView rest = text.Written().substr(begin),
                 numbers = rest.substr(0, rest.find_first_not_of(U"0123456789-/"));
  const auto signs = std::ranges::count_if(numbers, [](QJChar each) { return !IsAsciiDigit(each); });
  return signs < 2 || IsDate(text, ToUtf8(numbers)) ? TextView() : numbers;
}

[[noreturn]] void RefuseAsText(const AnalyzedText& text, const Node& date) {
  const bool hasTimes = text.DatesOf(date) == DateKind::DateTimes;
  throw LikelyMistake{U"Dates can't be used as text. To convert them to texts such as 2005-01-31" +
                      Text(hasTimes ? U"T09:30:00" : U"") + U", write: " + ConvertDate(text, date)};
}
[[noreturn]] void RefuseTimes(const AnalyzedText& text, const Text& column, const Node& value) {
  const Text whole(text.Whole(value));
  throw LikelyMistake{column + U" contains dates without times. To leave out the times, write: floor(" +
                      (text.IsWritten(value) ? whole : U'(' + whole + U')') + U" / 86400)"};
}

}  // namespace

bool IsDate(const AnalyzedText& text, const std::string& value) {
  const auto column = std::ranges::find_if(text.Source().columns, &KnownColumn::isDate);
  return column == text.Source().columns.end() || IsValueOf(text, *column, value);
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
  if (text.Dates().mistake) throw LikelyMistake{*text.Dates().mistake};
}

// when > 'soon'
void CheckDate(const AnalyzedText& text, const std::string& value) {
  if (!IsDate(text, value)) RefuseDate(text.Source().encoding.Decode(value));
}

void CheckUnquotedDate(const AnalyzedText& text, const Node& date, const Node& value) {
  const std::size_t begin = FirstLeaf(value).position;
  if (!text.HasDates(date) || begin >= text.Written().size() || IsSigned(text, begin)) return;
  const TextView written = IsWrittenAsDate(value) ? text.Spelling(value) : CalculatedDate(text, value, begin);
  if (!written.empty()) RefuseDate(written);
}

// shipped > note
void CheckDateWithText(const AnalyzedText& text, const Node& date, const Node& other) {
  if (const Node* const literal = text.TextLiteral(other)) return CheckDate(text, literal->text);
  if (const KnownColumn* const column = text.ColumnOf(other)) CheckHasValues(text, *column);
  RefuseAsText(text, date);
}

// when in (2005), but 2005-01-31 is a date
void CheckDatesInList(const AnalyzedText& text, const Node& list) {
  for (Lexer lexer(text.Written().substr(list.position)); !lexer.Current().Is(")"); lexer.Next()) {
    const Token& each = lexer.Current();
    const bool isNumber = IsWrittenAsDate(each) && !lexer.Peek().Is("-");
    if (isNumber && !IsSigned(text, list.position + each.position)) RefuseDate(lexer.Spelling());
  }
  for (const Constant& constant : text.Parsed().tree.lists[static_cast<std::size_t>(list.constant)]) {
    if (const auto* const each = std::get_if<std::string>(&constant)) CheckDate(text, *each);
  }
}

// index(shipped, '2024'), but `put` and || may write numbers
void CheckDatesAsTexts(const AnalyzedText& text, const Node& node) {
  if (node.kind != Node::Operation) return;
  const bool isCall = node.position != Text::npos && !IsList(node),
             isKey = node.opcode == Opcode::AddTextToKey;
  if (!isCall && !isKey) return;
  const Signature signature = SignatureOf(node.opcode);
  for (std::size_t i = 0; i < node.arguments.size(); ++i) {
    const Node* const each = node.arguments[i];
    if (each && signature.operands[i] == OperandKind::Text && text.HasDates(*each)) RefuseAsText(text, *each);
  }
}

// lookup('rates', 'rate', 'day', ordered)
void CheckKey(const AnalyzedText& text, const Node& node) {
  if (node.kind != Node::Operation || node.opcode != Opcode::AddNumberToKey || node.constant == 0) return;
  const Node& value = *node.arguments[1];
  if (IsWrittenAsDate(value) && !IsSigned(text, value.position)) RefuseDate(text.Spelling(value));
  if (const Node* const literal = text.TextLiteral(value)) CheckDate(text, literal->text);
  const bool hasTimes = static_cast<DateKind>(node.constant) < text.DatesOf(value);
  if (hasTimes) RefuseTimes(text, U"The key column", value);
}

// day = ordered
void CheckAssignedDate(const AnalyzedText& text, const Node& target, const Node& value) {
  const DateKind unit = text.DatesOf(value);
  if (target.isText && unit != DateKind::None) RefuseAsText(text, value);
  const KnownColumn* const column = text.ColumnOf(target);
  const bool isDay = column && column->isDate && !column->hasTimes;
  if (isDay && unit == DateKind::DateTimes) RefuseTimes(text, U'"' + column->name + U'"', value);
}

}  // namespace zolt::programs
