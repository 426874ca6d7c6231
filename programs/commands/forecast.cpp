// The command forecast, with a plot for each column or a table for groups.
#include "client/forecasts.h"
#include "client/results.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <stdexcept>

#include "actions/stats/wire.h"
#include "client/columns.h"
#include "client/derived.h"
#include "client/rows.h"
#include "client/statistics.h"
#include "client/tables.h"
#include "programs/commands/column_statistic.h"
#include "programs/commands/command.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/messages.h"
#include "programs/commands/new_tables.h"
#include "programs/commands/row_output.h"
#include "programs/commands/scoped_table.h"
#include "programs/commands/text_table.h"
#include "programs/commands/time_steps.h"
#include "programs/option_checks.h"
#include "request/flags.h"
#include "runtime/text/literals.h"
#include "runtime/text/strings.h"
#include "runtime/time/incomplete_periods.h"
#include "tables/columns/column_name.h"

namespace zolt {
namespace {

struct ForecastArguments : TableRows {
  std::vector<std::string> columns, by;
  std::string condition;           // `where` as the user has written it, with dates instead of numbers
  std::string time, format, made;  // `format` defines the periods; by default the format of the time column
  std::string step;                // name of the format, such as month; may be empty
  DateKind kind = DateKind::None;  // of the time column
  std::int32_t ahead = 6;
  double limits = 95;
  std::vector<ColumnStatistic> measured;  // `columns` with their statistics
};

ForecastRequest WantedBy(const ForecastArguments& arguments) {
  ForecastRequest wanted{.columns = Decode(arguments.columns),
                         .time = Decode(arguments.time),
                         .format = Decode(arguments.format),
                         .ahead = arguments.ahead,
                         .alpha = 1 - arguments.limits / 100};
  for (const ColumnStatistic& each : arguments.measured) wanted.aggregators.push_back(each.statistic);
  return wanted;
}

// Draws a value as a point, and a forecast with its prediction interval.
std::string Draw(double low, double high, double value, double from, double to) {
  constexpr double kWidth = 24;
  const auto place = [&](double at) {
    return high > low ? std::lround(std::clamp((at - low) / (high - low), 0.0, 1.0) * kWidth) : 0;
  };
  if (IsMissing(value)) return "";
  const bool hasRange = !IsMissing(from) && !IsMissing(to);
  const long point = place(value), begin = hasRange ? place(from) : point, end = hasRange ? place(to) : point;
  std::string line;
  for (long i = 0; i <= end; ++i) line += i == point ? (hasRange ? "○" : "●") : i < begin ? " " : "─";
  return line;
}

// Columns of the server's result table.
enum Place { kTime = 3, kActual, kPredicted, kResidual, kStdErr, kUpper, kLower };

std::string ModelWords(std::string components) {
  const char* const logarithms = components.starts_with("Logarithms") ? " of the logarithms" : "";
  const std::size_t comma = components.find(", ");  // behind the level, which all models have
  if (comma == components.npos) return "exponential smoothing without trend and season";
  components.erase(0, comma + 2);
  if (const std::size_t next = components.find(", "); next != components.npos)
    components.replace(next, 1, " and");
  return std::string("exponential smoothing") + logarithms + " with " + components;
}

// Explains the model of a series, such as "Level, damped trend, season", "Logarithms: level, season", or
// "Median, likeliest: Level, trend".
std::string ExplainModel(std::string components) {
  if (components == "None") return "There is no model, as the column has no values.";
  if (constexpr std::string_view kMedian = "Median, likeliest: "; components.starts_with(kMedian)) {
    components.erase(0, kMedian.size());
    return "Model: median of several models. The likeliest is " + ModelWords(components) + '.';
  }
  return "Model: " + ModelWords(components);
}

// Number of rows up to the last value. Later ones can have values of other columns.
std::size_t KnownRows(const QJTable& forecast) {
  std::size_t known = forecast.Rows();
  while (known > 0 && IsMissing(forecast.Columns()[kActual].Numbers()[known - 1])) --known;
  return known;
}

void ShowFuture(const ColumnStatistic& column, const QJTable& information, const QJTable& forecast,
                const DateColumns& dates) {
  constexpr std::size_t kBefore = 12;  // number of past periods to show
  const auto numbers = [&](Place place) { return forecast.Columns()[place].Numbers(); };
  const std::size_t known = KnownRows(forecast), begin = known - std::min(known, kBefore);
  double low = HUGE_VAL, high = -HUGE_VAL;
  for (std::size_t i = begin; i < forecast.Rows(); ++i) {
    for (const Place place : {kActual, kPredicted, kUpper, kLower}) {
      if (i < known && place != kActual) continue;
      low = std::fmin(low, numbers(place)[i]);
      high = std::fmax(high, numbers(place)[i]);
    }
  }
  const Text& time = forecast.Columns()[kTime].Name();
  const auto text = [&](double value) { return column.Show(value, dates); };
  TextTable table({{Encode(time)}, {column.Word(), kNumbers}, {"from", kNumbers}, {"to", kNumbers}, {""}});
  for (std::size_t i = begin; i < forecast.Rows(); ++i) {
    const bool isAhead = i >= known;
    const double value = numbers(isAhead ? kPredicted : kActual)[i];
    if (isAhead && IsMissing(value)) continue;  // such as weekends in a series of business days
    const double from = isAhead ? numbers(kLower)[i] : kMissing, to = isAhead ? numbers(kUpper)[i] : kMissing;
    table.AddRow({dates.Show(time, numbers(kTime)[i]), text(value), isAhead ? text(from) : "",
                  isAhead ? text(to) : "", Draw(low, high, value, from, to)});
  }
  table.Print();
  const QJTabColumn& model = information.Columns().back();
  std::printf("\n%s\n\n", Wrap(ExplainModel(std::string(model.TextAt(0)))).c_str());
}

// All periods, with actual and predicted values side by side.
void PrintFutures(const std::vector<ColumnStatistic>& measured, const std::vector<QJTable>& forecasts,
                  const DateColumns& dates) {
  const std::size_t periods = forecasts.front().Rows();
  for (const QJTable& forecast : forecasts) {
    CheckShape(TableNamed({&forecast, 1}, U"Forecast"), {.rows = std::max(periods, std::size_t{1})});
  }
  const QJTabColumn& time = forecasts.front().Columns()[kTime];
  std::vector<Heading> headings{{Encode(time.Name()), !dates.Has(time.Name())}};
  std::vector<std::pair<const QJTabColumn*, const ColumnStatistic*>> columns;
  for (std::size_t i = 0; i < forecasts.size(); ++i) {
    const std::string name(forecasts[i].Columns()[1].TextAt(0));
    for (const auto& [place, ending] :
         {std::pair(kActual, ""), {kPredicted, "_predicted"}, {kLower, "_from"}, {kUpper, "_to"}}) {
      headings.push_back({name + ending, kNumbers});
      columns.emplace_back(&forecasts[i].Columns()[place], &measured.at(i));
    }
  }
  TextTable table(headings);
  for (std::size_t row = 0; row < periods; ++row) {
    std::vector<std::string> cells{dates.Show(time.Name(), time.Numbers()[row])};
    for (const auto& [column, its] : columns) cells.push_back(its->Show(column->Numbers()[row], dates));
    table.AddRow(cells);
  }
  table.Print();
}

// Arguments that save the periods as a table.
std::string Aggregation(const ForecastArguments& arguments, const std::string& columns,
                        const std::string& step, const std::string& made) {
  const std::string by = arguments.by.empty() ? "" : " --by " + ForShell(JoinList(arguments.by)) + " --gaps";
  const std::string where = arguments.condition.empty() ? "" : " --where " + ForShell(arguments.condition);
  return "aggregate " + ForShell(arguments.table) + ' ' + columns + " --time " +
         ForShell(ForList(arguments.time + ':' + step)) + by + where + " --into " + made;
}

// Explains that a sum is missing in periods without values, and how to forecast with 0 instead. `interval` is
// the server's name of the periods.
void ExplainGaps(const ServerAddress& server, const ForecastArguments& arguments, const std::string& column,
                 std::string_view interval) {
  const bool isNamed = interval != "OBS";
  const std::string unit = arguments.kind == DateKind::DateTimes ? "second"
                           : arguments.kind == DateKind::Dates   ? "day"
                                                                 : "";
  const std::string step = isNamed ? TimeStepOf(interval) : unit + "WIDTH";
  const std::string by = arguments.by.empty() ? "" : " --by " + ForShell(JoinList(arguments.by));
  const Text sum = Decode(column + "_sum").substr(0, ColumnName::kLongest);
  const std::string literal = Encode(GenerateNLiteral(sum));
  const std::string made =
      Encode(UniqueName(U"filled", [&](TextView name) { return HasTable(server, Encode(name)); }));
  PrintInfo(column + " has no values in some periods, so its sum is missing there, not 0. For 0, write" +
            (isNamed ? "" : ", with the distance between periods as WIDTH") + ':');
  // Without line breaks, so that they can be pasted.
  const std::string commands[] = {
      Aggregation(arguments, ForShell(ForList(column + ":sum")), step, made),
      "update " + made + ' ' + ForShell(literal + " = 0") + " --where " + ForShell(literal + " = ."),
      "forecast " + made + ' ' + ForShell(ForList(Encode(sum))) + " --time " +
          ForShell(ForList(arguments.time)) + by};
  for (const std::string& command : commands) std::fprintf(stderr, "zolt %s\n", command.c_str());
}

// Explains why a forecast is empty: for nights and weekends that never had values, none are forecast.
void ExplainEmptyForecast(const ForecastArguments& arguments, const std::string& column,
                          const QJTable& forecast) {
  const std::span<const double> predicted = forecast.Columns()[kPredicted].Numbers();
  const std::size_t ahead = std::min(predicted.size(), static_cast<std::size_t>(arguments.ahead));
  if (!std::ranges::all_of(predicted.last(ahead), IsMissing)) return;
  PrintInfo(column + " never has values at the times of the next periods, such as nights or weekends. " +
            "Use a larger --ahead than " + std::to_string(arguments.ahead) + '.');
}

// Explains how to find a season if a single row at another time, or steps such as 10 seconds, prevent that.
// The series has so many periods, and ends `range` seconds after its beginning.
void ExplainIrregularTimes(const ForecastArguments& arguments, double periods, double range) {
  constexpr double kDay = 86400, kMostPerPeriod = kDay / 12;
  const bool areHours = range < kMostPerPeriod * periods;
  if (arguments.kind != DateKind::DateTimes || !(range >= (areHours ? 2 : 14) * kDay)) return;
  PrintInfo("No season can be found at these times. To forecast " + std::string(areHours ? "hours" : "days") +
            ", write: --time " + ForShell(ForList(arguments.time + (areHours ? ":hour" : ":day"))));
}

// A period as the user sees it.
std::string PeriodText(const ForecastArguments& arguments, const DateColumns& dates, double begin) {
  const Text column = Decode(arguments.time);
  return (dates.Has(column) ? "" : "period ") + dates.Show(column, begin, kAllDigits).InSentence();
}

// A time as conditions contain it: '2025-01-01', '2025-01-01T08:00:00', or a number.
std::string LiteralOf(double time, DateKind kind) {
  constexpr double kDay = 86400;
  constexpr int kExact = 24;
  if (kind == DateKind::None) return NumberToText(time, kExact);
  const bool isMidnight = kind == DateKind::DateTimes && std::fmod(time, kDay) == 0;
  char date[kLongestDate];
  char* const end =
      isMidnight ? WriteDate(DateKind::Dates, 0, time / kDay, date) : WriteDate(kind, 0, time, date);
  return '\'' + std::string(&date[0], end) + '\'';
}

// Restricts a condition to rows before or from this time, which is written as `literal`.
std::string AlsoWhere(const std::string& condition, const std::string& time, const char* comparison,
                      const std::string& literal) {
  const std::string its = Encode(GenerateNLiteral(Decode(time))) + comparison + literal;
  return condition.empty() ? its : '(' + condition + ") and " + its;
}

// Explains how to leave out the last period of all rows, which may not be over yet, given its beginning.
void ExplainUnfinishedPeriod(const ForecastArguments& arguments, const DateColumns& dates, double begin) {
  const std::string literal = LiteralOf(begin, dates.KindOf(Decode(arguments.time)));
  PrintInfo("If " + PeriodText(arguments, dates, begin) + " isn't over yet, leave it out:");
  // Without line breaks, so that it can be pasted.
  std::fprintf(stderr, "--where %s\n",
               ForShell(AlsoWhere(arguments.condition, arguments.time, " < ", literal)).c_str());
}

// How to forecast with periods that were left out though they are complete.
std::string AdviseIfComplete(const ForecastArguments& arguments, const std::string& theyAre) {
  if (arguments.step.empty()) return "";
  std::string measured;
  for (const ColumnStatistic& each : arguments.measured)
    measured += (measured.empty() ? "" : " ") + ForShell(ForList(each.Word()));
  return " If " + theyAre + " complete, forecast this table: zolt " +
         Aggregation(arguments, measured, arguments.step, "complete");
}

// Leaves out the last period if its rows end much earlier than those of previous periods: an export in the
// middle of a week doesn't contain all of its sales. The first period of sums and counts is left out likewise
// if its rows begin much later than those of the next periods.
void OmitPartialPeriod(const ServerAddress& server, const DateColumns& columns, bool isLast,
                       ForecastArguments& arguments) {
  constexpr int kCompared = 60;
  const auto interval = IntervalShownBy(arguments.format, arguments.kind);
  if (!interval) return;
  const Text time = Decode(arguments.time);
  const QJPLIM_VARINFO all = AskSummary(server, arguments.Selected(), std::span(&time, 1)).at(0);
  const double outermost = isLast ? all.max : all.min;
  const double begin = StepIntervals(outermost, 0, *interval), end = StepIntervals(outermost, 1, *interval);
  const double farthest = StepIntervals(outermost, isLast ? -kCompared : kCompared + 1, *interval);
  if (IsMissing(farthest) || IsMissing(end)) return;
  // The time without rows at the outer end of a period.
  const auto restOf = [&](const QJPLIM_VARINFO& its) {
    return isLast ? StepIntervals(its.max, 1, *interval) - its.max
                  : its.min - StepIntervals(its.min, 0, *interval);
  };
  Selection periods = arguments.Selected({arguments.time + ':' + arguments.format});
  periods.where = Decode(AlsoWhere(Encode(periods.where), arguments.time, isLast ? " >= " : " < ",
                                   LiteralOf(farthest, DateKind::None)));
  std::vector<PeriodCoverage> others;
  double rows = 0;
  AskGroupSummary(server, periods, std::span(&time, 1), [&](const GroupStatistics& period) {
    const QJPLIM_VARINFO& its = period.columns.at(0);
    if (its.min < end && its.max >= begin) return void(rows = its.n);
    others.push_back({its.n, restOf(its)});
  });
  const OuterPeriod which = isLast ? OuterPeriod::Last : OuterPeriod::First;
  if (!SeemsIncomplete(which, {rows, restOf(all)}, others, end - begin)) return;
  DateColumns periodNames = columns;
  periodNames.Use(time, arguments.format);
  PrintInfo("Omitted: " + PeriodText(arguments, periodNames, begin) + ", which seems " +
            (isLast ? "unfinished: its rows end with " : "incomplete: its rows begin with ") +
            columns.Show(time, outermost).InSentence() + '.' + AdviseIfComplete(arguments, "it is"));
  const char* const comparison = isLast ? " < " : " >= ";
  const double limit = isLast ? begin : end;
  arguments.where = AlsoWhere(arguments.where, arguments.time, comparison, LiteralOf(limit, DateKind::None));
  arguments.condition =
      AlsoWhere(arguments.condition, arguments.time, comparison, LiteralOf(limit, arguments.kind));
}

// Tells which times the server has left out, if any.
void ExplainStrays(const ForecastArguments& arguments, const DateColumns& dates, double time,
                   const std::string& where = "") {
  if (IsMissing(time)) return;
  PrintInfo("Omitted" + where + ": times that are far from all others, such as " +
            PeriodText(arguments, dates, time) + '.');
}

// Missing if a previous server doesn't tell this number.
double NumberNamed(const QJTable& information, TextView name) {
  const bool isKnown = std::ranges::count(information.Columns(), name, &QJTabColumn::Name) > 0;
  return isKnown ? NumbersNamed(information, name)[0] : kMissing;
}

void ExplainUnusualValues(const ForecastArguments& arguments, const DateColumns& dates,
                          std::span<const QJTable> information, std::span<const QJTable> forecasts) {
  double last = kMissing;
  for (std::size_t i = 0; i < std::min(information.size(), forecasts.size()); ++i) {
    ExplainStrays(arguments, dates, NumberNamed(information[i], U"StrayTime"));
    const double begin = NumberNamed(information[i], U"UnusualTime");
    const std::size_t known = KnownRows(forecasts[i]);
    if (IsMissing(begin) || known == 0) continue;
    const ColumnStatistic& column = arguments.measured.at(i);
    const auto actual = std::span(forecasts[i].Columns()[kActual].Numbers()).first(known);
    const auto lastActive =
        std::find_if(actual.rbegin(), actual.rend(), [](double value) { return value != 0; });
    if (const auto zeros = lastActive - actual.rbegin(); zeros > 1) {
      PrintInfo("The last " + std::to_string(zeros) + " values of " + column.Word() +
                " are 0, and the forecast assumes that this ends.");
      continue;
    }
    PrintInfo("The last value of " + column.Word() + ", " + column.Show(actual.back(), dates).InSentence() +
              " in " + PeriodText(arguments, dates, begin) + ", is unusual and hardly affects the forecast.");
    if (known + static_cast<std::size_t>(arguments.ahead) == forecasts[i].Rows()) last = begin;
  }
  if (!IsMissing(last)) ExplainUnfinishedPeriod(arguments, dates, last);
}

// The number of groups that have a time in the first of these columns, and the latest time in each column.
struct GroupTimes {
  std::int64_t groups = 0;
  std::vector<double> latest;
};
GroupTimes FindGroupTimes(const ServerAddress& server, const ForecastArguments& arguments,
                          const std::string& information, const std::vector<Text>& columns) {
  GroupTimes found{0, std::vector(columns.size(), kMissing)};
  // Previous servers have fewer columns.
  if (!FindColumn(AskColumnInfo(server, information), columns.back())) return found;
  std::vector<std::string> keys;
  for (const std::string& each : arguments.by) keys.push_back(GroupColumn(each).name);
  const TableRows rows{information, "not missing(" + Encode(columns.front()) + ')'};
  AskGroupSummary(server, rows.Selected(keys), columns, [&](const GroupStatistics& group) {
    ++found.groups;
    for (std::size_t i = 0; i < columns.size(); ++i) {
      found.latest[i] = std::fmax(found.latest[i], group.columns.at(i).max);
    }
  });
  return found;
}

void ExplainUnusualGroups(const ServerAddress& server, const ForecastArguments& arguments,
                          const std::string& information) {
  const GroupTimes unusual =
      FindGroupTimes(server, arguments, information, {U"_UnusualTime_", U"_LastTime_"});
  const GroupTimes strays = FindGroupTimes(server, arguments, information, {U"_StrayTime_"});
  if (unusual.groups + strays.groups == 0) return;
  DateColumns dates(server, arguments.table);
  dates.Use(Decode(arguments.time), arguments.format);
  ExplainStrays(arguments, dates, strays.latest[0], " in " + CountText(strays.groups, "group"));
  if (unusual.groups == 0) return;
  PrintInfo("The last value is unusual in " + CountText(unusual.groups, "group") +
            " and hardly affects the forecast there.");
  if (unusual.latest[0] == unusual.latest[1]) ExplainUnfinishedPeriod(arguments, dates, unusual.latest[1]);
}

// The server leaves out the first periods of sums and counts like OmitPartialPeriod.
void ExplainIncompleteGroups(const ServerAddress& server, const ForecastArguments& arguments,
                             const std::string& information) {
  const GroupTimes found = FindGroupTimes(server, arguments, information, {U"_IncompleteTime_"});
  if (found.groups == 0) return;
  DateColumns dates(server, arguments.table);
  dates.Use(Decode(arguments.time), arguments.format);
  PrintInfo("Omitted in " + CountText(found.groups, "group") + ": the first period, such as " +
            PeriodText(arguments, dates, found.latest[0]) +
            ", which seems incomplete: its rows begin later than those of the next ones." +
            AdviseIfComplete(arguments, "these periods are"));
}

// Why forecasts may not be as expected, with the column of the information that tells for which series.
constexpr std::pair<TextView, const char*> kReasons[] = {
    {U"PartOfDay", "less than two days of values, too few to show a daily season, so the forecast is flat."},
    {U"Raised", "only whole numbers from 0 on, so the forecast doesn't fall below 0."},
    {U"Low",
     "much lower values at the end than before, and the forecast assumes that this lasts. If it doesn't, "
     "leave these periods out with --where."},
};

void ExplainReasons(const ServerAddress& server, const ForecastArguments& arguments,
                    const std::string& information) {
  for (const auto& [flag, reason] : kReasons) {
    const GroupTimes found = FindGroupTimes(server, arguments, information, {U'_' + Text(flag) + U'_'});
    if (found.groups == 0) continue;
    PrintInfo(CountText(found.groups, "group") + (found.groups == 1 ? " has " : " have ") + reason);
  }
}

// Each group is forecast from its last row on.
void ExplainEarlyGroups(const ServerAddress& server, const ForecastArguments& arguments,
                        const std::string& information) {
  const GroupTimes found = FindGroupTimes(server, arguments, information, {U"_EarlyTime_"});
  if (found.groups == 0) return;
  DateColumns dates(server, arguments.table);
  dates.Use(Decode(arguments.time), arguments.format);
  PrintInfo("Groups without recent rows: " + std::to_string(found.groups) + ", the latest until " +
            PeriodText(arguments, dates, found.latest[0]) + ". Their forecasts begin there.");
}

void ShowAll(const ServerAddress& server, const ForecastArguments& arguments) {
  ForecastRequest wanted = WantedBy(arguments);
  wanted.flags = ForecastParms::kTimeName | ForecastParms::kInformation;
  std::vector<QJTable> tables = AskForecasts(server, arguments.Selected(), wanted);
  if (tables.empty()) throw std::runtime_error("No row has a value in the --time column.");
  DateColumns dates(server, arguments.table);
  dates.Use(Decode(arguments.time), arguments.format);
  std::vector<QJTable> information, forecasts;
  for (QJTable& table : tables) {
    (table.Name() == U"Forecast" ? forecasts : information).push_back(std::move(table));
  }
  TableNamed(forecasts, U"Forecast");  // reports that there is none
  if (!TextTable::IsForPeople()) PrintFutures(arguments.measured, forecasts, dates);
  bool areGapsExplained = false;
  for (std::size_t i = 0; i < std::min(information.size(), forecasts.size()); ++i) {
    const ColumnStatistic& column = arguments.measured.at(i);
    const QJTable& its = TableNamed({&information[i], 1}, U"ForecastInfo");
    CheckShape(its, {.rows = 1});
    if (TextTable::IsForPeople()) ShowFuture(column, its, forecasts[i], dates);
    if (ColumnNamed(its, U"NFit", CellType::Numeric).Numbers()[0] > 0)
      ExplainEmptyForecast(arguments, column.name, forecasts[i]);
    for (const auto& [flag, reason] : kReasons)
      if (!IsMissing(NumberNamed(its, flag))) PrintInfo(column.name + " has " + reason);
    const std::string_view interval = ColumnNamed(its, U"Interval", CellType::Character).TextAt(0);
    const auto times = forecasts[i].Columns()[kTime].Numbers().first(KnownRows(forecasts[i]));
    if (i == 0 && interval == "OBS" && !times.empty())
      ExplainIrregularTimes(arguments, static_cast<double>(times.size()), times.back() - times.front());
    const double gaps = ColumnNamed(its, U"NMissT", CellType::Numeric).Numbers()[0];
    if (areGapsExplained || column.statistic != statistic::sum || !(gaps > 0)) continue;
    areGapsExplained = true;
    ExplainGaps(server, arguments, column.name, interval);
  }
  ExplainUnusualValues(arguments, dates, information, forecasts);
}

// Renames the columns of a saved forecast, whose names the server may have shortened.
class FutureRows final : public RowStream {
 public:
  FutureRows(std::unique_ptr<RowStream> itsRows, const ForecastArguments& arguments)
      : rows(std::move(itsRows)) {
    const std::vector<Column>& all = rows->Columns();
    const auto add = [&](std::size_t place, const std::string& name) {
      columns.push_back(all.at(place));
      columns.back().name = Decode(name);
    };
    const auto placeOf = [&](TextView name) {
      const auto isIt = [&](const Column& column) { return IsSameName(column.name, name); };
      return static_cast<std::size_t>(std::ranges::find_if(all, isIt) - all.begin());
    };
    for (const std::string& each : arguments.by) {
      const std::string name = GroupColumn(each).name;
      add(placeOf(Decode(name)), name);
    }
    std::size_t place = placeOf(U"_Date_");
    add(place, arguments.time);
    constexpr std::size_t kPredicted = 2, kUpper = 5, kLower = 6, kOfEach = 6;
    for (const std::string& each : arguments.columns) {
      add(place + kPredicted, each + "_predicted");
      add(place + kLower, each + "_from");
      add(place + kUpper, each + "_to");
      place += kOfEach;
    }
  }
  const char* Next() override { return rows->Next(); }

 private:
  const std::unique_ptr<RowStream> rows;
};

void ForecastGroups(const ServerAddress& server, const ForecastArguments& arguments) {
  NameSet needed{Decode(arguments.time)};
  for (const std::string& each : arguments.columns) needed.insert(Decode(each));
  for (const std::string& each : arguments.by) needed.insert(Decode(GroupColumn(each).name));
  const ScopedTable groups(
      server, AskPartition(server, arguments.Selected(arguments.by), {needed.begin(), needed.end()}));
  ForecastRequest wanted = WantedBy(arguments);
  wanted.flags = ForecastParms::kInformation;
  if (arguments.made.empty()) wanted.flags |= ForecastParms::kAheadOnly;
  Selection series{groups.Name()};
  const Grouping by = arguments.Selected(arguments.by).by;
  series.by.columns = by.columns;
  series.by.formats = by.formats;
  if (!arguments.made.empty()) series.by.flags2 = by.flags2;
  const std::vector<std::string> tables = AskForecastTables(server, series, wanted).tables;
  const std::string made = tables.at(1);
  const ScopedTable information(server, tables.front());
  const QJTable gaps =
      AskRows(server, {.rows = {information.Name(), U"_Aggregator_ = 'Sum' and _NMissT_ > 0"},
                       .columns = {U"_Variable_", U"_Interval_"},
                       .count = 1});
  if (gaps.Rows() > 0) {
    ExplainGaps(server, arguments, std::string(gaps.Columns()[0].TextAt(0)), gaps.Columns()[1].TextAt(0));
  }
  ExplainUnusualGroups(server, arguments, information.Name());
  ExplainIncompleteGroups(server, arguments, information.Name());
  ExplainEarlyGroups(server, arguments, information.Name());
  ExplainReasons(server, arguments, information.Name());
  const Text periods = U"_NStamps_", time = Decode(arguments.time);
  const Selection irregular{information.Name(), U"_Interval_ = 'OBS'"};
  const double most = AskSummary(server, irregular, std::span(&periods, 1)).at(0).max;
  const QJPLIM_VARINFO times = AskSummary(server, {groups.Name()}, std::span(&time, 1)).at(0);
  if (most > 0) ExplainIrregularTimes(arguments, most, times.max - times.min);
  if (!arguments.made.empty()) return SaveResult(server, made, arguments.made);
  const ScopedTable shown(server, made);
  RowRequest request{.rows = {made}};
  for (const std::string& each : arguments.by) request.order.push_back({Decode(GroupColumn(each).name)});
  request.order.push_back({U"_Date_"});
  request.formatted = TextTable::IsForPeople();
  DateColumns dates(server, made);
  dates.Use(U"_Date_", arguments.format);
  for (const std::string& each : arguments.by)
    dates.Use(Decode(GroupColumn(each).name), GroupColumn(each).format);
  FutureRows rows(dates.Dated(OpenRows(server, request)), arguments);
  Show(rows);
}

// Refuses months and days that are only numbers, such as 202312: the server would continue with 202313.
void CheckAreNoDates(const ServerAddress& server, const ForecastArguments& arguments,
                     const DateColumns& dates) {
  constexpr double kLastYear = 9999, kFirstDay = 1e6;
  const Text time = Decode(arguments.time);
  const KnownColumn* const column = dates.FindColumn(time);
  if (!column || column->isText || column->isDate) return;
  const QJPLIM_VARINFO found = AskSummary(server, arguments.Selected(), std::span(&time, 1)).at(0);
  if (!(found.min > kLastYear) || !LooksLikeDate(found.min) || !LooksLikeDate(found.max)) return;
  // Other numbers also end with 13 or 32.
  Selection others = arguments.With({time});
  others.where +=
      U" and mod(" + GenerateNLiteral(time) + U" - 1, 100) >= " + (found.max < kFirstDay ? U"12" : U"31");
  if (AskNumRows(server, others) > 0) return;
  RefuseNumbers(arguments.time, found.max);
}

void AddForecast(CLI::App& command, const ServerAddress& server) {
  const auto arguments = std::make_shared<ForecastArguments>();
  AddRows(command, *arguments);
  command.get_option("--where")->each([arguments](const std::string& condition) {
    if (arguments->condition.empty()) arguments->condition = condition;
  });
  AddList(command, "columns", arguments->columns,
          "Columns to forecast. Rows of the same period are averaged; units:sum adds them up. Statistics: " +
              ColumnStatistic::Statistics())
      ->required();
  AddColumn(
      command, "--time", arguments->time,
      "Column with the time: dates, times or numbers. date:month makes each month a period. Time steps: " +
          TimeStepNames())
      ->required();
  command.add_option("--ahead", arguments->ahead, "Number of periods to forecast")
      ->check(AtLeast(1))
      ->capture_default_str();
  command
      .add_option(
          "--limits", arguments->limits,
          "Confidence level of the prediction limits, in percent. Of whole numbers from 0 on, no limit is "
          "below 0")
      ->check(Between(1.0, 99.99))
      ->capture_default_str();
  CLI::Option* const by = AddBy(command, arguments->by);
  AddInto(command, arguments->made, "With --by, save the result as a new table instead of printing it")
      ->needs(by);
  command.callback([&server, arguments] {
    const DateColumns dates(server, arguments->table);
    const SuffixedColumn written(arguments->time, dates);
    if (FindTexts(dates, written.name)) RefuseTexts(server, arguments->table, Decode(written.name));
    arguments->step = written.how;
    const GroupColumn time(WithFormat(arguments->time, dates));
    arguments->time = time.name;
    arguments->format = time.format;
    arguments->kind = dates.KindOf(Decode(time.name));
    for (std::string& column : arguments->columns) {
      arguments->measured.emplace_back(column, dates, "mean").Check(server, arguments->table, dates);
      column = arguments->measured.back().name;
    }
    CheckAreNoDates(server, *arguments, dates);
    OmitPartialPeriod(server, dates, true, *arguments);
    const auto addsUp = [](const ColumnStatistic& each) {
      return each.statistic == statistic::sum || each.statistic == statistic::n;
    };
    if (std::ranges::any_of(arguments->measured, addsUp)) OmitPartialPeriod(server, dates, false, *arguments);
    arguments->by.empty() ? ShowAll(server, *arguments) : ForecastGroups(server, *arguments);
  });
}
const Command kForecast("forecast", "Forecast time series with prediction limits", AddForecast, Topic::Models,
                        "forecast sales units --time month --ahead 3");

}  // namespace
}  // namespace zolt
