// Finds times of the day that are compared with dates, dates that are compared with texts in another form,
// such as "Di 05.03.2024", and dates that mean their midnight.
#include <algorithm>
#include <optional>

#include "host/api/formats.h"
#include "row_language/checks/checks.h"

namespace zolt::programs {
namespace {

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

// start >= '22:00', if the column has dates with times
void CheckTimes(const AnalyzedText& text) {
  std::vector<Correction> corrections;
  for (const ComparedConstant& its : FindComparedConstants(text)) {
    const std::optional<WrittenTime> time =
        IsQuoted(its.written) ? ReadTime(WithoutQuotes(its.written)) : std::nullopt;
    if (!time || time->IsNumber() || text.DatesOf(*its.value) != DateKind::DateTimes) continue;
    corrections.push_back(text.Replace(*its.value, U"mod(" + Text(text.Whole(*its.value)) + U", 86400)"));
    corrections.push_back({its.place.begin, its.place.end, InDigits(time->seconds)});
  }
  if (corrections.empty()) return;
  const Text advice = text.WithAll(std::move(corrections));
  CheckOperators(AnalyzedText(text, advice));  // '17:00' <= start < '02:00'
  throw LikelyMistake(U"To compare times of the day, write: ", advice);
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
                  InDigits(*day) + U" and mod(" + value + U", 86400) > 0";
    const auto [begin, end] = text.RangeOf(*its.value);
    if (!its.IsOrdered()) {
      found.corrections.push_back({begin, end, U"floor(" + Text(text.Whole(*its.value)) + U" / 86400)"});
      continue;
    }
    const auto [from, to] = text.RangeOf(its.Constant());
    const std::size_t sign = text.Written().find_first_not_of(U") ", its.isReversed ? to : end),
                      last = text.Written().find_last_not_of(U"( ", (its.isReversed ? begin : from) - 1);
    found.corrections.push_back({sign, last + 1, Text(kOperators[2 * ifLess + its.isReversed])});
    found.corrections.push_back({from, to, QuotedDay(*day + 1)});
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
  const bool hasSigns = date.find_first_of(U"/.-") != date.npos,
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
    throw LikelyMistake(
        text.Whole(value), U" contains texts",
        its.other.find_first_of(U"0123456789") == Text::npos ? Text() : U" such as " + its.other,
        U" that can't be compared with ", written, U" as dates.");
}

}  // namespace zolt::programs
