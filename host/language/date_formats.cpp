/*
 * Writes dates, datetimes, times of day and durations as text of limited width. MakeDateFormat
 * looks up a name in the tables of forms and creates a DateFormat or TimeFormat that refers to the
 * table entry. A DateFormat splits the value into day and second, chooses the first pattern that
 * fits and writes it part by part. A TimeFormat writes all its parts and drops some until the text
 * fits. Both try decimals of the seconds first and give them up if there is no room.
 */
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

// A built-in date format. Letters in its patterns denote parts of a date, other characters are copied:
//   a Fri   d 01   e 1   b Jan   B JAN   m 01   q 1 (quarter)   Y 1960   y 60   H M S
//   G 1959, V 53: year and week of ISO 8601
struct DateForm {
  std::string_view name;
  std::int64_t unit;             // length of a value's unit in seconds
  int width;                     // default
  // They are ordered from wide to narrow. Unused places are empty patterns, which fit every width
  // from 0 on and write nothing.
  std::string_view patterns[5];  // the first one that fits is used
};

// With DATE, a width of 11 gives d-B-Y, 9 gives dBY, 7 gives dBy and 5 gives dB. Below 5 nothing
// is written.
constexpr DateForm kDateForms[] = {
    {"DATE", kDay, 9, {"d-B-Y", "dBY", "dBy", "dB"}},
    {"DTDATE", 1, 9, {"d-B-Y", "dBY", "dBy", "dB"}},
    {"B8601DA", kDay, 8, {"Ymd"}},
    {"E8601DA", kDay, 10, {"Y-m-d"}},
    {"E8601DT", 1, 19, {"Y-m-dTH:M:S", "Y-m-dTH:M", "Y-m-dTH", "Y-m-d"}},
    {"YYMMD", kDay, 7, {"Y-m", "y-m"}},
    {"DTYYMMD", 1, 7, {"Y-m", "y-m"}},
    {"MONYY", kDay, 7, {"BY", "By"}},
    {"DTMONYY", 1, 7, {"BY", "By"}},
    {"YYQ", kDay, 6, {"YQq", "yQq"}},
    {"DTYYQ", 1, 6, {"YQq", "yQq"}},
    {"YYQC", kDay, 6, {"Y:q", "y:q"}},
    {"DTYYQC", 1, 6, {"Y:q", "y:q"}},
    {"YEAR", kDay, 4, {"Y", "y"}},
    {"DTYEAR", 1, 4, {"Y", "y"}},
    {"WEEKV", kDay, 8, {"G-WV", "GWV"}},
    {"DTWEEKV", 1, 8, {"G-WV", "GWV"}},
    {"WEEKDATX", kDay, 16, {"a, e b Y", "a, e b y"}},
    {"DTWKDATX", 1, 16, {"a, e b Y", "a, e b y"}},
    {"DATETIME", 1, 18, {"dBY:H:M:S", "dBy:H:M:S", "dBy:H:M", "dBy:H", "dBy"}},
};

int WidestPart(char part, std::int32_t day) {
  // The number of 31 December 9999; later years have five digits.
  constexpr std::int32_t kEndOf9999 = DayBeforeYear(10000);
  switch (part) {
    case 'Y': return day > kEndOf9999 ? 5 : 4;
    case 'G': return day - WeekdayOf(day) + 4 > kEndOf9999 ? 5 : 4;  // year of the Thursday in this week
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
    // The quarter and all characters that are copied, such as T, W and Q.
    default: return 1;
  }
}

// Uses the maximum length of each part, so that all dates of a column have the same pattern.
bool Fits(std::string_view pattern, std::int32_t day, int width) {
  for (const char part : pattern) width -= WidestPart(part, day);
  return width >= 0;
}

void AddDatePart(NumberText& text, char part, DateTime time, const CalendarDate& date) {
  constexpr char kMonths[] = "JanFebMarAprMayJunJulAugSepOctNovDec";
  constexpr char kUpperMonths[] = "JANFEBMARAPRMAYJUNJULAUGSEPOCTNOVDEC";
  constexpr char kWeekdays[] = "MonTueWedThuFriSatSun";
  const auto name = [&](const char* names, std::int32_t number) {
    // Names are packed without separators, three letters each, and numbered from 1. February has
    // number 2 and begins at offset 3.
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
    // Month 3 gives 5 / 3 = 1 and month 4 gives 6 / 3 = 2.
    case 'q': return text.AddInteger((date.month + 2) / 3);
    case 'Y': return text.AddInteger(date.year);
    case 'y': return twoDigits(date.year % 100);
    // Not always the year of the date: 1 January 1960 is a Friday, and the Thursday of its week
    // lies in 1959.
    case 'G': return text.AddInteger(CalendarWeekOf(time.day).year);
    case 'V': return twoDigits(CalendarWeekOf(time.day).week);
    case 'H': return twoDigits(time.second / 3600);
    // Second 3725 of the day is 01:02:05, because 3725 / 60 = 62 and 62 % 60 = 2.
    case 'M': return twoDigits(time.second / 60 % 60);
    case 'S': return twoDigits(time.second % 60);
    default: return text.Add(part);
  }
}

void AddPattern(NumberText& text, std::string_view pattern, DateTime time) {
  const CalendarDate date = CalendarDateOf(time.day);
  for (const char part : pattern) AddDatePart(text, part, time, date);
}

// Returns the first pattern that fits, or an empty one.
std::string_view ChoosePattern(std::span<const std::string_view> patterns, std::int32_t day, int width) {
  const auto found =
      std::ranges::find_if(patterns, [&](std::string_view pattern) { return Fits(pattern, day, width); });
  return found == patterns.end() ? std::string_view() : *found;
}

// Rounds down, also before 1960. Returns nothing for dates outside the calendar.
std::optional<DateTime> ToDateTime(double value, std::int64_t unit) {
  // The negated condition also rejects NaN. It must come before the conversion to an integer,
  // which is undefined for values out of range.
  if (!(value >= static_cast<double>(kFirstDay * kDay / unit) &&
        value < static_cast<double>((kLastDay + 1) * kDay / unit))) {
    return {};
  }
  // Counts from the first day of the calendar, so that the number isn't negative and the division
  // below rounds down. Second -1 becomes day -1 and second 86399.
  const std::int64_t seconds = static_cast<std::int64_t>(std::floor(value)) * unit - kFirstDay * kDay;
  return DateTime{static_cast<std::int32_t>(seconds / kDay + kFirstDay),
                  static_cast<std::int32_t>(seconds % kDay)};
}

// Seconds rounded to some decimals: whole seconds, and the digits of the fraction.
struct RoundedSeconds {
  static constexpr int kMostDecimals = 6;  // precision of datetimes

  // `decimals` must lie between 0 and kMostDecimals, as LimitDecimals ensures, because it is an
  // index into kPowers.
  RoundedSeconds(double value, int decimals) : whole(std::floor(value)) {
    constexpr double kPowers[] = {1, 1e1, 1e2, 1e3, 1e4, 1e5, 1e6};
    const double rounded = std::round((value - whole) * kPowers[decimals]);
    // A fraction that is rounded up to a whole second is carried. With 2 decimals 59.996 gives 100
    // hundredths, hence 60 and digits 0.
    rounded < kPowers[decimals] ? void(digits = static_cast<std::uint64_t>(rounded)) : void(++whole);
  }

  double whole;
  std::uint64_t digits = 0;
};

int LimitDecimals(int decimals) { return std::clamp(decimals, 0, RoundedSeconds::kMostDecimals); }

void AddDecimals(NumberText& text, const RoundedSeconds& seconds, int decimals) {
  text.Add('.');
  text.AddDigits(seconds.digits, decimals);
}

class DateFormat : public NumericFormat {
 public:
  DateFormat(const DateForm& dateForm, int decimalPlaces)
      : form(dateForm), decimals(LimitDecimals(decimalPlaces)) {}

  int UsualWidth() const override {
    // DATETIME with 2 decimals needs 18 + 1 + 2 = 21 characters. Forms that don't show seconds
    // ignore the decimals.
    return form.width + (decimals > 0 && form.patterns[0].ends_with('S') ? 1 + decimals : 0);
  }
  DateKind Dates() const override { return form.unit == kDay ? DateKind::Dates : DateKind::DateTimes; }

 private:
  void Add(NumberText& text, double value, int width) const override {
    // `text` must be empty at the start, since its size tells whether the attempt with decimals
    // succeeded.
    if (decimals > 0) AddWithDecimals(text, value, width);
    if (text.Size() > 0) return;
    if (const auto time = ToDateTime(value, form.unit)) {
      AddPattern(text, ChoosePattern(form.patterns, time->day, width), *time);
    }
  }

  // Writes nothing if the pattern has no seconds or doesn't fit as a whole.
  void AddWithDecimals(NumberText& text, double value, int width) const {
    // Rounds before the date is determined, because the carry may reach the next day: 86399.999
    // with 2 decimals is midnight of day 1.
    const RoundedSeconds seconds(value, decimals);
    const auto time = ToDateTime(seconds.whole, form.unit);
    // Reserves room for the point and the decimals. DATETIME with width 18 and 2 decimals has 15
    // characters left, which only suffice for a pattern without seconds, so Add writes dBY:H:M:S
    // without decimals instead.
    const std::string_view pattern =
        time ? ChoosePattern(form.patterns, time->day, width - 1 - decimals) : std::string_view();
    if (!pattern.ends_with('S')) return;
    AddPattern(text, pattern, *time);
    AddDecimals(text, seconds, decimals);
  }

  // Refers to an entry of kDateForms, which exists as long as the program runs.
  const DateForm& form;
  const int decimals;  // of the seconds
};

// A built-in format for times of day and durations.
struct TimeForm {
  std::string_view name;
  std::int64_t unit;  // seconds in the first part, which has no upper limit
  int parts;
  int width;  // default
  bool hasSeconds;
};

constexpr TimeForm kTimeForms[] = {{"TIME", 3600, 3, 8, true},
                                   {"HHMM", 3600, 2, 5, false},
                                   {"MMSS", 60, 2, 5, true},
                                   {"HOUR", 3600, 1, 2, false}};

class TimeFormat : public NumericFormat {
 public:
  // `decimals` is computed from the member `form`, so `form` has to be declared first.
  TimeFormat(const TimeForm& timeForm, int decimalPlaces)
      : form(timeForm), decimals(form.hasSeconds ? LimitDecimals(decimalPlaces) : 0) {}

  int UsualWidth() const override { return form.width + (decimals > 0 ? 1 + decimals : 0); }

 private:
  // If the width is too small decimals are omitted first, then the last parts.
  void Add(NumberText& text, double value, int width) const override {
    constexpr double kLimit = 1e15;
    // Rejects NaN, infinity and values whose seconds might not fit into 64 bits.
    if (!(std::abs(value) < kLimit)) return;
    if (decimals > 0) {
      const RoundedSeconds seconds(std::abs(value), decimals);
      // The magnitude is rounded, so the sign is written here, and only if a digit other than 0
      // remains: -0.001 with 2 decimals is 0:00:00.00.
      const bool isNegative = value < 0 && (seconds.whole > 0 || seconds.digits > 0);
      if (isNegative) text.Add('-');
      AddParts(text, static_cast<std::int64_t>(seconds.whole), form.parts);
      AddDecimals(text, seconds, decimals);
      if (static_cast<int>(text.Size()) <= width) return;
      text.Clear();
    }
    // Without decimals negative values are rounded down too: -90.5 becomes -91 seconds, which TIME
    // writes as -0:01:31.
    const auto seconds = static_cast<std::int64_t>(std::floor(value));
    // With TIME, 3725 is 1:02:05, in 5 characters 1:02 and in 1 character 1. If even the first
    // part is too long, the text stays empty.
    for (int parts = form.parts; parts > 0; --parts) {
      AddParts(text, seconds, parts);
      if (static_cast<int>(text.Size()) <= width) return;
      text.Clear();
    }
  }

  void AddParts(NumberText& text, std::int64_t seconds, int parts) const {
    const std::int64_t magnitude = std::abs(seconds);
    std::int64_t unit = form.unit;
    // Finds the unit of the last part that is written, for TIME with 2 parts 3600 / 60 = 60.
    // Magnitudes below it show only zeros and get no sign, so -30 seconds are 0:00.
    for (int part = 1; part < parts; ++part) unit /= 60;
    if (seconds < 0 && magnitude >= unit) text.Add('-');
    // The first part isn't reduced, so 100 hours are 100:00:00.
    text.AddInteger(magnitude / form.unit);
    for (unit = form.unit / 60; parts > 1; --parts, unit /= 60) {
      text.Add(':');
      text.AddDigits(static_cast<std::uint64_t>(magnitude / unit % 60), 2);
    }
  }

  const TimeForm& form;
  const int decimals;  // of the seconds
};

// Takes the table by reference, because the format keeps a reference to the entry found. Returns
// null for an unknown name.
template <typename MadeFormat, typename Form, std::size_t count>
std::shared_ptr<const Format> Make(const Form (&forms)[count], TextView name, int decimals) {
  for (const Form& form : forms) {
    if (name == FromAscii(form.name)) return std::make_shared<MadeFormat>(form, decimals);
  }
  return nullptr;
}

}  // namespace

std::shared_ptr<const Format> MakeDateFormat(TextView name, int decimals) {
  if (auto format = Make<DateFormat>(kDateForms, name, decimals)) return format;
  return Make<TimeFormat>(kTimeForms, name, decimals);
}

std::optional<std::string> FormatDateTime(double value, int width) {
  // The first pattern needs 19 characters, the second 10. For narrower widths and values outside
  // the calendar the function returns nothing.
  constexpr std::string_view kPatterns[] = {"Y-m-d H:M:S", "Y-m-d"};
  NumberText text;
  if (const auto time = ToDateTime(value, 1)) {
    AddPattern(text, ChoosePattern(kPatterns, time->day, width), *time);
  }
  if (text.Size() == 0) return {};
  return std::string(text.View());
}

}  // namespace zolt
