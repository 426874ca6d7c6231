#include "row_language/checks/constants.h"

#include <algorithm>
#include <cmath>
#include <regex>
#include <vector>

#include "host/api/calendar.h"
#include "host/api/formats.h"
#include "host/api/language.h"
#include "row_language/lexer.h"
#include "row_language/mistakes.h"

namespace zolt::programs {
namespace {

bool AreDigits(TextView text) { return !text.empty() && std::ranges::all_of(text, IsAsciiDigit); }
double NumberIn(TextView text) {
  std::string number = ToUtf8(text);
  std::erase(number, ' ');
  return TextToNumber(number).value_or(0);
}
bool IsYear(TextView text) {
  constexpr std::size_t kDigits = 4;
  return text.size() == kDigits && AreDigits(text) && LooksLikeDate(NumberIn(text));
}
bool IsShort(TextView text) { return text.size() <= 2 && AreDigits(text); }

// The numbers or quoted texts of a constant, and the signs between them.
struct Parts {
  std::vector<TextView> values;
  std::vector<std::size_t> signs;  // their positions
  bool hasBlanks = false;          // around a sign
  bool isConstant = true;          // otherwise it has names, functions or other signs
};

Parts Split(TextView text) {
  Parts parts;
  std::size_t at = 0;
  const auto skip = [&] { at = std::min(text.find_first_not_of(U' ', at), text.size()); };
  const auto has = [&](TextView sign) { return text.substr(at).starts_with(sign); };
  for (skip(); parts.isConstant; skip()) {
    const std::size_t begin = at;
    if (IsQuoted(text.substr(at))) {
      at = Lexer(text.substr(at)).Current().end + begin;
    } else {
      if (has(U"-")) ++at, skip();
      while (at < text.size() && (IsAsciiDigit(text[at]) || (text[at] == U'.' && !has(U"..")))) ++at;
      if (has(U"e+") || has(U"e-")) at = std::min(text.find_first_not_of(U"0123456789", at + 2), text.size());
    }
    const TextView value = text.substr(begin, at - begin);
    parts.isConstant = IsQuoted(value) || value.find_first_of(U"0123456789") != value.npos;
    parts.values.push_back(value);
    const std::size_t end = at;
    skip();
    if (at == text.size() || !parts.isConstant) return parts;
    parts.signs.push_back(at);
    if (text.find_first_of(U"-/:.", at) != at) parts.isConstant = false;
    at += has(U"..") ? 2 : 1;
    parts.hasBlanks |= parts.signs.back() > end || (at < text.size() && text[at] == U' ');
  }
  return parts;
}

// Three numbers such as 31.12.2024 or 3/5/24, or a year and a month, in any order.
bool AreDate(const std::vector<TextView>& numbers) {
  const auto years = std::ranges::count_if(numbers, IsYear), others = std::ranges::count_if(numbers, IsShort);
  const auto count = std::ssize(numbers);
  return years + others == count && ((count == 3 && years <= 1) || (count == 2 && years == 1));
}

// The number of days of an existing date that is written with the year first, as 2024-03-05.
std::optional<std::int32_t> DayIn(TextView text) {
  const Parts parts = Split(text);
  const std::vector<TextView>& numbers = parts.values;
  if (!parts.isConstant || numbers.size() != 3 || !AreDate(numbers) || !IsYear(numbers[0])) return {};
  const auto number = [&](std::size_t i) { return static_cast<std::int32_t>(NumberIn(numbers[i])); };
  const CalendarDate date{number(0), number(1), number(2)};
  const bool exists =
      1 <= date.month && date.month <= 12 && 1 <= date.day && date.day <= DaysInMonth(date.year, date.month);
  return exists ? std::optional(DayOf(date)) : std::nullopt;
}

}  // namespace

Text QuotedDay(std::int32_t day) {
  const auto [year, month, dayOfMonth] = CalendarDateOf(day);
  const Text digits = FromAscii(std::to_string(year * 10000 + month * 100 + dayOfMonth));
  return U'\'' + digits.substr(0, 4) + U'-' + digits.substr(4, 2) + U'-' + digits.substr(6) + U'\'';
}

Month ReadMonth(TextView text) {
  const auto [numbers, signs, hasBlanks, isConstant] = Split(text);
  if (!isConstant || numbers.size() != 2 || !AreDate(numbers)) return {};
  const bool isYearFirst = IsYear(numbers[0]);
  const Text year(numbers[isYearFirst ? 0 : 1]), month(numbers[isYearFirst ? 1 : 0]);
  const std::optional<std::int32_t> first = DayIn(year + U'-' + month + U"-1");
  if (!first) return {};
  const CalendarDate date = CalendarDateOf(*first);
  return {QuotedDay(*first), QuotedDay(*first + DaysInMonth(date.year, date.month) - 1)};
}

std::optional<std::int32_t> ReadDay(TextView text) {
  if (!IsQuoted(text)) return DayIn(text);
  const std::size_t end = text.find(text.front(), 1), sign = text.find_first_of(U"+-", end);
  const std::optional<std::int32_t> day = DayIn(text.substr(1, end - 1));
  const double added = sign < text.size() ? NumberIn(text.substr(sign + 1)) : 0;
  if (!day || added <= 0 || added > kMostDays) return {};
  return *day + static_cast<std::int32_t>(text[sign] == U'-' ? -added : added);
}

std::optional<WrittenTime> ReadTime(TextView text) {
  constexpr int kHour = 3600, kHalf = 12;
  // sign, hours, minutes behind a point or colon, seconds, and the first letter of AM or PM
  static const std::regex kTime(
      R"((-?)(\d{1,5})(?:\.([0-5]\d)|:([0-5]\d)(?:([:.])(\d\d))?(?:\.\d{1,9})?)? ?(?:([ap])\.?m\.?)?)");
  const std::string written = ToUtf8(FoldCase(text));
  std::smatch parts;
  if (!std::regex_match(written, parts, kTime)) return {};
  const auto number = [&](std::size_t part) { return parts[part].matched ? std::stoi(parts.str(part)) : 0; };
  const bool hasHalf = parts[7].matched, isNegative = parts.length(1) > 0;
  const int hours = hasHalf ? number(2) % kHalf + (parts.str(7) == "p" ? kHalf : 0) : number(2),
            seconds = hours * kHour + (number(3) + number(4)) * 60 + number(6);
  return WrittenTime{isNegative ? -seconds : seconds, parts[4].matched + (parts.str(5) == ":"), hasHalf};
}

bool HasLeadingZeros(TextView text) {
  return std::ranges::any_of(Split(text).values, [](TextView number) {
    return number.size() > 1 && number.front() == U'0' && AreDigits(number);
  });
}

bool HasYear(TextView text) {
  constexpr double kFirst = 1900;
  return std::ranges::any_of(Split(text).values,
                             [](TextView part) { return IsYear(part) && NumberIn(part) >= kFirst; });
}

bool IsWholeDate(TextView text) { return DayIn(text.substr(0, text.find_first_of(U" T"))).has_value(); }

Text WithinYears(const Text& value) {
  return FromAscii(std::to_string(kEarliestYear)) + U" <= " + value + U" <= " +
         FromAscii(std::to_string(kLatestYear));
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

WrittenConstant ReadConstant(TextView written) {
  const TextView text = WithoutParentheses(written);
  const auto [values, signs, hasBlanks, isConstant] = Split(text);
  if (!isConstant) return {};
  const bool areQuoted = std::ranges::all_of(values, IsQuoted);
  const std::size_t count = values.size();
  if (count == 1) {
    const TextView value = values.front();
    if (areQuoted) return {WrittenConstant::Text};
    if (std::ranges::count(value, U'.') == 2) return {.kind = WrittenConstant::Date, .isCalculated = true};
    if (HasLeadingZeros(value)) return {WrittenConstant::Code};
    return {LooksLikeDate(NumberIn(value)) ? WrittenConstant::Date : WrittenConstant::Number};
  }
  const bool isCalculated = !hasBlanks, areDate = isCalculated && AreDate(values);
  const std::size_t middle = signs[(count - 1) / 2];  // between two values or dates
  const TextView from = TrimRight(text.substr(0, middle));
  Text to(text.substr(text.find_first_not_of(U" .:/", middle + (text[middle] == U'-'))));
  if (areDate && IsYear(from) && to.size() == 2) to.insert(0, from.substr(0, 2));  // 2010-12
  const auto isDate = [](TextView part) {
    return std::ranges::count(part, U'.') == 2 || AreDate(Split(part).values);
  };
  const auto first = [](TextView part) { return NumberIn(part.substr(0, part.find(U'/'))); };  // of 2/100
  const bool areNumbers = std::ranges::none_of(values, IsQuoted) && count <= 4 && first(from) < first(to),
             isRange = count % 2 == 0 && text[middle] != U'/' &&
                       (areQuoted || areNumbers || (isDate(from) && isDate(to)));
  if (!isRange) return {areDate ? WrittenConstant::Date : WrittenConstant::Number, {}, {}, isCalculated};
  return {areDate ? WrittenConstant::Date : WrittenConstant::Range, Text(from), to, isCalculated};
}

std::vector<TextView> ReadList(TextView list) {
  constexpr TextView kBetween = U" ,\n", kSigns = U"-/:";
  const TextView text = WithoutParentheses(list);
  const auto at = [&](std::size_t i) { return i < text.size() ? text[i] : U' '; };
  const auto is = [&](std::size_t i, TextView any) { return any.find(at(i)) != any.npos; };
  std::vector<TextView> elements;
  for (std::size_t end = 0, begin; (begin = text.find_first_not_of(kBetween, end)) < text.size();) {
    // A sign with blanks on both sides, as in 1 - 5, doesn't begin the next element.
    for (end = begin; end < text.size(); ++end) {
      const std::size_t next = std::min(text.find_first_not_of(U' ', end), text.size());
      const bool isJoined =
          next > end && !text.substr(begin).starts_with(U"- ") &&
          ((is(next, kSigns) && at(next + 1) == U' ') || (end > begin && is(end - 1, kSigns)));
      if (isJoined) end = next;
      if (is(end, U"'\"")) {
        end = text.find(at(end), end + 1);
      } else if (is(end, kBetween)) {
        break;
      }
    }
    elements.push_back(text.substr(begin, end - begin));
  }
  return elements;
}

Text QuoteDates(TextView text) try {
  constexpr TextView kDate = U"0123456789-/", kTime = U"0123456789:";
  Text quoted;
  std::size_t done = 0, passed = 0;
  for (Lexer lexer(text); lexer.Current().kind != Token::End; lexer.Next()) {
    const std::size_t begin = lexer.Current().position;
    if (lexer.Current().kind != Token::Number || begin < passed) continue;
    // A number behind the date is subtracted: 2024-03-05-30
    passed = begin;
    for (int signs = 0; passed < text.size() && kDate.find(text[passed]) != kDate.npos; ++passed) {
      if (!IsAsciiDigit(text[passed]) && ++signs == 3 && text[passed] == U'-') break;
    }
    const std::optional<std::int32_t> day = DayIn(text.substr(begin, passed - begin));
    if (!day || text.substr(passed).starts_with(U'.')) continue;  // 2024-03-05..2024-03-07
    Text date = QuotedDay(*day);
    // 2024-03-05 09:30 or 2024-03-05T09:30
    const TextView time = text.substr(passed, text.find_first_not_of(kTime, passed + 1) - passed);
    if (time.find(U':', 2) != time.npos) {
      date.insert(date.size() - 1, time);
      passed += time.size();
    }
    quoted.append(text.substr(done, begin - done)).append(date);
    done = passed;
  }
  return quoted.append(text.substr(done));
} catch (const CompileError&) {  // unterminated quotes or comments
  return Text(text);
}

}  // namespace zolt::programs
