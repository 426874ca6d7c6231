#include "engines/forecast/calendar.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "host/api/calendar.h"
#include "host/api/missing.h"
#include "runtime/time/interval_types.h"

namespace zolt {
namespace {

// Such a series is treated as consecutive, since output with mostly gaps would be useless.
bool HasTooManyGaps(std::int64_t last, std::size_t periods) {
  return last > 100 + 10 * static_cast<std::int64_t>(periods);
}

template <typename Value>
Value MedianOf(std::vector<Value> values) {
  const auto middle = values.begin() + static_cast<std::ptrdiff_t>(values.size() / 2);
  std::ranges::nth_element(values, middle);
  return *middle;
}

std::vector<double> Distances(const std::vector<double>& times) {
  std::vector<double> distances;
  for (std::size_t i = 1; i < times.size(); ++i) distances.push_back(times[i] - times[i - 1]);
  return distances;
}

std::vector<double> ReadAll(const WrittenTimes& notation, std::vector<double> times) {
  for (double& time : times) time = notation.Read(time);
  return times;
}

// Steps with a season.
constexpr struct {
  double seconds;
  std::string_view interval;
} kNamedSteps[] = {{60, "MINUTE"},        {5 * 60, "MINUTE5"},   {10 * 60, "MINUTE10"},
                   {15 * 60, "MINUTE15"}, {20 * 60, "MINUTE20"}, {30 * 60, "MINUTE30"},
                   {3600, "HOUR"},        {2 * 3600, "HOUR2"},   {3 * 3600, "HOUR3"},
                   {4 * 3600, "HOUR4"},   {6 * 3600, "HOUR6"},   {8 * 3600, "HOUR8"},
                   {12 * 3600, "HOUR12"}, {kDayLength, "DAY"},   {7 * kDayLength, "WEEK"}};

}  // namespace

std::span<const double> WithoutStrays(std::span<const double> times) {
  constexpr double kFar = 5;  // so that summers remain, if there are only rows in summer
  constexpr std::size_t kFewest = 10;
  if (times.size() < kFewest) return times;
  // Several times at the end are more likely new rows after a long pause.
  const double low = times[times.size() / 10], high = times[times.size() - 2], far = kFar * (high - low);
  return {std::ranges::lower_bound(times, low - far), std::ranges::upper_bound(times, high + far)};
}

bool AreRegular(const std::vector<double>& times) {
  constexpr std::size_t kFewest = 4;
  constexpr double kUneven = 1.11;  // months have 28 to 31 days
  if (times.size() < kFewest) return false;
  std::vector<double> distances = Distances(times);
  std::ranges::sort(distances);
  return distances[distances.size() * 2 / 3] < kUneven * distances[distances.size() / 10];
}

Calendar::Calendar(std::vector<double> itsTimes, DateKind itsKind, std::string_view knownInterval,
                   ManyGaps gaps, const WrittenTimes& itsNotation)
    : timesShown(std::move(itsTimes)),
      kindShown(itsKind),
      notation(itsNotation),
      times(ReadAll(notation, timesShown)),
      kind(notation.AreKnown() ? DateKind::DateTimes : kindShown) {
  if (!times.empty() && Count(knownInterval, gaps)) return;
  if (times.size() < 2) {
    places.assign(times.size(), 0);
    step = kind == DateKind::DateTimes ? kDayLength : 1;
    return;
  }
  // If a device needs a second for each row, steps of 901 seconds are quarter hours.
  constexpr double kSlightly = 0.01, kUneven = 0.1;
  if (FindMonths() || FindNamedSteps(kSlightly) || FindSteps() || FindNamedSteps(kUneven)) return;
  const bool areDays = gaps == ManyGaps::Keep && kind == DateKind::Dates;
  if (!areDays || !Count("DAY", gaps)) TakeInOrder();
}

bool Calendar::Count(std::string_view knownInterval, ManyGaps gaps) {
  if (ParseInterval(FromAscii(knownInterval), {}, knownPeriod) != kIntervalParsed) return false;
  const double begin = BeginOf(times.front());
  const double last = CountIntervals(begin, times.back(), knownPeriod);
  if (!(last < 1e15)) return false;
  if (gaps == ManyGaps::Close && HasTooManyGaps(static_cast<std::int64_t>(last), times.size())) return false;
  for (const double time : times) {
    places.push_back(static_cast<std::int64_t>(CountIntervals(begin, time, knownPeriod)));
  }
  placeInPeriod = knownPeriod;
  if (knownPeriod.code > kDay) ParseInterval(knownPeriod.kind == 'd' ? U"DAY" : U"DTDAY", {}, placeInPeriod);
  Name(knownInterval.substr(knownInterval.starts_with("DT") ? 2 : 0));
  return true;
}

void Calendar::Name(std::string_view its) {
  constexpr std::pair<std::string_view, std::size_t> kSeasons[] = {
      {"QTR", 4}, {"MONTH", 12}, {"WEEK", 52}, {"WEEKV", 52}, {"DAY", 7}};
  interval = its;
  for (const auto& [name, periods] : kSeasons) {
    if (name == its) season = periods;
  }
  constexpr double kDaysOfYear = 365.2425;
  for (const auto& each : kNamedSteps) {
    if (each.interval == its) stepsPerYear = kDaysOfYear * kDayLength / each.seconds;
    if (each.interval != its || each.seconds >= kDayLength) continue;
    season = static_cast<std::size_t>(kDayLength / each.seconds);
    longSeason = 7 * season;
  }
}

bool Calendar::FindMonths() {
  const double length = kind == DateKind::DateTimes ? kDayLength : 1;
  if (!(times.front() / length >= kFirstDay && times.back() / length < kLastDay)) return false;
  std::vector<CalendarDate> dates;
  for (const double time : times) {
    dates.push_back(CalendarDateOf(static_cast<std::int32_t>(std::floor(time / length))));
  }
  const auto monthOf = [](const CalendarDate& date) { return 12 * date.year + date.month - 1; };
  std::vector<std::int32_t> distances;
  for (std::size_t i = 1; i < dates.size(); ++i)
    distances.push_back(monthOf(dates[i]) - monthOf(dates[i - 1]));
  // Plain numbers at equal steps, possibly with gaps, aren't dates unless all are the first day of a month.
  const bool areFirsts = std::ranges::all_of(dates, [](const CalendarDate& date) { return date.day == 1; });
  if (kind == DateKind::None && !areFirsts && FindSteps()) return true;

  struct Unit {
    std::int32_t months;
    std::string_view name;
  };
  constexpr Unit kUnits[] = {{12, "YEAR"}, {3, "QTR"}, {1, "MONTH"}};
  const std::int32_t usual = MedianOf(distances);
  for (const Unit& unit : kUnits) {
    if (usual < unit.months) continue;
    const auto periodOf = [&](const CalendarDate& date) { return monthOf(date) / unit.months; };
    const auto isSame = [&](const CalendarDate& a, const CalendarDate& b) {
      return periodOf(a) == periodOf(b);
    };
    if (std::ranges::adjacent_find(dates, isSame) != dates.end()) continue;
    if (HasTooManyGaps(periodOf(dates.back()) - periodOf(dates.front()), dates.size())) continue;
    months = unit.months;
    Name(unit.name);
    first = periodOf(dates.front());
    std::vector<std::int32_t> offsets, days;
    for (const CalendarDate& date : dates) {
      places.push_back(periodOf(date) - first);
      offsets.push_back(monthOf(date) % months);
      days.push_back(date.day);
    }
    month = MedianOf(offsets);
    const auto isLast = [](const CalendarDate& date) {
      return date.day == DaysInMonth(date.year, date.month);
    };
    day = std::ranges::all_of(dates, isLast) ? 31 : MedianOf(days);
    return true;
  }
  return false;
}

bool Calendar::FindSteps(double rounding, double knownStep) {
  const std::vector<double> distances = Distances(times);
  step = knownStep > 0 ? knownStep : std::ranges::min(distances);
  const double last = (times.back() - times.front()) / step;
  if (!(last < 1e15) || HasTooManyGaps(std::llround(last), times.size())) return false;
  for (const double distance : distances) {
    if (std::abs(distance / step - std::round(distance / step)) > rounding) return false;
  }
  places.push_back(0);
  for (std::size_t i = 1; i < times.size(); ++i) {
    // Counted from the first row, so that delays don't add up, but the shortest distance isn't that exact.
    const std::size_t from = knownStep > 0 ? 0 : i - 1;
    const std::int64_t place = places[from] + std::llround((times[i] - times[from]) / step);
    places.push_back(std::max(place, places.back() + 1));
  }
  const double seconds = kind == DateKind::DateTimes ? step : step * kDayLength;
  if (kind == DateKind::None) return true;
  for (const auto& each : kNamedSteps) {
    if (each.seconds == seconds) Name(each.interval);
  }
  return true;
}

// Rows may come some seconds before or after their hour or minute.
bool Calendar::FindNamedSteps(double rounding) {
  if (kind != DateKind::DateTimes) return false;
  const double shortest = std::ranges::min(Distances(times));
  return std::ranges::any_of(kNamedSteps, [&](const auto& each) {
    return std::abs(shortest - each.seconds) <= rounding * each.seconds && FindSteps(rounding, each.seconds);
  });
}

void Calendar::TakeInOrder() {
  isInOrder = true;
  step = MedianOf(Distances(times));
  for (std::size_t i = 0; i < times.size(); ++i) places.push_back(static_cast<std::int64_t>(i));
}

double Calendar::TimeAt(std::int64_t place) const {
  const auto known = std::ranges::lower_bound(places, place);
  if (known != places.end() && *known == place)
    return timesShown[static_cast<std::size_t>(known - places.begin())];
  const double time = NextTimeAt(place);
  return IsMissing(time) ? time : notation.Write(time);
}

double Calendar::NextTimeAt(std::int64_t place) const {
  if (placeInPeriod.code != 0) {
    const auto steps = static_cast<double>(place - places.back());
    return StepToSamePosition(times.back(), steps, knownPeriod, placeInPeriod);
  }
  if (months == 0) return times.back() + static_cast<double>(place - places.back()) * step;
  const std::int64_t itsMonth = (first + place) * months + month;
  const std::int64_t year = itsMonth / 12;
  constexpr std::int32_t kLastYear = 20000;
  if (year > kLastYear) return kMissing;
  const auto inYear = static_cast<std::int32_t>(itsMonth % 12 + 1);
  const auto itsYear = static_cast<std::int32_t>(year);
  const std::int32_t date = DayOf({itsYear, inYear, std::min(day, DaysInMonth(itsYear, inYear))});
  return kind == DateKind::DateTimes ? date * kDayLength : date;
}

std::optional<std::int32_t> Calendar::DayAt(std::int64_t place) const {
  if (interval != "DAY" || kind == DateKind::None) return {};
  const double begin = std::floor(times.front() / (kind == DateKind::DateTimes ? kDayLength : 1));
  const double date = begin + static_cast<double>(place);
  return date >= kFirstDay && date < kLastDay ? std::optional(static_cast<std::int32_t>(date)) : std::nullopt;
}

double Calendar::BeginOf(double time) const {
  return knownPeriod.code != 0 ? StepIntervals(time, 0, knownPeriod) : time;
}

}  // namespace zolt
