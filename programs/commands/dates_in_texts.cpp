#include "programs/commands/dates_in_texts.h"

#include <cmath>

#include "client/csv_values.h"
#include "host/api/formats.h"
#include "programs/commands/words.h"
#include "row_language/checks/constants.h"
#include "row_language/lexer.h"
#include "runtime/text/literals.h"
#include "tables/columns/column_name.h"

namespace zolt {
namespace {

// Programs contain dates with the year first.
bool IsDate(TextView text) {
  constexpr std::size_t kYear = 4;
  const std::string date = Encode(text);
  return OrdersOfDate(date).possible != 0 && TrimBlanks(date).find_first_not_of("0123456789") >= kYear;
}

// The number that replaces a date in a program.
Text NumberOf(TextView date, const DatePosition& place) {
  constexpr int kExact = 24;
  const double read = *ReadDate(Encode(date), kYearFirst, place.hasTimes || place.isCompared),
               number = place.isCompared && !place.hasTimes ? read / kDayLength : read;
  const Text written = Decode(NumberToText(number, kExact));
  // The server doesn't format a difference from int(7), but one from a negative number or a fraction.
  if (place.isSubtracted)
    return number < 0 || number != std::floor(number) ? U"int(0) - " + written : U"int(" + written + U')';
  // It formats sums with a date, such as this 0.
  if (!place.column.empty() && (number < 0 || place.isAlone))
    return U"(min(max(" + GenerateNLiteral(place.column) + U", 0), 0) + " + written + U')';
  return written;
}

}  // namespace

KnownColumn DescribeColumn(TextView name, bool isText, std::int64_t length, TextView format, int decimals,
                           TextView label) {
  const DateKind dates = isText ? DateKind::None : DatesOfFormat(format);
  return {.name = Text(name),
          .isText = isText,
          .length = static_cast<std::int32_t>(length),
          .isDate = dates == DateKind::None ? nullptr : &IsDate,
          .hasTimes = dates == DateKind::DateTimes,
          .wholeName = Text(IsShortenedFrom(name, label) ? label : TextView()),
          .isPercentage = !isText && IsPercentage(format, decimals)};
}

std::vector<KnownColumn> DescribeColumns(const qjVarList& columns) {
  std::vector<KnownColumn> known;
  for (const qjVar& each : columns)
    known.push_back(DescribeColumn(each.name, each.type == qjVar::kCharacter, each.length, each.format,
                                   each.formatD, each.label));
  return known;
}

bool HasDates(TextView clause) try {
  using programs::Token;
  const Text quoted = programs::QuoteDates(clause);
  for (programs::Lexer lexer(quoted); lexer.Current().kind != Token::End; lexer.Next()) {
    const Token& token = lexer.Current();
    const bool isOfDates = token.Is("year") || token.Is("month") || token.Is("day") || token.Is("weekday");
    if ((isOfDates && lexer.Peek().Is("(")) || (token.kind == Token::TextLiteral && IsDate(token.text)))
      return true;
  }
  return false;
} catch (const programs::CompileError&) {  // the server reports it
  return false;
}

Text WithNumbers(const ParsedText& written) {
  Text result;
  std::size_t done = 0;
  const TextView text = written.Source().text;
  for (const DatePosition& place : written.FindDates()) {
    if (place.begin < done) continue;
    const TextView date = programs::WithoutQuotes(
        place.literal.empty() ? text.substr(place.begin, place.end - place.begin) : place.literal);
    const bool isDate = place.inserted.empty();
    if (isDate && !IsDate(date)) continue;
    result.append(text.substr(done, place.begin - done));
    result.append(isDate ? NumberOf(date, place) : place.inserted);
    done = place.end;
  }
  return result.append(text.substr(done));
}

}  // namespace zolt
