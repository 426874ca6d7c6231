/*
 * Looks up the standard intervals, by code or by name, in one constant table, and returns a
 * pointer to the row found. The lookup by code goes through an array of row places that is filled
 * at compile time; the lookup by name scans the rows in order. The rows are static, so the
 * pointers stay valid and need not be freed.
 */
#include "runtime/time/interval_types.h"

#include <algorithm>
#include <array>

namespace zolt {
namespace {

using enum TimeScale;

// Day 0 is a Friday: weeks begin on Sunday, 5 days earlier; WEEKV begins on Monday.
constexpr IntervalType kTypes[] = {
    {0, 0, 1, Numbers, 1, 0, "NONE"},
    {1, 1, 1, Numbers, 1, 0, "OBS"},
    {10, 10, 1, Seconds, 1, 0, "SECOND SECONDS SEC"},
    {15, 15, 1, Seconds, 60, 0, "MINUTE MINUTES MIN"},
    {20, 20, 1, Seconds, 3600, 0, "HOUR HOURS HOURLY HR"},
    {25, 25, 1, Days, 1, 0, "DAY DAYS DAILY"},
    {27, 27, 1, Workdays, 1, 0, "WEEKDAY WEEKDAYS"},
    {30, 25, 7, Days, 1, -5, "WEEK WEEKS WEEKLY"},
    {31, 25, 7, Days, 1, -4, "WEEKV"},
    {35, 35, 1, TenDays, 1, 0, "TENDAY"},
    {40, 40, 1, HalfMonths, 1, 0, "SEMIMONTH SEMIMONTHS SEMIMONTHLY SEMIMON"},
    {45, 45, 1, Months, 1, 0, "MONTH MONTHS MONTHLY MON"},
    {46, 46, 1, Months445, 1, 0, "R445MON"},
    {47, 47, 1, Months454, 1, 0, "R454MON"},
    {48, 48, 1, Months544, 1, 0, "R544MON"},
    {50, 45, 3, Months, 1, 0, "QTR QTRS QTRLY QUARTER QUARTERS QUARTERLY"},
    {51, 46, 3, Months445, 1, 0, "R445QTR"},
    {52, 47, 3, Months454, 1, 0, "R454QTR"},
    {53, 48, 3, Months544, 1, 0, "R544QTR"},
    {55, 45, 6, Months, 1, 0, "SEMIYEAR SEMIYEARS SEMIYEARLY SEMIYR SEMIANNUAL SEMIANN"},
    {60, 45, 12, Months, 1, 0, "YEAR YEARS YEARLY YR ANNUAL ANNUALS ANNUALLY"},
    {61, 46, 12, Months445, 1, 0, "R445YR"},
    {62, 47, 12, Months454, 1, 0, "R454YR"},
    {63, 48, 12, Months544, 1, 0, "R544YR"},
    {64, 31, 52, Weeks, 1, 0, "YEARV"},
};

// One more than the highest code, 64. With a higher code in the table, filling the places would
// not compile. kCustomInterval, 65, lies outside and finds no row.
constexpr int kCodes = 65;

// Inverts the table: code 25 gives 5, the place of DAY, and -1 marks codes without a row.
constexpr std::array<std::int8_t, kCodes> PlacesOfCodes() {
  std::array<std::int8_t, kCodes> places;
  places.fill(-1);
  for (std::size_t place = 0; place < std::size(kTypes); ++place) {
    places[kTypes[place].code] = static_cast<std::int8_t>(place);
  }
  return places;
}

// Compares whole words, so MO does not match MONTH. Case matters: callers must pass upper case.
bool HasName(std::string_view names, std::string_view name) {
  while (!names.empty()) {
    // Behind the last word there is no space, and find returns npos; cutting it to the length
    // makes the rest the word. The second min keeps remove_prefix within the text.
    const std::size_t end = std::min(names.find(' '), names.size());
    if (names.substr(0, end) == name) return true;
    names.remove_prefix(std::min(end + 1, names.size()));
  }
  return false;
}

}  // namespace

const IntervalType* FindIntervalType(std::int32_t code) {
  static constexpr auto kPlaces = PlacesOfCodes();
  // The range comes first, as a negative code would become a huge index.
  if (code < 0 || code >= kCodes || kPlaces[static_cast<std::size_t>(code)] < 0) return nullptr;
  return &kTypes[kPlaces[static_cast<std::size_t>(code)]];
}

const IntervalType* FindIntervalType(std::string_view name) {
  const auto* const type =
      std::find_if(std::begin(kTypes), std::end(kTypes),
                   [&](const IntervalType& candidate) { return HasName(candidate.names, name); });
  return type == std::end(kTypes) ? nullptr : type;
}

}  // namespace zolt
