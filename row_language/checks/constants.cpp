#include "row_language/checks/constants.h"

#include <algorithm>
#include <regex>
#include <string>

#include "host/api/calendar.h"
#include "host/api/formats.h"
#include "host/api/language.h"
#include "row_language/lexer.h"
#include "row_language/mistakes.h"

namespace zolt::programs {
namespace {

constexpr std::size_t kLongestConstant = 60;  // characters, since regular expressions need much stack

bool Matches(TextView text, const std::regex& pattern) {
  return text.size() <= kLongestConstant && std::regex_match(ToUtf8(text), pattern);
}

}  // namespace

ConstantKind KindOfConstant(TextView written) {
  using enum ConstantKind;
  static const std::regex kCode(R"(0\d+(-\d+)*)"),
      kTime(R"(-?\d{1,5}(:\d\d)+(\.\d+)?( ?[AaPp]\.?[Mm]\.?)?|\d\d? ?[AaPp][Mm])"),
      kCalculation(R"(\d+(-\d+)+|\d+/\d+/(19|20)\d\d|\d+/(0\d|(19|20)\d\d)|(0\d|(19|20)\d\d)/\d+(/\d+)?)"),
      kDayAndTime(
          R"([^ T]+([ T]([01]?\d|2[0-4])(:[0-5]\d){1,2}(\.\d+)? ?([AaPp][Mm]|Z|[+-]\d\d(:?\d\d)?)?)?)");
  const TextView text = WithoutParentheses(written), inner = WithoutQuotes(text);
  if (inner.find_first_not_of(U" .") == inner.npos) return Missing;
  if (!IsQuoted(text))
    return Matches(text, kCode) ? Code : Matches(text, kCalculation) ? Calculation : Number;
  if (ReadDay(inner)) return Matches(inner, kDayAndTime) ? Date : Word;
  return Matches(inner, kTime) ? Time : TextToNumber(inner) ? Numeral : Word;
}

TextView WithoutParentheses(TextView text) {
  for (;;) {
    text = TrimRight(text.substr(std::min(text.find_first_not_of(U' '), text.size())));
    if (!text.starts_with(U'(')) return text;
    int depth = 0;
    for (Lexer lexer(text); lexer.Current().kind != Token::End; lexer.Next()) {
      depth += lexer.Current().Is("(") - lexer.Current().Is(")");
      if (depth == 0 && lexer.Current().end < text.size()) return text;
    }
    text = text.substr(1, text.size() - 2);
  }
}

Text InQuotes(TextView text) {
  Text literal = U"'";
  for (const QJChar each : text) literal.append(each == U'\'' ? 2 : 1, each);
  return literal + U'\'';
}

Text QuotedDay(std::int32_t day) {
  constexpr int kWidth = 10;  // without a time
  return InQuotes(FromAscii(*FormatDateTime(day * kDayLength, kWidth)));
}

std::optional<std::int32_t> ReadDay(TextView text) {
  static const std::regex kDate(R"((\d{4})[-/](0?[1-9]|1[0-2])[-/](0?[1-9]|[12]\d|3[01]))");
  const std::string written = ToUtf8(text.substr(0, std::min(text.find_first_of(U" T"), kLongestConstant)));
  std::smatch parts;
  if (!std::regex_match(written, parts, kDate) || !LooksLikeDate(std::stoi(parts.str(1)))) return {};
  const CalendarDate date{std::stoi(parts.str(1)), std::stoi(parts.str(2)), std::stoi(parts.str(3))};
  return date.day <= DaysInMonth(date.year, date.month) ? std::optional(DayOf(date)) : std::nullopt;
}

Text QuoteDates(TextView text) try {
  // A number behind the date is subtracted: 2024-03-05-30
  static const std::regex kDate(R"((\d{4}[-/]\d\d?[-/]\d\d?)(?![\d.])([ T]\d\d?(:\d\d)+)?)");
  Text quoted;
  std::size_t done = 0;
  for (Lexer lexer(text); lexer.Current().kind != Token::End; lexer.Next()) {
    const std::size_t begin = lexer.Current().position;
    if (lexer.Current().kind != Token::Number || begin < done) continue;
    const std::string written = ToUtf8(text.substr(begin, kLongestConstant));
    std::smatch parts;
    if (!std::regex_search(written, parts, kDate, std::regex_constants::match_continuous)) continue;
    const std::optional<std::int32_t> day = ReadDay(FromAscii(parts.str(1)));
    if (!day) continue;
    quoted.append(text.substr(done, begin - done)).append(QuotedDay(*day));
    quoted.insert(quoted.size() - 1, FromAscii(parts.str(2)));  // the time
    done = begin + static_cast<std::size_t>(parts.length());
  }
  return quoted.append(text.substr(done));
} catch (const CompileError&) {  // unterminated quotes or comments
  return Text(text);
}

}  // namespace zolt::programs
