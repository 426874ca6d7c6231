// Forecasts of numeric columns.
#include <algorithm>
#include <array>
#include <cmath>
#include <memory>
#include <numeric>
#include <utility>

#include "actions/stats/client_stats.h"
#include "actions/stats/forecast_tables.h"
#include "engines/forecast/period_axis.h"
#include "engines/time_series/time_series.h"
#include "request/authentication.h"
#include "request/flags.h"
#include "request/wire.h"
#include "results/send.h"
#include "runtime/time/incomplete_periods.h"
#include "runtime/time/interval_formats.h"

namespace zolt {
namespace {

using PeriodStats = ColumnsPerGroup<SummaryStats>;

// Returns missing for a period without values, except for their number.
double ValueOf(const SummaryStats& stats, std::int32_t aggregator) {
  if (stats.n == 0 && aggregator != statistic::n) return kMissing;
  return StatisticOf(FinishSimpleStats(stats), aggregator);
}

bool IsNumber(double value) { return std::isfinite(value); }

// Returns the last `tail` periods, or the first ones if it is negative; all for 0.
std::span<const std::uint32_t> Tail(std::span<const std::uint32_t> periods, std::int64_t tail) {
  const std::size_t most = std::min(periods.size(), static_cast<std::size_t>(std::abs(tail)));
  if (tail == 0) return periods;
  return tail > 0 ? periods.last(most) : periods.first(most);
}

// Time series that the client sends: each row has the time of its period, followed by the values.
struct ClientSeries {
  std::vector<double> rows;
  std::size_t width;

  std::size_t Count() const { return rows.size() / width; }
  double At(std::size_t row, std::size_t column) const { return rows[row * width + column]; }
};

// The periods of one group in chronological order.
struct GroupPeriods {
  const GroupedStates<PeriodStats>* groups;  // null for series sent by the client
  std::span<const std::uint32_t> periods;
  GroupForecasts* forecasts;
  std::shared_ptr<const Calendar> calendar;
  const ClientSeries* clientSeries = nullptr;
  bool hasOwnCalendar = false;  // `calendar` has only these periods, not those of all groups
  double strayTime = kMissing;  // was left out, since it is far from all others
  double incompleteTime = kMissing;
  double earlyTime = kMissing;  // of the last rows, if those of the table end later

  std::size_t StepOf(std::uint32_t period) const {
    return static_cast<std::size_t>(groups->keys.StepOf(period));
  }
};

class Forecaster {
 public:
  explicit Forecaster(const ForecastQuery& itsQuery)
      : query(itsQuery), ahead(static_cast<std::size_t>(query.lead)) {}

  std::size_t PeriodsOf(const GroupPeriods& group) const {
    // Counts are known to be 0 after the last row of a group, unless the client wants the first periods only.
    const bool endsWithTable = query.HasCounts() && query.tail >= 0;
    const std::int64_t last =
        endsWithTable ? group.calendar->LastPlace() : PlaceOf(group, group.periods.size() - 1);
    return static_cast<std::size_t>(last - PlaceOf(group, 0)) + 1;
  }

  // Computes the times and covariates, which all series of a group share.
  void Prepare(const GroupPeriods& group) const {
    const std::int64_t first = PlaceOf(group, 0);
    const std::size_t count = PeriodsOf(group) + ahead;
    Effort effort;
    for (std::size_t i = 0; i < count; ++i) {
      effort.Spend(10);
      group.forecasts->times.push_back(group.calendar->TimeAt(first + static_cast<std::int64_t>(i)));
    }
    for (const std::size_t covariate : query.Covariates()) {
      group.forecasts->covariates.push_back(
          ForecastCovariate(ValuesOf(group, covariate), OptionsFor(group, covariate)));
    }
  }

  void Run(const GroupPeriods& group, std::size_t column, SeriesForecast& series) const {
    series.actual = ValuesOf(group, column);
    const std::size_t periods = series.actual.size();
    series.interval = group.calendar->Interval();
    series.strayTime = group.strayTime;
    series.incompleteTime = group.incompleteTime;
    series.earlyTime = group.earlyTime;
    series.stamps = group.periods.size();
    series.known = static_cast<std::size_t>(std::ranges::count_if(series.actual, IsNumber));
    series.forecast = MakeForecast({series.actual, group.forecasts->covariates}, OptionsFor(group, column));
    if (series.forecast.isLastUnusual) {
      const auto last = std::ranges::find_if(series.actual.rbegin(), series.actual.rend(), IsNumber);
      const auto place = static_cast<std::size_t>(series.actual.rend() - last) - 1;
      series.unusualTime = group.calendar->BeginOf(group.forecasts->times[place]);
    }
    series.actual.resize(periods + ahead, kMissing);
    const bool isKnownOnly = query.Has(query.kKnownOnly);
    series.begin = query.Has(query.kAheadOnly) && !isKnownOnly ? periods : 0;
    series.end = isKnownOnly ? periods : periods + ahead;
  }

 private:
  ForecastOptions OptionsFor(const GroupPeriods& group, std::size_t column) const {
    return {.season = group.calendar->Season(),
            .longSeason = group.calendar->LongSeason(),
            .year = group.calendar->Year(),
            .firstDay = group.calendar->DayAt(PlaceOf(group, 0)),
            .ahead = ahead,
            .alpha = query.alpha,
            .areCounts = query.aggregators[column] == statistic::n};
  }

  std::int64_t PlaceOf(const GroupPeriods& group, std::size_t i) const {
    return group.calendar->PlaceOf(group.hasOwnCalendar ? i : group.StepOf(group.periods[i]));
  }

  double ValueAt(const GroupPeriods& group, std::uint32_t period, std::size_t column) const {
    return group.clientSeries ? group.clientSeries->At(period, column + 1)
                              : ValueOf(group.groups->states[period][column], query.aggregators[column]);
  }

  std::vector<double> ValuesOf(const GroupPeriods& group, std::size_t column) const {
    std::vector<double> values(PeriodsOf(group), query.IsCount(column) ? 0 : kMissing);
    const std::int64_t first = PlaceOf(group, 0);
    for (std::size_t i = 0; i < group.periods.size(); ++i) {
      values[static_cast<std::size_t>(PlaceOf(group, i) - first)] = ValueAt(group, group.periods[i], column);
    }
    return values;
  }

  const ForecastQuery& query;
  const std::size_t ahead;
};

// The interval of the periods, if the format determines it. Tables have formats that show days or seconds
// whatever the interval is, so these only say something if a client that counts rows asks for them.
std::string_view KnownInterval(const ForecastQuery& query) {
  const FormatRecord& format = query.timeShown;
  const std::string_view interval = IntervalOf(format.name, format.width);
  if (!interval.empty() || !query.HasCounts() || format.isOwn) return interval;
  return format.name == U"E8601DA" ? "DAY" : format.name == U"E8601DT" && format.d == 0 ? "SECOND" : "";
}

// Whether the `own` steps of the group are longer than those of all groups, such as years beside months. A
// row for every second day still shows the season of a week, though.
bool HasLongerSteps(const Calendar& own, const GroupPeriods& group) {
  const auto placeOf = [&](std::uint32_t period) { return group.calendar->PlaceOf(group.StepOf(period)); };
  const std::int64_t range = placeOf(group.periods.back()) - placeOf(group.periods.front());
  const std::int64_t ratio = range / own.LastPlace();
  return own.Interval() == "OBS" ? std::gcd(ratio, group.calendar->Season()) > 1 : ratio > 1;
}

// Finds the interval of a group alone if it differs, if necessary without times that are far from all others.
void UseOwnCalendar(const ForecastQuery& query, const std::vector<double>& timesOfAll, GroupPeriods& group) {
  if (group.periods.size() < 2) return;  // a single time has no interval
  std::vector<double> times;
  for (const std::uint32_t period : group.periods) times.push_back(timesOfAll[group.StepOf(period)]);
  const bool isMixed = group.calendar->MayBeMixed();
  if (!isMixed && (!KnownInterval(query).empty() || !AreRegular(times))) return;
  const auto makeCalendar = [&](std::span<const double> some) {
    return std::make_shared<const Calendar>(std::vector(some.begin(), some.end()),
                                            group.calendar->KindOfTimes(), KnownInterval(query),
                                            ManyGaps::Close, group.calendar->Notation());
  };
  const std::shared_ptr<const Calendar> own = makeCalendar(times);
  if (!isMixed && (!own->HasInterval() || !HasLongerSteps(*own, group))) return;
  group.calendar = own;
  group.hasOwnCalendar = true;
  const std::span<const double> usual = WithoutStrays(times);
  if (group.calendar->HasInterval() || usual.size() == times.size()) return;
  const std::shared_ptr<const Calendar> calendar = makeCalendar(usual);
  if (!calendar->HasInterval()) return;
  group.calendar = calendar;
  group.periods = group.periods.subspan(static_cast<std::size_t>(usual.data() - times.data()), usual.size());
  group.strayTime = usual.front() > times.front() ? times.front() : times.back();
}

// Whether the values of periods depend on their length.
bool AddUp(const ForecastQuery& query) {
  const auto addsUp = [](std::int32_t each) { return each == statistic::sum || each == statistic::n; };
  return std::ranges::any_of(query.aggregators, addsUp);
}

// Leaves out the first period of a group that begins within it. `time` is the place of the times in the
// statistics.
void OmitIncomplete(std::size_t time, GroupPeriods& group) {
  constexpr std::size_t kCompared = 60;
  const Calendar& calendar = *group.calendar;
  if (!calendar.HasInterval() || group.periods.size() < 2) return;
  const auto timesOf = [&](std::uint32_t period) -> const SummaryStats& {
    return group.groups->states[period][time];
  };
  const auto coverageOf = [&](std::uint32_t period) {
    const SummaryStats& its = timesOf(period);
    return PeriodCoverage{its.n, its.min - calendar.BeginOf(its.min)};
  };
  const std::span<const std::uint32_t> others = group.periods.subspan(1);
  std::vector<PeriodCoverage> all;
  for (const std::uint32_t each : others.first(std::min(others.size(), kCompared)))
    all.push_back(coverageOf(each));
  const std::uint32_t first = group.periods.front();
  const std::int64_t place = calendar.PlaceOf(group.StepOf(first));
  const double begin = calendar.BeginOf(timesOf(first).min),
               next = calendar.BeginOf(calendar.TimeAt(place + 1));
  if (!SeemsIncomplete(OuterPeriod::First, coverageOf(first), all, next - begin)) return;
  group.periods = others;
  group.incompleteTime = begin;
}

// Finds out whether a group ends before the table, after a pause as long as any before. Small numbers may
// count the steps of each group from its beginning, such as the days since an operation.
void FindEarlyEnd(GroupPeriods& group) {
  constexpr double kFirstYear = 1000;
  const Calendar& calendar = *group.calendar;
  if (calendar.KindOfTimes() == DateKind::None && calendar.TimeAt(0) < kFirstYear) return;
  std::int64_t longest = 1, last = calendar.PlaceOf(group.StepOf(group.periods.front()));
  for (const std::uint32_t period : group.periods) {
    const std::int64_t place = calendar.PlaceOf(group.StepOf(period));
    longest = std::max(longest, place - std::exchange(last, place));
  }
  if (calendar.LastPlace() - last >= longest) group.earlyTime = calendar.BeginOf(calendar.TimeAt(last));
}

// Fails if there are many periods, nearly all without rows, because counts have a value for each. A single
// wrong date can cause billions.
Status CheckPeriods(RequestContext& ccx, const ForecastQuery& query, const Calendar& calendar,
                    std::size_t withRows) {
  constexpr std::int64_t kMany = 10'000'000;  // take about a minute
  const std::int64_t periods = withRows > 0 && query.HasCounts() ? calendar.LastPlace() + 1 : 0;
  if (periods <= std::max(kMany, 10 * static_cast<std::int64_t>(withRows))) return {};
  ReportManySteps(ccx, periods, query.time->name);
  return ZOLT_E_MEMORY_LIMIT;
}

// Fails if there isn't enough memory, because the client chooses the number of periods.
Status ForecastGroups(RequestContext& ccx, const ForecastQuery& query,
                      std::span<const GroupPeriods> groupPeriods) {
  const std::vector<std::size_t> columns = query.Series();
  const Forecaster forecaster(query);
  double periods = 0;
  for (const GroupPeriods& group : groupPeriods)
    periods += static_cast<double>(forecaster.PeriodsOf(group)) + query.lead;
  const double numbers = 1 + static_cast<double>(6 * columns.size() + 2 * query.Covariates().size());
  constexpr double kCopies = 3;  // while vectors grow, and in result tables
  const double bytes = periods * numbers * sizeof(double) * kCopies;
  MemoryLimit limit = TablesOf(ccx).Limit();
  // Tables may use the entire memory if there is no limit, but a number chosen by the client may not.
  constexpr double kMostOfMachine = 95;
  if (limit.percent <= 0 || limit.percent > kMostOfMachine) limit.percent = kMostOfMachine;
  RETURN_IF_FAILED(limit.CheckTemporaryMemory(bytes));
  constexpr double kMostBytes = 0x1p60;
  CheckInterruption(static_cast<std::size_t>(std::min(bytes, kMostBytes)));
  for (const GroupPeriods& group : groupPeriods) group.forecasts->series.resize(columns.size());
  RETURN_IF_FAILED(RunJobs(ccx.Threads(), groupPeriods.size(), groupPeriods.size(), [&](std::size_t job) {
    forecaster.Prepare(groupPeriods[job]);
    return Status();
  }));
  const std::size_t jobs = groupPeriods.size() * columns.size();
  return RunJobs(ccx.Threads(), jobs, jobs, [&](std::size_t job) {
    const GroupPeriods& group = groupPeriods[job / columns.size()];
    const std::size_t i = job % columns.size();
    forecaster.Run(group, columns[i], group.forecasts->series[i]);
    return Status();
  });
}

// The client announces the number of rows in each block, and sends the block after a confirmation that there
// is enough memory.
Status ReceiveSeries(RequestContext& ccx, const ForecastQuery& query, ClientSeries& series) {
  ClientLink& client = ccx.client;
  const ClientLink::LocalReads localReads(client);
  client.Write(std::int32_t{0});
  for (std::vector<double> block;;) {
    std::int32_t count;
    RETURN_IF_FAILED(client.Read(count));
    if (count < 1) break;
    const std::int64_t numbers = count * static_cast<std::int64_t>(series.width);
    const double bytes = (2 * static_cast<double>(series.rows.size()) + static_cast<double>(numbers)) * 8;
    const bool hasRoom =
        numbers <= ClientLink::kLargestInput / 8 && TablesOf(ccx).Limit().CheckTemporaryMemory(bytes).Ok();
    client.Write(std::int32_t{!hasRoom});
    if (!hasRoom) return ZOLT_E_NO_MEMORY;
    RETURN_IF_FAILED(client.Read(block, numbers));
    series.rows.insert(series.rows.end(), block.begin(), block.end());
  }
  if (query.representation.byteOrder == RepresentationDescriptor::kBigEndian) {
    for (double& number : series.rows) std::ranges::reverse(std::as_writable_bytes(std::span(&number, 1)));
  }
  return {};
}

Status ForecastClientSeries(RequestContext& ccx, const ForecastQuery& query, std::vector<QJTable>& tables) {
  if (!ccx.instance.TalksToClients()) return {};
  ClientSeries series{{}, 1 + query.columns.size()};
  RETURN_IF_FAILED(ReceiveSeries(ccx, query, series));
  if (series.rows.empty()) return {};
  std::vector<double> times;
  for (std::size_t row = 0; row < series.Count(); ++row) {
    times.push_back(series.At(row, 0));
    const bool isNext = row == 0 || times[row - 1] < times[row];
    if (!IsNumber(times[row]) || !isNext) return ZOLT_E_INVALID_OPTION;
  }
  std::vector<std::uint32_t> periods(times.size());
  std::iota(periods.begin(), periods.end(), 0);
  const auto calendar =
      std::make_shared<const Calendar>(std::move(times), DatesOfFormat(query.timeShown.name));
  GroupForecasts forecasts;
  const GroupPeriods group{nullptr, periods, &forecasts, calendar, &series, true};
  RETURN_IF_FAILED(ForecastGroups(ccx, query, {&group, 1}));
  tables = ForecastTables(ccx, query, *calendar, forecasts);
  return {};
}

struct ForecastResult {
  TableReply results;
  bool isStored = false;
};

Status Compute(RequestContext& ccx, Parameters<ForecastQuery>& query, ForecastResult& result) {
  constexpr int kLevelOfTables = 5;
  RETURN_IF_FAILED(query.Read());
  RETURN_IF_FAILED(query.CheckAndComplete(ccx));
  if (query.Has(query.kClientSeries)) {
    return Agreed(ccx, [&] { return ForecastClientSeries(ccx, query, result.results.tables); });
  }
  const FormattedColumn stamps{query.time, query.timeShown};
  const bool isByPartition = ccx.header.flags & flag::byPartition;
  result.isStored = isByPartition && query.clientLevel >= kLevelOfTables;
  if (isByPartition && !result.isStored) return {};  // older clients can't read such tables

  PeriodList periods;
  RETURN_IF_FAILED(FindPeriods(ccx, ccx.visible, stamps, periods));
  GroupBy groupBy;
  if (isByPartition) RETURN_IF_FAILED(GroupByPartition(ccx, ccx.visible, groupBy));
  const DateKind kind = DatesOfFormat(stamps.format.name);
  const auto calendar = std::make_shared<const Calendar>(
      periods.times, kind, KnownInterval(query), query.HasCounts() ? ManyGaps::Keep : ManyGaps::Close,
      IsOurClient(ccx) && kind == DateKind::None ? WrittenTimes(periods.times) : WrittenTimes());
  RETURN_IF_FAILED(CheckPeriods(ccx, query, *calendar, periods.times.size()));
  Groups<PeriodStats> found;
  std::vector<ValueLocation> places = PlacesOf(query.columns);
  const bool mayOmit = IsOurClient(ccx) && isByPartition && AddUp(query) && !KnownInterval(query).empty();
  if (mayOmit) places.push_back(PlaceOf(*query.time));
  if (periods.axis) {
    RETURN_IF_FAILED(groupBy.AddSteps(ccx, ccx.visible, stamps, periods.axis));
    const GroupsAt place = result.isStored ? GroupsAt::Owners : GroupsAt::General;
    RETURN_IF_FAILED(
        ScanTimeSeries(ccx, ccx.visible, groupBy, PeriodStats(places), Gaps::Leave, place, found));
    groupBy.RemoveLast();
  }

  ForecastsByGroup forecasts(groupBy.keys, StatePerGroup<GroupForecasts>(),
                             std::max<std::size_t>(found.partitions.size(), 1));
  std::vector<TimeSeries> timeSeriesOfPartitions;
  std::vector<GroupPeriods> groupPeriods;
  RETURN_IF_FAILED(Agreed(ccx, [&]() -> Status {
    std::vector<GroupPlace> forecastPlaces;
    for (const GroupedStates<PeriodStats>& groups : found.partitions) {
      const TimeSeries& timeSeries = timeSeriesOfPartitions.emplace_back(groups.keys);
      for (std::size_t i = 0; i < timeSeries.Count(); ++i) {
        forecastPlaces.push_back(forecasts.Take(groups.keys, timeSeries[i].front()));
      }
    }
    std::size_t next = 0;
    for (std::size_t partition = 0; partition < found.partitions.size(); ++partition) {
      for (std::size_t i = 0; i < timeSeriesOfPartitions[partition].Count(); ++i) {
        groupPeriods.push_back({&found.partitions[partition],
                                Tail(timeSeriesOfPartitions[partition][i], query.tail),
                                &forecasts[forecastPlaces[next++]], calendar});
      }
    }
    for (GroupPeriods& group : groupPeriods) {
      if (mayOmit) OmitIncomplete(query.columns.size(), group);
    }
    // The clock of one device may be wrong, or some groups have a row for each month, others for each year.
    if (!query.HasCounts()) {
      for (GroupPeriods& group : groupPeriods) {
        if (query.tail >= 0) FindEarlyEnd(group);
        UseOwnCalendar(query, periods.times, group);
      }
    }
    return ForecastGroups(ccx, query, groupPeriods);
  }));
  if (result.isStored) return StoreForecasts(ccx, query, *calendar, groupBy, forecasts, result.results);
  return Agreed(ccx, [&] {
    if (!ccx.instance.TalksToClients() || groupPeriods.empty()) return Status();
    result.results.tables = ForecastTables(ccx, query, *calendar, *groupPeriods.front().forecasts);
    return Status();
  });
}

}  // namespace

Status RequestRightToForecast(RequestContext& ccx) {
  if (!ccx.header.TableName().empty()) return {};
  const ProtectionEntry& right = ccx.instance.protection[InstanceState::kForecastWithoutTable];
  return ChallengeByAllProcesses(ccx, KeyUnlessSigned(ccx, right), ZOLT_E_TABLE_PROTECTION,
                                 U"Permission denied: the access key of the client is missing or wrong.");
}

Status ForecastSeries(RequestContext& ccx) {
  Parameters<ForecastQuery> query(ccx);
  query.hasTable = ccx.visible.table != nullptr;
  query.hasRepresentation = ccx.header.flags2 & 0x100;
  if (!query.hasTable) ccx.client.Write(std::int32_t{0});  // result of the permission check
  query.clientLevel = ClientLevel(ccx);
  ForecastResult result;
  const Status status = Compute(ccx, query, result);
  if (result.isStored) return SendTableReply(ccx, status, result.results, AfterFailure::Nothing);
  return SendTableReply(ccx, status, {}, AfterFailure::Nothing, [&] {
    if (ccx.header.flags & flag::byPartition && !query.Has(query.kClientSeries)) return;
    constexpr int kLevelOfStoredTables = 5;
    const auto count = static_cast<std::int32_t>(result.results.tables.size());
    ccx.client.Write(std::array<std::int32_t, 5>{1, 0, count > 0, count, 0});
    for (const QJTable& table : result.results.tables) {
      SendQJTabTable(ccx, table.Name().empty() ? nullptr : &table);
    }
    if (count > 0 && query.clientLevel >= kLevelOfStoredTables) ccx.client.Write(std::int32_t{0});
  });
}

}  // namespace zolt
