// Finds invalid dates, and dates that meet texts or dates with times.
#include <algorithm>

#include "row_language/checks/checks.h"

namespace zolt::programs {
namespace {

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

void RefuseDate(TextView written) {
  throw LikelyMistake{U"\"" + Text(written) + U"\" isn't a date. Write dates as '2005-01-31'."};
}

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

// when > 2005, which means a day in 1965, when > 1/31/2005, 31-1-2005 + 7 < when
void CheckWrittenDate(const AnalyzedText& text, const Node& date, const Node& value) {
  if (!text.HasDates(date) || text.HasDates(value)) return;
  constexpr int kHours = 24;
  const Node& source = text.SourceOf(value);
  if (text.DatesOf(date) == DateKind::DateTimes && source.kind == Node::Number && 0 < source.number &&
      source.number <= kHours)
    RefuseDate(text.Whole(source));  // ordered < 12
  const TextView whole = text.Whole(source);
  const bool isQuoted = whole.starts_with(U'\'') || whole.starts_with(U'"');
  for (const TextView written : {whole, isQuoted ? TextView() : whole.substr(0, whole.find(U' '))}) {
    const WrittenConstant constant = ReadConstant(written);
    const bool isDate = constant.kind == WrittenConstant::Date || constant.kind == WrittenConstant::Range;
    if (isDate && (text.IsNew() || !constant.isCalculated)) RefuseDate(written);
  }
}

// max(when, 2024-03), 2025 - when
void CheckCalculatedDate(const AnalyzedText& text, const Node& node) {
  const bool isChoice = node.opcode == Opcode::Minimum || node.opcode == Opcode::Maximum;
  if (node.kind != Node::Operation || !(isChoice || node.opcode == Opcode::Subtract)) return;
  const Node &first = *node.arguments[0], &second = *node.arguments[1];
  CheckWrittenDate(text, second, first);
  if (isChoice || text.DatesOf(first) == DateKind::Dates) CheckWrittenDate(text, first, second);
}

// shipped > note
void CheckDateWithText(const AnalyzedText& text, const Node& date, const Node& other) {
  if (const Node* const literal = text.TextLiteral(other)) return CheckDate(text, literal->text);
  if (const KnownColumn* const column = text.ColumnOf(other)) CheckHasValues(text, *column);
  RefuseAsText(text, date);
}

// when in (2005), but 2005-01-31 is a date
void CheckDatesInList(const AnalyzedText& text, const Node& list) {
  for (const TextView written : ReadList(text.Spelling(list))) {
    if (ReadConstant(written).kind == WrittenConstant::Date) RefuseDate(written);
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
  if (text.ConstantOf(value).kind == WrittenConstant::Date) RefuseDate(text.Whole(value));
  if (const Node* const literal = text.TextLiteral(value)) CheckDate(text, literal->text);
  const bool hasTimes = static_cast<DateKind>(node.constant) < text.DatesOf(value);
  if (hasTimes) RefuseTimes(text, U"The key column", value);
}

// day = ordered
void CheckAssignedDate(const AnalyzedText& text, const Node& target, const Node& value) {
  const DateKind unit = text.DatesOf(value);
  if (target.isText && unit != DateKind::None) RefuseAsText(text, value);
  if (!target.isText && value.isText) RefuseDateInText(text, value);
  const KnownColumn* const column = text.ColumnOf(target);
  const bool isDay = column && column->isDate && !column->hasTimes;
  if (isDay && unit == DateKind::DateTimes) RefuseTimes(text, U'"' + column->name + U'"', value);
}

}  // namespace zolt::programs
