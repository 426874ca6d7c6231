#include <algorithm>
#include <cmath>

#include "host/api/calendar.h"
#include "host/language/format_parts.h"

namespace zolt {
namespace {

constexpr std::int64_t kDay = 86400;

struct DateTime {
  std::int32_t day;
  std::int32_t second;  // of the day
};

// Letters of a pattern stand for parts of a date, all else for itself:
//   a Fri   d 01   e 1   b Jan   B JAN   m 01   q 1 (quarter)   Y 1960   y 60   H M S
//   G 1959, V 53: year and week of ISO 8601
struct DateForm {
  std::string_view name;
  std::int64_t unit;             // seconds in 1
  std::string_view patterns[5];  // the longest one that fits is used
};

constexpr DateForm kDateForms[] = {
    {"DATE", kDay, {"d-B-Y", "dBY", "dBy", "dB"}},
    {"DTDATE", 1, {"d-B-Y", "dBY", "dBy", "dB"}},
    {"B8601DA", kDay, {"Ymd"}},
    {"E8601DA", kDay, {"Y-m-d"}},
    {"E8601DT", 1, {"Y-m-dTH:M:S"}},
    {"YYMMD", kDay, {"Y-m", "y-m"}},
    {"DTYYMMD", 1, {"Y-m", "y-m"}},
    {"MONYY", kDay, {"BY", "By"}},
    {"DTMONYY", 1, {"BY", "By"}},
    {"YYQC", kDay, {"Y:q", "y:q"}},
    {"DTYYQC", 1, {"Y:q", "y:q"}},
    {"YEAR", kDay, {"Y", "y"}},
    {"DTYEAR", 1, {"Y", "y"}},
    {"WEEKV", kDay, {"G-WV", "GWV"}},
    {"DTWEEKV", 1, {"G-WV", "GWV"}},
    {"WEEKDATX", kDay, {"a, e b Y", "a, e b y"}},
    {"DTWKDATX", 1, {"a, e b Y", "a, e b y"}},
    {"DATETIME", 1, {"dBY:H:M:S", "dBy:H:M:S", "dBy:H:M", "dBy:H", "dBy"}},
};

int WidestPart(char part, std::int32_t day) {
  constexpr std::int32_t kEndOf9999 = DayBeforeYear(10000);
  switch (part) {
    case 'Y': return day > kEndOf9999 ? 5 : 4;
    case 'G': return day - WeekdayOf(day) + 4 > kEndOf9999 ? 5 : 4;  // the year of the week's Thursday
    case 'a':
    case 'b':
    case 'B': return 3;
    case 'd':
    case 'e':
    case 'm':
    case 'y':
    case 'V':
    case 'H':
    case 'M':
    case 'S': return 2;
    default: return 1;
  }
}

// Forms are chosen by the most that they can take, so that a column shows all its dates in one form.
bool Fits(std::string_view pattern, std::int32_t day, int width) {
  for (const char part : pattern) width -= WidestPart(part, day);
  return width >= 0;
}

void AddDatePart(NumberText& text, char part, DateTime time, const CalendarDate& date) {
  constexpr char kMonths[] = "JanFebMarAprMayJunJulAugSepOctNovDec";
  constexpr char kUpperMonths[] = "JANFEBMARAPRMAYJUNJULAUGSEPOCTNOVDEC";
  constexpr char kWeekdays[] = "MonTueWedThuFriSatSun";
  const auto name = [&](const char* names, std::int32_t number) {
    text.Add(std::string_view(names + (number - 1) * 3, 3));
  };
  const auto twoDigits = [&](std::int32_t number) { text.AddDigits(static_cast<std::uint64_t>(number), 2); };
  switch (part) {
    case 'a': return name(kWeekdays, WeekdayOf(time.day));
    case 'd': return twoDigits(date.day);
    case 'e': return text.AddInteger(date.day);
    case 'b': return name(kMonths, date.month);
    case 'B': return name(kUpperMonths, date.month);
    case 'm': return twoDigits(date.month);
    case 'q': return text.AddInteger((date.month + 2) / 3);
    case 'Y': return text.AddInteger(date.year);
    case 'y': return twoDigits(date.year % 100);
    case 'G': return text.AddInteger(CalendarWeekOf(time.day).year);
    case 'V': return twoDigits(CalendarWeekOf(time.day).week);
    case 'H': return twoDigits(time.second / 3600);
    case 'M': return twoDigits(time.second / 60 % 60);
    case 'S': return twoDigits(time.second % 60);
    default: return text.Add(part);
  }
}

void AddPattern(NumberText& text, std::string_view pattern, DateTime time) {
  const CalendarDate date = CalendarDateOf(time.day);
  for (const char part : pattern) AddDatePart(text, part, time, date);
}

// The first of the patterns that fits, or an empty one.
std::string_view ChoosePattern(std::span<const std::string_view> patterns, std::int32_t day, int width) {
  const auto found =
      std::ranges::find_if(patterns, [&](std::string_view pattern) { return Fits(pattern, day, width); });
  return found == patterns.end() ? std::string_view() : *found;
}

// Rounded down, also before 1960. Nothing outside the calendar.
std::optional<DateTime> ToDateTime(double value, std::int64_t unit) {
  if (!(value >= static_cast<double>(kFirstDay * kDay / unit) &&
        value < static_cast<double>((kLastDay + 1) * kDay / unit))) {
    return {};
  }
  const std::int64_t seconds = static_cast<std::int64_t>(std::floor(value)) * unit - kFirstDay * kDay;
  return DateTime{static_cast<std::int32_t>(seconds / kDay + kFirstDay),
                  static_cast<std::int32_t>(seconds % kDay)};
}

class DateFormat : public NumericFormat {
 public:
  DateFormat(const DateForm& dateForm, int decimalPlaces)
      : form(dateForm), decimals(std::clamp(decimalPlaces, 0, kMostDecimals)) {}

 private:
  static constexpr int kMostDecimals = 6;  // that date-times have

  void Add(NumberText& text, double value, int width) const override {
    if (decimals > 0) AddWithDecimals(text, value, width);
    if (text.Size() > 0) return;
    if (const auto time = ToDateTime(value, form.unit)) {
      AddPattern(text, ChoosePattern(form.patterns, time->day, width), *time);
    }
  }

  // Nothing where there are no seconds or no room for all of it.
  void AddWithDecimals(NumberText& text, double value, int width) const {
    constexpr double kPowers[] = {1, 1e1, 1e2, 1e3, 1e4, 1e5, 1e6};
    const double whole = std::floor(value), power = kPowers[decimals];
    const double rest = std::round((value - whole) * power);
    const auto time = ToDateTime(rest < power ? whole : whole + 1, form.unit);
    const std::string_view pattern =
        time ? ChoosePattern(form.patterns, time->day, width - 1 - decimals) : std::string_view();
    if (!pattern.ends_with('S')) return;
    AddPattern(text, pattern, *time);
    text.Add('.');
    text.AddDigits(rest < power ? static_cast<std::uint64_t>(rest) : 0, decimals);
  }

  const DateForm& form;
  const int decimals;  // of seconds
};

struct TimeForm {
  std::string_view name;
  std::int64_t unit;  // seconds of the first part, which grows without limit
  int parts;
};

constexpr TimeForm kTimeForms[] = {{"TIME", 3600, 3}, {"HHMM", 3600, 2}, {"MMSS", 60, 2}, {"HOUR", 3600, 1}};

class TimeFormat : public NumericFormat {
 public:
  explicit TimeFormat(const TimeForm& timeForm) : form(timeForm) {}

 private:
  // The last parts go first when the width is too small.
  void Add(NumberText& text, double value, int width) const override {
    constexpr double kLimit = 1e15;
    if (!(std::abs(value) < kLimit)) return;
    const auto seconds = static_cast<std::int64_t>(std::floor(value));
    for (int parts = form.parts; parts > 0; --parts) {
      AddParts(text, seconds, parts);
      if (static_cast<int>(text.Size()) <= width) return;
      text.Clear();
    }
  }

  void AddParts(NumberText& text, std::int64_t seconds, int parts) const {
    const std::int64_t magnitude = std::abs(seconds);
    std::int64_t unit = form.unit;
    for (int part = 1; part < parts; ++part) unit /= 60;
    if (seconds < 0 && magnitude >= unit) text.Add('-');
    text.AddInteger(magnitude / form.unit);
    for (unit = form.unit / 60; parts > 1; --parts, unit /= 60) {
      text.Add(':');
      text.AddDigits(static_cast<std::uint64_t>(magnitude / unit % 60), 2);
    }
  }

  const TimeForm& form;
};

template <typename MadeFormat, typename Form, std::size_t count, typename... Further>
std::shared_ptr<const Format> Make(const Form (&forms)[count], TextView name, Further... further) {
  for (const Form& form : forms) {
    if (name == FromAscii(form.name)) return std::make_shared<MadeFormat>(form, further...);
  }
  return nullptr;
}

}  // namespace

std::shared_ptr<const Format> MakeDateFormat(TextView name, int decimals) {
  if (auto format = Make<DateFormat>(kDateForms, name, decimals)) return format;
  return Make<TimeFormat>(kTimeForms, name);
}

std::optional<std::string> FormatDateTime(double value, int width) {
  constexpr std::string_view kPatterns[] = {"Y-m-d H:M:S", "Y-m-d"};
  NumberText text;
  if (const auto time = ToDateTime(value, 1)) {
    AddPattern(text, ChoosePattern(kPatterns, time->day, width), *time);
  }
  if (text.Size() == 0) return {};
  return std::string(text.View());
}

}  // namespace zolt
