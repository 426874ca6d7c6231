#include "row_language/checks/constants.h"

#include <algorithm>
#include <cmath>
#include <regex>
#include <vector>

#include "host/api/calendar.h"
#include "host/api/formats.h"
#include "host/api/language.h"
#include "row_language/copied_formulas.h"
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
    if (has(U"'") || has(U"\"")) {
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

// An existing date that is written with the year first, as 2024-03-05. Empty for other texts.
Text WholeDate(TextView text) {
  const Parts parts = Split(text);
  const std::vector<TextView>& numbers = parts.values;
  if (!parts.isConstant || numbers.size() != 3 || !AreDate(numbers) || !IsYear(numbers[0])) return {};
  const auto number = [&](std::size_t i) { return static_cast<std::int32_t>(NumberIn(numbers[i])); };
  if (number(1) < 1 || number(1) > 12 || number(2) < 1 || number(2) > DaysInMonth(number(0), number(1)))
    return {};
  Text date(numbers[0]);
  for (const TextView part : {numbers[1], numbers[2]}) date += (part.size() < 2 ? U"-0" : U"-") + Text(part);
  return date;
}

}  // namespace

Month ReadMonth(TextView text) {
  const auto [numbers, signs, hasBlanks, isConstant] = Split(text);
  if (!isConstant || numbers.size() != 2 || !AreDate(numbers)) return {};
  const bool isYearFirst = IsYear(numbers[0]);
  const TextView year = numbers[isYearFirst ? 0 : 1], month = numbers[isYearFirst ? 1 : 0];
  const Text first = WholeDate(Text(year) + U'-' + Text(month) + U"-1");
  if (first.empty()) return {};
  const int days =
      DaysInMonth(static_cast<std::int32_t>(NumberIn(year)), static_cast<std::int32_t>(NumberIn(month)));
  return {U'\'' + first + U'\'',
          U'\'' + first.substr(0, first.size() - 2) + FromAscii(std::to_string(days)) + U'\''};
}

std::optional<std::int32_t> ReadDay(TextView text) {
  if (IsQuoted(text)) {
    const std::size_t end = text.find(text.front(), 1), sign = text.find_first_of(U"+-", end);
    const std::optional<std::int32_t> day = ReadDay(text.substr(1, end - 1));
    const TextView days = sign < text.size() ? text.substr(sign + 1) : TextView();
    const double number = days.find_first_not_of(U"0123456789 ") == days.npos ? NumberIn(days) : 0;
    if (!day || number <= 0 || number > kMostDays) return {};
    return *day + static_cast<std::int32_t>(text[sign] == U'-' ? -number : number);
  }
  const Text date = WholeDate(text);
  if (date.empty()) return {};
  const auto number = [&](std::size_t begin, std::size_t count) {
    return static_cast<std::int32_t>(NumberIn(TextView(date).substr(begin, count)));
  };
  return DayOf(CalendarDate{number(0, 4), number(5, 2), number(8, 2)});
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
  if (!parts[4].matched && (parts.length(2) > 2 || hours > 2 * kHalf)) return {};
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

bool IsWholeDate(TextView text) { return !WholeDate(text.substr(0, text.find_first_of(U" T"))).empty(); }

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
  const auto quotient = [](TextView part) {
    const std::size_t sign = std::min(part.find(U'/'), part.size());
    return NumberIn(part.substr(0, sign)) / (sign < part.size() ? NumberIn(part.substr(sign + 1)) : 1);
  };
  const bool areNumbers =
      std::ranges::none_of(values, IsQuoted) && count <= 4 && quotient(from) < quotient(to);
  const bool isRange =
      count % 2 == 0 && text[middle] != U'/' && (areQuoted || areNumbers || (isDate(from) && isDate(to)));
  if (!isRange) return {areDate ? WrittenConstant::Date : WrittenConstant::Number, {}, {}, isCalculated};
  return {areDate ? WrittenConstant::Date : WrittenConstant::Range, Text(from), to, isCalculated};
}

std::vector<TextView> ReadList(TextView list) {
  constexpr TextView kBetween = U" ,\n", kSigns = U"-/:.";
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
          ((is(next, kSigns) && at(next + 1) == U' ') || (end > begin && is(end - 1, U"-/:")));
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
  const std::vector<CopiedFormula> copied = FindCopiedFormulas(text);
  Text quoted;
  std::size_t done = 0, passed = 0;
  for (Lexer lexer(text); lexer.Current().kind != Token::End; lexer.Next()) {
    const std::size_t begin = lexer.Current().position;
    const auto has = [&](const CopiedFormula& formula) {
      return formula.begin < begin && begin < formula.end;
    };
    // A date that has been replaced by its number of days may be +2005 - 7.
    const bool mayBegin = lexer.Current().kind == Token::Number && begin >= passed &&
                          (begin == 0 || (text[begin - 1] != U'+' && text[begin - 1] != U'/'));
    if (!mayBegin || std::ranges::any_of(copied, has)) continue;
    // A number behind the date is subtracted: 2024-03-05-30
    passed = begin;
    for (int signs = 0; passed < text.size() && kDate.find(text[passed]) != kDate.npos; ++passed) {
      if (!IsAsciiDigit(text[passed]) && ++signs == 3 && text[passed] == U'-') break;
    }
    constexpr std::size_t kShortest = 8;  // 2024-3-5
    if (passed - begin < kShortest) continue;
    Text date = WholeDate(text.substr(begin, passed - begin));
    const QJChar next = passed < text.size() ? text[passed] : U' ';
    if (date.empty() || (next != U'T' && (next == U'.' || next == U':' || IsAsciiLetter(next)))) continue;
    // 2024-03-05 09:30 or 2024-03-05T09:30
    const std::size_t time = std::min(passed + 1, text.size()),
                      end = std::min(text.find_first_not_of(kTime, time), text.size());
    const TextView hour = text.substr(time, end - time);
    if (hour.find(U':') != hour.npos && IsAsciiDigit(hour.front())) {
      date += text.substr(passed, end - passed);
      passed = end;
    }
    quoted.append(text.substr(done, begin - done)).append(U"'").append(date).append(U"'");
    done = passed;
  }
  return quoted.append(text.substr(done));
} catch (const CompileError&) {  // unterminated quotes or comments
  return Text(text);
}

}  // namespace zolt::programs
