// Forecasts of numeric columns.
#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

#include "actions/stats/client_stats.h"
#include "actions/stats/forecast_tables.h"
#include "engines/forecast/period_axis.h"
#include "engines/time_series/time_series.h"
#include "request/authentication.h"
#include "request/flags.h"
#include "request/wire.h"
#include "results/send.h"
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
std::span<const std::uint32_t> Tail(std::span<const std::uint32_t> line, std::int64_t tail) {
  const std::size_t most = std::min(line.size(), static_cast<std::size_t>(std::abs(tail)));
  if (tail == 0) return line;
  return tail > 0 ? line.last(most) : line.first(most);
}

// Time series that the client sends: each row has the time of its period, followed by the values.
struct ClientSeries {
  std::vector<double> rows;
  std::size_t width;

  std::size_t Count() const { return rows.size() / width; }
  double At(std::size_t row, std::size_t column) const { return rows[row * width + column]; }
};

// The periods of one group in chronological order.
struct Line {
  const GroupedStates<PeriodStats>* groups;  // null for series sent by the client
  std::span<const std::uint32_t> periods;
  GroupFuture* future;
  const ClientSeries* own = nullptr;
};

class Forecaster {
 public:
  Forecaster(const ForecastQuery& itsQuery, const Calendar& itsCalendar)
      : query(itsQuery), calendar(itsCalendar), ahead(static_cast<std::size_t>(query.lead)) {}

  std::size_t PeriodsOf(const Line& line) const {
    return static_cast<std::size_t>(PlaceOf(line, line.periods.size() - 1) - PlaceOf(line, 0)) + 1;
  }

  // Computes the times and covariates, which all series of a group share.
  void Prepare(const Line& line) const {
    const std::int64_t first = PlaceOf(line, 0);
    const std::size_t count = PeriodsOf(line) + ahead;
    Effort effort;
    for (std::size_t i = 0; i < count; ++i) {
      effort.Spend(10);
      line.future->times.push_back(calendar.TimeAt(first + static_cast<std::int64_t>(i)));
    }
    for (const std::size_t covariate : query.Covariates()) {
      line.future->covariates.push_back(ForecastCovariate(ValuesOf(line, covariate), Options()));
    }
  }

  void Run(const Line& line, std::size_t column, SeriesFuture& series) const {
    series.actual = ValuesOf(line, column);
    const std::size_t periods = series.actual.size();
    series.stamps = line.periods.size();
    series.known = static_cast<std::size_t>(std::ranges::count_if(series.actual, IsNumber));
    series.forecast = MakeForecast({series.actual, line.future->covariates}, Options());
    series.actual.resize(periods + ahead, kMissing);
    const bool isKnownOnly = query.Has(query.kKnownOnly);
    series.begin = query.Has(query.kAheadOnly) && !isKnownOnly ? periods : 0;
    series.end = isKnownOnly ? periods : periods + ahead;
  }

 private:
  ForecastOptions Options() const { return {calendar.Season(), calendar.LongSeason(), ahead, query.alpha}; }

  std::int64_t PlaceOf(const Line& line, std::size_t i) const {
    const std::uint32_t period = line.periods[i];
    return calendar.PlaceOf(line.own ? period : static_cast<std::size_t>(line.groups->keys.StepOf(period)));
  }

  double ValueAt(const Line& line, std::uint32_t period, std::size_t column) const {
    return line.own ? line.own->At(period, column + 1)
                    : ValueOf(line.groups->parts[period][column], query.aggregators[column]);
  }

  std::vector<double> ValuesOf(const Line& line, std::size_t column) const {
    std::vector<double> values(PeriodsOf(line), kMissing);
    const std::int64_t first = PlaceOf(line, 0);
    for (std::size_t i = 0; i < line.periods.size(); ++i) {
      values[static_cast<std::size_t>(PlaceOf(line, i) - first)] = ValueAt(line, line.periods[i], column);
    }
    return values;
  }

  const ForecastQuery& query;
  const Calendar& calendar;
  const std::size_t ahead;
};

// Fails if there isn't enough memory, because the client chooses the number of periods.
Status ForecastLines(RequestContext& ccx, const ForecastQuery& query, const Calendar& calendar,
                     std::span<const Line> lines) {
  const std::vector<std::size_t> columns = query.Series();
  const Forecaster forecaster(query, calendar);
  double periods = 0;
  for (const Line& line : lines) periods += static_cast<double>(forecaster.PeriodsOf(line)) + query.lead;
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
  for (const Line& line : lines) line.future->series.resize(columns.size());
  RETURN_IF_FAILED(RunJobs(ccx.Threads(), lines.size(), lines.size(), [&](std::size_t job) {
    forecaster.Prepare(lines[job]);
    return Status();
  }));
  const std::size_t jobs = lines.size() * columns.size();
  return RunJobs(ccx.Threads(), jobs, jobs, [&](std::size_t job) {
    const Line& line = lines[job / columns.size()];
    const std::size_t i = job % columns.size();
    forecaster.Run(line, columns[i], line.future->series[i]);
    return Status();
  });
}

// The client announces the number of rows in each block, and sends the block after a confirmation that there
// is enough memory.
Status ReceiveSeries(RequestContext& ccx, const ForecastQuery& query, ClientSeries& series) {
  ClientLink& client = ccx.client;
  const ClientLink::LocalReads alone(client);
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
  const Calendar calendar(std::move(times), DatesOfFormat(query.timeShown.name));
  GroupFuture future;
  const Line line{nullptr, periods, &future, &series};
  RETURN_IF_FAILED(ForecastLines(ccx, query, calendar, {&line, 1}));
  tables = ForecastTables(ccx, query, calendar, future);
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
  const Calendar calendar(periods.times, DatesOfFormat(stamps.format.name),
                          IntervalOf(stamps.format.name, stamps.format.width));
  Groups<PeriodStats> found;
  const std::vector<ValueLocation> places = PlacesOf(query.columns);
  if (periods.axis) {
    RETURN_IF_FAILED(groupBy.AddSteps(ccx, ccx.visible, stamps, periods.axis));
    const GroupsAt place = result.isStored ? GroupsAt::Owners : GroupsAt::General;
    RETURN_IF_FAILED(
        ScanTimeSeries(ccx, ccx.visible, groupBy, PeriodStats(places), Gaps::Leave, place, found));
    groupBy.RemoveLast();
  }

  FutureByGroup futures(groupBy.keys, StatePerGroup<GroupFuture>(),
                        std::max<std::size_t>(found.partitions.size(), 1));
  std::vector<TimeSeries> timelines;
  std::vector<Line> lines;
  RETURN_IF_FAILED(Agreed(ccx, [&]() -> Status {
    std::vector<GroupPlace> futurePlaces;
    for (const GroupedStates<PeriodStats>& groups : found.partitions) {
      const TimeSeries& its = timelines.emplace_back(groups.keys);
      for (std::size_t i = 0; i < its.Count(); ++i) {
        futurePlaces.push_back(futures.Take(groups.keys, its[i].front()));
      }
    }
    std::size_t next = 0;
    for (std::size_t partition = 0; partition < found.partitions.size(); ++partition) {
      for (std::size_t i = 0; i < timelines[partition].Count(); ++i) {
        lines.push_back({&found.partitions[partition], Tail(timelines[partition][i], query.tail),
                         &futures[futurePlaces[next++]]});
      }
    }
    return ForecastLines(ccx, query, calendar, lines);
  }));
  if (result.isStored) return StoreForecasts(ccx, query, calendar, groupBy, futures, result.results);
  return Agreed(ccx, [&] {
    if (!ccx.instance.TalksToClients() || lines.empty()) return Status();
    result.results.tables = ForecastTables(ccx, query, calendar, *lines.front().future);
    return Status();
  });
}

}  // namespace

Status AskToForecast(RequestContext& ccx) {
  if (!ccx.header.TableName().empty()) return {};
  const ProtectionEntry& right = ccx.instance.protection[InstanceState::kForecastWithoutTable];
  return ChallengeByAllProcesses(ccx, KeyUnlessSigned(ccx, right), ZOLT_E_PERMISSION_VALUE);
}

Status ForecastSeries(RequestContext& ccx) {
  Parameters<ForecastQuery> query(ccx);
  query.hasTable = ccx.visible.table != nullptr;
  query.saysHowItWrites = ccx.header.flags2 & 0x100;
  if (!query.hasTable) ccx.client.Write(std::int32_t{0});  // result of the permission check
  query.clientLevel = ClientLevel(ccx);
  ForecastResult result;
  const Status status = Compute(ccx, query, result);
  if (result.isStored) return SendTableReply(ccx, status, result.results, AfterFailure::Nothing);
  return SendTableReply(ccx, status, {}, AfterFailure::Nothing, [&] {
    if (ccx.header.flags & flag::byPartition && !query.Has(query.kClientSeries)) return;
    constexpr int kLevelOfKeptTables = 5;
    const auto count = static_cast<std::int32_t>(result.results.tables.size());
    ccx.client.Write(std::array<std::int32_t, 5>{1, 0, count > 0, count, 0});
    for (const QJTable& table : result.results.tables) {
      SendQJTabTable(ccx, table.Name().empty() ? nullptr : &table);
    }
    if (count > 0 && query.clientLevel >= kLevelOfKeptTables) ccx.client.Write(std::int32_t{0});
  });
}

}  // namespace zolt
