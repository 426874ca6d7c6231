// Finds times and dates that are compared with texts, which are ordered by their characters: start >= '9:00'
// beside 09:00 or 10:00, and day >= '2024-01-31' beside "Di 05.03.2024".
#include <algorithm>
#include <cmath>
#include <optional>

#include "host/api/formats.h"
#include "row_language/checks/checks.h"

namespace zolt::programs {
namespace {

constexpr double kHour = 3600;

Text Digits(std::size_t number, std::size_t count = 1) {
  const std::string digits = std::to_string(number);
  return Text(count - std::min(digits.size(), count), U'0') + FromAscii(digits);
}

[[noreturn]] void RefuseTexts(const AnalyzedText& text, const Node& value, TextView constant, TextView kind) {
  const KnownColumn* const column = text.ColumnOf(text.SourceOf(value));
  const Text example = column ? text.TextsOf(*column).other : Text();
  throw LikelyMistake(text.Whole(value), U" contains texts",
                      example.find_first_of(U"0123456789") == Text::npos ? Text() : U" such as " + example,
                      U" that can't be compared with ", constant, U" as ", kind, U".");
}

// How all texts of a value are written that begin with a digit: 9:05 and 10:00, or 09:05:00.
struct TimeForm {
  std::size_t fewest, most;  // digits before the colon
  bool hasSeconds;

  bool IsIn(const AnalyzedText& text, const Text& value) const {
    const Text end = hasSeconds ? U"index(#, ':') + 6" : U"index(#, ':') + 3",
               mark = hasSeconds ? U" and substr(#, index(#, ':') + 3, 1) = ':'" : U"";
    return !text.HasRows(U"'0' <= # < ':' and not (" + Digits(fewest + 1) + U" <= index(#, ':') <= " +
                             Digits(most + 1) + mark + U" and (length(#) < " + end + U" or substr(#, " + end +
                             U", 1) = '.'))",
                         value);
  }
  // Adds leading zeros to texts that aren't ordered as times without them.
  Text Sort(const Text& value) const {
    if (fewest == most) return value;
    return Fill(U"substr('" + Text(most - 1, U'0') + U"' || #, index(#, ':') - 1)", value);
  }
};

// A time that is compared with a value.
struct ComparedTime {
  const Node* value;
  Text operation;  // = or < or <=, with the value on the left, or the opposite
  SourceRange constant;
  Text written;  // in quotes
  WrittenTime time;

  bool IsOrder() const { return operation != U" = "; }
  bool IsNumber() const { return time.colons == 0 && !time.hasHalf; }  // '9' and '9.30' may be anything
  std::size_t Hours() const { return static_cast<std::size_t>(std::abs(time.seconds) / kHour); }
  std::size_t Colon() const { return std::min(written.find_first_of(U":."), written.size()); }
  Text Minutes() const {  // and seconds, if there are any
    const Text found = written.substr(Colon(), written.find_first_not_of(U"0123456789:.", Colon()) - Colon());
    return found.size() < 3 ? U":00" : U':' + found.substr(1);
  }
  // Whether texts such as 10:00-11:00 are in the order of the times that they begin with.
  bool BeginsAs(const AnalyzedText& text, const Text& texts) const {
    return time.colons == 1 && !time.hasHalf && time.seconds >= 0 && Colon() == 3 &&
           !text.HasRows(
               U"'0' <= # < ':' and index(#, ':') > 0 and (index(#, ':') ~= 3 or substr(#, 6, 1) = ':' or "
               U"index(upper("
               U"substr(#, 6, 3)), 'M') > 0)",
               texts);
  }
  bool IsIn(const AnalyzedText& text, const Text& texts) const {
    const bool isUsual = time.colons > 0 && !time.hasHalf && time.seconds >= 0;
    return isUsual && TimeForm{Colon() - 1, Colon() - 1, time.colons == 2}.IsIn(text, texts);
  }
  Text Write(std::size_t digits, bool hasSeconds) const {
    Text minutes = Minutes();
    if (hasSeconds && time.colons < 2) minutes += U":00";
    if (!hasSeconds && time.colons == 2 && minutes.ends_with(U":00")) minutes.erase(3);
    return InQuotes((time.seconds < 0 ? U"-" : U"") + Digits(Hours(), digits) + minutes);
  }
  // Whether only one of the constant and the texts may begin with minutes: '00:01:30' beside 01:39
  bool IsUnclear(const AnalyzedText& text, const Text& texts, bool hasSeconds) const {
    if (time.seconds == 0 || time.colons == 0 || time.hasHalf || hasSeconds == (time.colons == 2))
      return false;
    if (!hasSeconds) return Hours() == 0;
    return Hours() > 24 || Minutes().size() > 3 ||
           !text.HasRows(U"substr(#, 1, index(#, ':') - 1) + 0 > 0", texts);
  }
  // Whether some texts are this time in another notation: 1:45 PM, 13:45 Uhr or 1345.
  bool IsOther(const AnalyzedText& text, const Text& texts) const {
    const Text minutes = Minutes().substr(0, 3), hours = Digits(Hours());
    Text condition;
    for (const Text& each :
         {hours + minutes, Digits((Hours() + 11) % 12 + 1) + minutes, hours + minutes.substr(1)})
      condition += (condition.empty() ? U"(" : U" or ") + (U"index('0' || #, '0" + each + U"') > 0");
    return text.HasRows(condition + U") and index(upper(#), " + (Hours() < 12 ? U"'P'" : U"'A'") + U") = 0",
                        texts);
  }
};

std::optional<TimeForm> FindForm(const AnalyzedText& text, const Text& value,
                                 const std::vector<ComparedTime>& times) {
  constexpr std::size_t kMost = 5;
  std::size_t most = 2;
  for (const ComparedTime& its : times) most = std::max(most, Digits(its.Hours()).size());
  for (const bool hasSeconds : {false, true}) {
    if (!TimeForm{1, kMost, hasSeconds}.IsIn(text, value)) continue;
    while (most < kMost && !TimeForm{1, most, hasSeconds}.IsIn(text, value)) ++most;
    return TimeForm{TimeForm{most, most, hasSeconds}.IsIn(text, value) ? most : 1, most, hasSeconds};
  }
  return {};
}

// start >= '22:00', if the column has dates with times
void CheckTimesOfDay(const AnalyzedText& text, const std::vector<ComparedTime>& times) {
  constexpr int kWidth = 24;
  std::vector<Correction> corrections;
  for (const ComparedTime& its : times) {
    corrections.push_back(
        text.ReplaceWhole(*its.value, U"mod(" + Text(text.Whole(*its.value)) + U", 86400)"));
    corrections.push_back(
        {its.constant.begin, its.constant.end, FromAscii(NumberToText(its.time.seconds, kWidth))});
  }
  throw LikelyMistake(U"To compare times of the day, write: ", text.WithAll(std::move(corrections)));
}

// start >= '9:00' and start < '17:00', or start in ('9:00' '10:00')
void CheckTexts(const AnalyzedText& text, const Text& value, const std::vector<ComparedTime>& times) {
  const ComparedTime& first = times.front();
  const std::optional<TimeForm> form = FindForm(text, value, times);
  const bool isPadded = form && first.IsOrder() && form->fewest < form->most;
  const auto haveSigns = [&] { return text.HasRows(U"# < '0' and index(#, ':') > 0", value); };
  const auto write = [&](const ComparedTime& its) {
    return its.Write(isPadded ? form->most : form->fewest, form->hasSeconds);
  };
  const auto isWrong = [&](const ComparedTime& its) {
    const Text right = write(its);
    if (right == its.written && !isPadded) return false;
    return text.HasRows(its.IsOrder()
                            ? U"'0' <= " + value + U" < ':' and (" + value + its.operation + its.written +
                                  U") ~= (" + form->Sort(value) + its.operation + right + U')'
                            : value + U" = " + right);
  };
  for (const ComparedTime& its : times) {
    if (!form ? (its.IsOrder() ? !its.IsNumber() && !its.BeginsAs(text, value) : its.IsOther(text, value))
              : its.IsUnclear(text, value, form->hasSeconds) ||
                    (its.IsOrder() && (its.time.seconds < 0 || (isPadded && isWrong(its))) && haveSigns()))
      RefuseTexts(text, *its.value, its.written, U"times");
  }
  if (!form || std::ranges::none_of(times, isWrong)) return;

  std::vector<Correction> corrections;
  const Text name(text.Whole(*first.value));
  for (const ComparedTime& its : times) {
    if (!isPadded && !isWrong(its)) continue;
    if (isPadded) corrections.push_back(text.ReplaceWhole(*its.value, form->Sort(name)));
    corrections.push_back({its.constant.begin, its.constant.end, write(its)});
  }
  const Text written = corrections.back().text;
  throw LikelyMistake(
      isPadded ? U"Texts are ordered by their characters, so 10:00 is less than 9:05"
               : U"The times in " + name + U" are written as " + written.substr(1, written.size() - 2),
      U". Write: ", text.WithAll(std::move(corrections)));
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

std::vector<ComparedTime> FindTimes(const AnalyzedText& text) {
  std::vector<ComparedTime> found;
  for (const ComparedConstant& its : FindComparedConstants(text)) {
    const TextView written = WithoutQuotes(its.written);
    const std::optional<WrittenTime> time = IsQuoted(its.written) ? ReadTime(written) : std::nullopt;
    if (!time || !(its.value->isText || text.DatesOf(*its.value) == DateKind::DateTimes)) continue;
    const auto [ifLess, ifEqual, ifGreater] = AcceptedOrders(*its.node, its.isReversed);
    const TextView operation = !its.IsOrdered() ? U" = " : ifLess == ifEqual ? U" <= " : U" < ";
    const ComparedTime each{its.value, Text(operation), its.place, InQuotes(written), *time};
    if (!each.IsNumber() || (each.IsOrder() && its.value->isText)) found.push_back(each);
  }
  return found;
}

}  // namespace

void CheckTimes(const AnalyzedText& text) {
  std::vector<ComparedTime> times = FindTimes(text);
  while (!times.empty()) {
    const ComparedTime& first = times.front();
    const TextView name = text.Whole(*first.value);
    std::vector<ComparedTime> same, others;
    for (const ComparedTime& its : times) {
      const bool isSame = text.Whole(*its.value) == name && its.IsOrder() == first.IsOrder();
      (isSame ? same : others).push_back(its);
    }
    if (!first.value->isText) CheckTimesOfDay(text, same);
    const Text value = text.InClauses(*first.value);
    times.swap(others);
    if (value.empty()) continue;
    std::erase_if(same, [&](const ComparedTime& its) {
      return !its.IsOrder() && text.HasRows(value + U" = " + its.written);
    });
    const auto isAlike = [&](const ComparedTime& its) { return its.IsIn(text, value); };
    if (!std::ranges::all_of(same, isAlike)) CheckTexts(text, value, same);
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
    Text next = Digits(static_cast<std::size_t>(year * 10000 + month * 100 + dayOfMonth));
    next.insert(6, U"-").insert(4, U"-");
    found.corrections.push_back({sign, last + 1, Text(kOperators[2 * ifLess + its.isReversed])});
    found.corrections.push_back({from, to, InQuotes(next)});
  }
  return found;
}

Text WithWholeDays(const AnalyzedText& text, const Text& advice) {
  SourceText source = text.Source();
  source.text = advice;
  const AnalyzedText advised(std::move(source));
  WholeDays found = advised.Compiles() ? FindWholeDays(advised) : WholeDays();
  return found.corrections.empty() ? advice : advised.WithAll(std::move(found.corrections));
}

// delivered < '2024-07-01', delivered < '2024' or delivered < '01.07.24' beside texts such as 03/07/24,
// which `load` didn't read as dates because day and month are unclear, or because some texts aren't dates
void CheckUnreadDate(const AnalyzedText& text, const Node& value, TextView written, bool isOrder) {
  const KnownColumn* const column = text.ColumnOf(text.SourceOf(value));
  const TextView date = WithoutQuotes(written);
  const bool hasSigns = date.find_first_of(U"/.-") != date.npos && IsAsciiDigit(date.front()),
             isYear = isOrder && LooksLikeDate(TextToNumber(ToUtf8(date)).value_or(0)),
             beginsWithYear = LooksLikeDate(TextToNumber(ToUtf8(date.substr(0, 4))).value_or(0)),
             isWhole = IsWholeDate(date),
             isDate = isWhole || (hasSigns && ReadConstant(date).kind == WrittenConstant::Date);
  const Text texts = column && (isDate || isYear) ? text.InClauses(value) : Text();
  if (texts.empty()) return;
  const TextValues& its = text.TextsOf(*column);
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
  const auto areAmounts = [&] {
    return text.TextsOf(*column).mustBeLoaded || text.TextsOf(*column).HaveUnits();
  };
  const Text hasDigits = U"('0' <= # < ':' or '0' <= substr(#, length(#)) <= '9')",
             hasSign = U" and index(#, '/') + index(#, '.') + index(#, '-') > 0";
  if (beginsWithYear && text.HasRows(isWhole ? hasDigits : hasDigits + hasSign, texts) &&
      !text.HasRows(U"substr(#, 1, 4) + 0 >= 1000", texts) && (hasSigns || !areAmounts()))
    RefuseTexts(text, value, written, U"dates");
}

}  // namespace zolt::programs
