#include "programs/commands/time_steps.h"

#include <algorithm>
#include <stdexcept>

#include "programs/commands/words.h"
#include "runtime/text/literals.h"
#include "runtime/time/interval_formats.h"
#include "runtime/time/interval_types.h"

namespace zolt {
namespace {

struct TimePart {
  std::string_view name;
  std::string_view interval;
  std::string_view ofDates, ofDateTimes;  // formats; empty if dates without times don't support it
};

constexpr TimePart kParts[] = {
    {"year", "YEAR", "YEAR4.", "DTYEAR4."},     {"quarter", "QTR", "YYQ6.", "DTYYQ6."},
    {"month", "MONTH", "YYMMD7.", "DTYYMMD7."}, {"week", "WEEKV", "WEEKV8.", "DTWEEKV8."},
    {"day", "DAY", "E8601DA10.", "E8601DT10."}, {"hour", "HOUR", "", "E8601DT13."},
    {"minute", "MINUTE", "", "E8601DT16."},     {"second", "SECOND", "", "E8601DT19."},
};

const TimePart* FindPart(std::string_view name) {
  const auto found = std::ranges::find(kParts, name, &TimePart::name);
  return found == std::end(kParts) ? nullptr : found;
}

DateKind KindOf(const SuffixedColumn& column, const DateColumns& dates) {
  const Text name = Decode(column.name);
  if (!dates.FindColumn(name)) return DateKind::DateTimes;  // the request reports an unknown column
  const DateKind kind = dates.KindOf(name);
  if (kind == DateKind::None) {
    throw std::runtime_error("Column \"" + column.name +
                             "\" doesn't contain dates, so it can't be grouped by " + column.how + ".");
  }
  return kind;
}

[[noreturn]] void RefuseTimes(const SuffixedColumn& column) {
  throw std::runtime_error("Column \"" + column.name +
                           "\" contains dates without times, so it can't be grouped by " + column.how + ".");
}

std::string FormatOf(const TimePart& part, const SuffixedColumn& column, DateKind kind) {
  const std::string_view format = kind == DateKind::Dates ? part.ofDates : part.ofDateTimes;
  if (format.empty()) RefuseTimes(column);
  return std::string(format);
}

// Refuses formats of times of day and durations for dates, which count seconds or days since 1960.
void CheckShowsDates(const Text& format, const SuffixedColumn& column, DateKind kind) {
  constexpr TextView kOfTimes[] = {U"HOUR", U"HHMM", U"MMSS", U"TIME"};
  if (kind == DateKind::None || std::ranges::count(kOfTimes, format) == 0) return;
  if (kind == DateKind::Dates) RefuseTimes(column);
  throw std::runtime_error("Column \"" + column.name + "\" contains dates, but " + column.how +
                           " shows times of day. Add a column for these, and group by time:" + column.how +
                           "\ntime = mod(" + Encode(GenerateNLiteral(Decode(column.name))) + ", 86400)");
}

// Converts date formats such as MONYY to date-time formats such as DTMONYY, and vice versa.
Text ForKind(const Text& format, DateKind kind) {
  const DateKind its = DatesOfFormat(format);
  if (kind == DateKind::None || its == DateKind::None || its == kind) return format;
  return its == DateKind::Dates ? U"DT" + format : format.starts_with(U"DT") ? format.substr(2) : format;
}

// Intervals of date-times have a prefix if they consist of days.
bool ParseStep(Text& name, DateKind kind, QJIntervalDesc& interval) {
  if (ParseInterval(name, {}, interval) != kIntervalParsed) return false;
  if (kind != DateKind::DateTimes || interval.kind != 'd') return true;
  name = U"DT" + name;
  return ParseInterval(name, {}, interval) == kIntervalParsed;
}

}  // namespace

SuffixedColumn::SuffixedColumn(const std::string& word, const DateColumns& columns)
    : name(word.substr(0, word.rfind(':'))) {
  if (name == word) return;
  if (columns.FindColumn(Decode(word)) && !columns.FindColumn(Decode(name))) {
    name = word;
  } else {
    how = word.substr(name.size() + 1);
  }
}

std::string TimeStepNames() {
  std::string words;
  for (const TimePart& part : kParts) (words += words.empty() ? "" : ", ") += part.name;
  return words;
}

std::string TimeStepOf(std::string_view interval) {
  const auto found = std::ranges::find(kParts, interval, &TimePart::interval);
  return std::string(found == std::end(kParts) ? interval : found->name);
}

std::string WithFormat(const std::string& word, const DateColumns& dates) {
  const SuffixedColumn column(word, dates);
  if (const TimePart* const part = FindPart(column.how)) {
    return column.name + ':' + FormatOf(*part, column, KindOf(column, dates));
  }
  const auto format = StripFormat(Decode(GroupColumn(word).format), true);
  if (!format) return word;
  const DateKind kind = dates.KindOf(Decode(column.name));
  CheckShowsDates(format->name, column, kind);
  const Text name = ForKind(format->name, kind);
  const auto known = Formatter(*CreateTranscoder(kUtf8)).GetFormat(name, format->decimals);
  if (!known || known->UsualWidth() == 0) return word;  // but may be known to the server
  const int width = format->width > 0 ? format->width : known->UsualWidth();
  const std::string decimals = format->decimals > 0 ? std::to_string(format->decimals) : "";
  return column.name + ':' + Encode(name) + std::to_string(width) + '.' + decimals;
}

TimeStep ReadStep(const SuffixedColumn& column, const DateColumns& dates) {
  if (column.how == "weekday") {  // the server's name for steps that end with a Friday
    throw std::runtime_error(
        "\"weekday\" isn't a time step. To group by days of the week, add a column: weekday = weekday(" +
        Encode(GenerateNLiteral(Decode(column.name))) + ')');
  }
  const DateKind kind = KindOf(column, dates);
  const std::size_t end = std::min(column.how.find_first_of("0123456789"), column.how.size());
  const TimePart* const part = FindPart(std::string_view(column.how).substr(0, end));
  TimeStep step;
  step.name = Decode(part ? std::string(part->interval) + column.how.substr(end) : column.how);
  const bool isCount = end == 0 && kind == DateKind::Dates;  // a number of seconds
  if (isCount || !ParseStep(step.name, kind, step.interval)) {
    throw std::runtime_error("Invalid time step \"" + column.how + "\". Use one of " + TimeStepNames() +
                             ", or several, such as week2.");
  }
  if (kind == DateKind::Dates && step.interval.kind == 's') RefuseTimes(column);
  const bool isOfDay = step.interval.code < kDay;
  step.format = Decode(FormatOf(part ? *part : *FindPart(isOfDay ? "second" : "day"), column, kind));
  return step;
}

std::optional<QJIntervalDesc> IntervalShownBy(const std::string& format, DateKind kind) {
  if (format.empty()) return {};
  const auto isIts = [&](const TimePart& part) {
    return part.ofDates == format || part.ofDateTimes == format;
  };
  const auto part = std::ranges::find_if(kParts, isIts);
  const auto shown = StripFormat(Decode(format), true);
  Text name;
  if (part != std::end(kParts)) {
    name = FromAscii(part->interval);
  } else if (shown) {
    name = FromAscii(IntervalOf(shown->name, shown->width));
  }
  QJIntervalDesc interval;
  return ParseStep(name, kind, interval) ? std::optional(interval) : std::nullopt;
}

void CheckHasSum(const std::string& column, const DateColumns& dates, const std::string& advice) {
  if (dates.Has(Decode(column)))
    throw std::runtime_error("Dates can't be summed. Write " + ForShell(ForList(column + ":max")) +
                             ", for example." + advice);
}

}  // namespace zolt
