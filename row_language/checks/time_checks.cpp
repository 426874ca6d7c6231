// Finds times and dates that are compared with texts, which are ordered by their characters: start >= '9:00'
// beside 09:00 or 10:00, and day >= '2024-01-31' beside "Di 05.03.2024".
#include <algorithm>
#include <cmath>
#include <optional>

#include "host/api/formats.h"
#include "row_language/checks/checks.h"

namespace zolt::programs {
namespace {

constexpr int kMinute = 60, kHour = 3600;

Text Digits(int number, int count = 1) {
  const Text digits = FromAscii(std::to_string(number));
  const auto size = static_cast<int>(digits.size());
  return Text(static_cast<std::size_t>(std::max(count - size, 0)), U'0') + digits;
}

[[noreturn]] void RefuseTexts(const AnalyzedText& text, const Node& value, TextView constant, TextView kind) {
  const Text& example = text.TextsOf(value).other;
  throw LikelyMistake(text.Whole(value), U" contains texts",
                      example.find_first_of(U"0123456789") == Text::npos ? Text() : U" such as " + example,
                      U" that can't be compared with ", constant, U" as ", kind, U".");
}

// The seconds of a text that begins with a time, such as 9:05, 09:05:30 or 10:00-11:00, without their sign.
constexpr TextView kSeconds =
    U"sum(abs(substr(#, 1, index(#, ':') - 1) * 3600), substr(#, index(#, ':') + 1, 2) * 60, "
    U"(substr(#, index(#, ':') + 3, 1) in (':' '.')) * substr(#, index(#, ':') + 4, 2))";

// A time that is compared with a value.
struct ComparedTime {
  const Node* value;
  Text operation;  // = or < or <=, with the value on the left, or the opposite
  SourceRange constant;
  Text written;  // in quotes
  WrittenTime time;

  bool IsOrder() const { return operation != U" = "; }
  bool IsNumber() const { return time.colons == 0 && !time.hasHalf; }  // '9' and '9.30' may be anything
  Text Write(int hours, bool hasSeconds) const {  // with at least so many digits for the hours
    const int seconds = std::abs(time.seconds);
    Text all = Digits(seconds / kHour, hours) + U':' + Digits(seconds / kMinute % kMinute, 2);
    if (hasSeconds || seconds % kMinute != 0) all += U':' + Digits(seconds % kMinute, 2);
    return InQuotes((time.seconds < 0 ? U"-" : U"") + all);
  }
};

// start >= '22:00', if the column has dates with times
void CheckTimesOfDay(const AnalyzedText& text, const std::vector<ComparedTime>& times) {
  std::vector<Correction> corrections;
  for (const ComparedTime& its : times) {
    corrections.push_back(text.Replace(*its.value, U"mod(" + Text(text.Whole(*its.value)) + U", 86400)"));
    corrections.push_back({its.constant.begin, its.constant.end, Digits(its.time.seconds)});
  }
  throw LikelyMistake(U"To compare times of the day, write: ", text.WithAll(std::move(corrections)));
}

// start >= '9:00' and start < '17:00', or start in ('9:00' '10:00')
void CheckTexts(const AnalyzedText& text, const Text& value, const std::vector<ComparedTime>& times) {
  const auto has = [&](const Text& condition) {
    return text.HasRows(U"'0' <= # < ':' and " + condition, value);
  };
  const bool isOrder = times.front().IsOrder(), hasSeconds = has(U"substr(#, index(#, ':') + 3, 1) = ':'"),
             haveHalves = has(U"index(upper(substr(#, index(#, ':') + 3, 3)), 'M') > 0"),
             areMixed = isOrder && (has(U"index(#, ':') = 0") ||
                                    (hasSeconds && has(U"substr(#, index(#, ':') + 3, 1) ~= ':'"))),
             haveSigns = isOrder && text.HasRows(U"# < '0' and index(#, ':') > 0", value);
  // Whether the characters of some texts compare in another way than their times.
  const auto isWrong = [&](const ComparedTime& its, const Text& compared, const Text& constant) {
    const TextView haveSameSign = its.time.seconds < 0 ? U"# < '0'" : U"'0' <= # < ':'";
    return text.HasRows(Text(haveSameSign) + U" and index(#, ':') > 0 and (" + compared + its.operation +
                            constant + U") ~= (" + Text(kSeconds) + its.operation +
                            Digits(std::abs(its.time.seconds)) + U')',
                        value);
  };
  const auto isWithHalf = [&](const ComparedTime& its) {  // 13:45 beside 1:45 PM
    return has(U"mod(" + Text(kSeconds) + U", 43200) + 43200 * (index(upper(#), 'P') > 0) = " +
               Digits(its.time.seconds)) &&
           !text.HasRows(value + U" = " + its.written);
  };
  const auto isWrongAsWritten = [&](const ComparedTime& its) { return isWrong(its, value, its.written); };
  for (const ComparedTime& its : times) {
    // Only one of the constant and the texts may begin with minutes: '00:01:30' beside 01:39
    const bool isUnclear =
        its.time.seconds != 0 && !its.IsNumber() && !its.time.hasHalf &&
        hasSeconds != (its.time.colons == 2) &&
        (hasSeconds ? !has(U"substr(#, 1, index(#, ':') - 1) + 0 > 0") : std::abs(its.time.seconds) < kHour);
    if (haveHalves || areMixed ? (isOrder ? !its.IsNumber() : isWithHalf(its))
                               : isUnclear || (its.time.seconds < 0 && haveSigns))
      RefuseTexts(text, *its.value, its.written, U"times");
  }
  if (haveHalves || areMixed || std::ranges::none_of(times, isWrongAsWritten)) return;

  constexpr std::pair<int, bool> kForms[] = {{1, false}, {2, false}, {2, true},
                                             {3, true},  {4, true},  {5, true}};
  const Text name(text.Whole(*times.front().value));
  for (const auto& [digits, isPadded] : kForms) {
    // Adds leading zeros, so that 9:05 is less than 10:00.
    const Text padded = U"substr('" + Digits(0, digits - 1) + U"' || #, index(#, ':') - 1)";
    bool isRight = !isPadded || (isOrder && !haveSigns && !has(U"index(#, ':') > " + Digits(digits + 1)));
    std::vector<Correction> corrections;
    for (const ComparedTime& its : times) {
      if (!isRight || (!isPadded && !isWrongAsWritten(its))) continue;
      const Text constant = its.Write(digits, hasSeconds);
      isRight = !isWrong(its, isPadded ? Fill(padded, value) : value, constant);
      if (isPadded) corrections.push_back(text.Replace(*its.value, Fill(padded, name)));
      corrections.push_back({its.constant.begin, its.constant.end, constant});
    }
    if (!isRight) continue;
    const Text written = corrections.back().text;
    throw LikelyMistake(
        isPadded ? U"Texts are ordered by their characters, so 10:00 is less than 9:05"
                 : U"The times in " + name + U" are written as " + written.substr(1, written.size() - 2),
        U". Write: ", text.WithAll(std::move(corrections)));
  }
  RefuseTexts(text, *times.front().value, times.front().written, U"times");
}

// How a date is written: 0000-00-00 for 2024-03-05, or 000-0-0 if leading zeros don't matter.
Text FormOf(TextView date, bool hasZeros) {
  Text form;
  int digits = 0;  // up to here in this number
  for (const QJChar each : date.substr(0, date.find_first_of(U" T"))) {
    digits = IsAsciiDigit(each) ? digits + 1 : 0;
    if (hasZeros || digits != 2) form += digits > 0 ? U'0' : each;
  }
  return form;
}

}  // namespace

void CheckTimes(const AnalyzedText& text) {
  // Those of each value that are compared by their order or equality, so that all are corrected at once.
  std::map<std::pair<TextView, bool>, std::vector<ComparedTime>> times;
  for (const ComparedConstant& its : FindComparedConstants(text)) {
    const TextView written = WithoutQuotes(its.written);
    const std::optional<WrittenTime> time = IsQuoted(its.written) ? ReadTime(written) : std::nullopt;
    if (!time || !(its.value->isText || text.DatesOf(*its.value) == DateKind::DateTimes)) continue;
    const auto [ifLess, ifEqual, ifGreater] = AcceptedOrders(*its.node, its.isReversed);
    const TextView operation = !its.IsOrdered() ? U" = " : ifLess == ifEqual ? U" <= " : U" < ";
    const ComparedTime each{its.value, Text(operation), its.place, InQuotes(written), *time};
    if (!each.IsNumber() || (each.IsOrder() && its.value->isText))
      times[{text.Whole(*its.value), each.IsOrder()}].push_back(each);
  }
  for (const auto& [name, same] : times) {
    const Node& value = *same.front().value;
    if (!value.isText) CheckTimesOfDay(text, same);
    if (const Text written = text.InClauses(value); !written.empty()) CheckTexts(text, written, same);
  }
}

WholeDays FindWholeDays(const AnalyzedText& text) {
  constexpr TextView kOperators[] = {U">=", U"<=", U"<", U">"};
  WholeDays found;
  for (const ComparedConstant& its : FindComparedConstants(text)) {
    const auto [ifLess, ifEqual, ifGreater] = AcceptedOrders(*its.node, its.isReversed);
    const bool isExact = its.IsOrdered() && ifLess != ifEqual,  // at < '2024-04-01'
        hasTimes = text.DatesOf(*its.value) == DateKind::DateTimes;
    const auto day = hasTimes && !isExact ? ReadDay(WithoutQuotes(its.written)) : std::nullopt;
    const Text value = day ? text.InClauses(*its.value) : Text();
    if (value.empty()) continue;
    found.rows += (found.rows.empty() ? U"floor(" : U" or floor(") + value + U" / 86400) = " +
                  FromAscii(std::to_string(*day)) + U" and mod(" + value + U", 86400) > 0";
    const auto [begin, end] = text.RangeOf(*its.value);
    if (!its.IsOrdered()) {
      found.corrections.push_back({begin, end, U"floor(" + Text(text.Whole(*its.value)) + U" / 86400)"});
      continue;
    }
    const auto [from, to] = text.RangeOf(its.Constant());
    const std::size_t sign = text.Written().find_first_not_of(U") ", its.isReversed ? to : end),
                      last = text.Written().find_last_not_of(U"( ", (its.isReversed ? begin : from) - 1);
    const auto [year, month, dayOfMonth] = CalendarDateOf(*day + 1);
    Text next = Digits(year * 10000 + month * 100 + dayOfMonth);
    next.insert(6, U"-").insert(4, U"-");
    found.corrections.push_back({sign, last + 1, Text(kOperators[2 * ifLess + its.isReversed])});
    found.corrections.push_back({from, to, InQuotes(next)});
  }
  return found;
}

Text WithWholeDays(const AnalyzedText& text, const Text& advice) {
  const AnalyzedText advised(text, advice);
  WholeDays found = advised.Compiles() ? FindWholeDays(advised) : WholeDays();
  return found.corrections.empty() ? advice : advised.WithAll(std::move(found.corrections));
}

// delivered < '2024-07-01', delivered < '2024' or delivered < '01.07.24' beside texts such as 03/07/24,
// which `load` didn't read as dates because day and month are unclear, or because some texts aren't dates
void CheckUnreadDate(const AnalyzedText& text, const Node& value, TextView written, bool isOrder) {
  const KnownColumn* const column = text.ColumnOf(value);
  const TextView date = WithoutQuotes(written);
  const bool hasSigns = date.find_first_of(U"/.-") != date.npos && IsAsciiDigit(date.front()),
             isYear = isOrder && LooksLikeDate(TextToNumber(ToUtf8(date)).value_or(0)),
             beginsWithYear = LooksLikeDate(TextToNumber(ToUtf8(date.substr(0, 4))).value_or(0)),
             isWhole = IsWholeDate(date),
             isDate = isWhole || (hasSigns && ReadConstant(date).kind == WrittenConstant::Date);
  const Text texts = column && (isDate || isYear) ? text.InClauses(value) : Text();
  if (texts.empty()) return;
  const TextValues& its = text.TextsOf(value);
  if (!its.dates.empty()) {
    const Text form = FormOf(date, isOrder), usual = FormOf(its.date, isOrder);
    const bool isPart = usual.starts_with(form) && usual.substr(form.size(), 1) != U"0",  // 2024 or 2024-03
        isRight =
            isOrder ? its.areSorted && isPart : form == usual || text.HasRows(texts + U" = " + Text(written));
    if (isRight) return;
    throw LikelyMistake(
        U"\"", column->name,
        isOrder && !its.areSorted
            ? U"\" contains dates as texts, which have another order. To compare dates, " + its.dates
            : U"\" contains dates that are written as " + its.date + U'.');
  }

  // Nobody compares texts such as "Di 05.03.2024" or Jul-24 with a date by their characters, unless some
  // begin with the year, too. Codes and amounts are compared with numbers such as 2024.
  const Text hasDigits = U"('0' <= # < ':' or '0' <= substr(#, length(#)) <= '9')",
             hasSign = U" and index(#, '/') + index(#, '.') + index(#, '-') > 0";
  if (beginsWithYear && text.HasRows(isWhole ? hasDigits : hasDigits + hasSign, texts) &&
      !text.HasRows(U"substr(#, 1, 4) + 0 >= 1000", texts) &&
      (hasSigns || !(its.mustBeLoaded || its.HaveUnits())))
    RefuseTexts(text, value, written, U"dates");
}

}  // namespace zolt::programs
