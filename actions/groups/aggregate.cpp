// Aggregates columns by group, by time step and over moving windows.
#include <algorithm>

#include "actions/groups/aggregate_tables.h"
#include "engines/aggregates/all_steps.h"
#include "engines/aggregates/most_frequent.h"
#include "engines/aggregates/row_aggregates.h"
#include "engines/aggregates/segmented_series.h"
#include "engines/aggregates/steps_with_rows.h"
#include "engines/values/percentiles.h"
#include "groups/distinct_counts.h"

namespace zolt {
namespace {

// Computes the results for the groups of a partition: a row for each group, or for each row in the groups.
class Finisher {
 public:
  // The time is the last key, and without one the axis is null. The initializer of axis reads
  // plan, so plan has to be declared before it. Only references are kept: the result and the cells
  // must outlive this object.
  Finisher(const AggregateResult& aggregateResult, Cells& itsCells)
      : plan(aggregateResult.plan),
        axis(plan.time ? aggregateResult.groupBy.keys.back().axis.get() : nullptr),
        cells(itsCells) {}

  // Without windows the states of each group are its result. With them, the groups of each series
  // pass through Windows in turn, which combines their states and hands back those to show.
  void Finish(GroupedStates<Aggregates>& groups) {
    cells.Grow(groups.keys.Size());
    if (!axis || plan.window.kind == WindowRule::None) {
      return WriteAll(groups.states, static_cast<std::uint32_t>(groups.keys.Size()));
    }
    const TimeSeries series(groups.keys);
    // One Windows object serves all series. No series has more steps than there are groups, which
    // bounds the size where the window is long.
    Windows windows(groups.states, *axis, plan.window, std::min(groups.keys.Size(), StepsOfWindow()));
    std::vector<WindowItem> items;
    for (std::size_t i = 0; i < series.Count(); ++i) {
      items.clear();
      for (const std::uint32_t group : series[i]) {
        items.push_back({groups.keys.StepOf(group), group, &groups.states});
      }
      const double first = FirstShown(items);
      windows.ForEach(items, [&](std::size_t item, Aggregates& states, std::uint32_t number) {
        // Early steps still pass through the window, as later ones need them; they just get no
        // row.
        if (items[item].step >= first) Write(items[item].number, states, number);
      });
    }
  }

  // Writes a section of the only series. Its items before section.begin get no rows of their own,
  // so space is reserved only for the others.
  void Finish(const SegmentedSeries::Section& section, bool ofEachRow) {
    const std::span<const WindowItem> items = section.items;
    cells.Grow(section.keys.Size());
    cells.Reserve(items.size() - section.begin);
    // With a row for each row of the table, a step can have many items, so the number of steps
    // doesn't limit the window and all items are counted.
    const std::size_t most = ofEachRow ? items.size() : std::min(items.size(), StepsOfWindow());
    const double first = ofEachRow ? 0 : FirstShown(items);
    std::uint32_t group = 0;
    const auto write = [&](std::size_t i, Aggregates& states, std::uint32_t number) {
      // Counts groups by changes of step: items from section.begin on with steps 5, 5, 6 belong to
      // groups 0, 0, 1. This comes before the test of the step, since steps that aren't shown have
      // group numbers too.
      group += i > section.begin && items[i].step != items[i - 1].step;
      if (items[i].step >= first) Write(group, states, number, section.segment.PlaceOf(items[i]));
    };
    Windows(section.fullest, *axis, plan.window, most).ForEach(items, write, section.begin);
  }

  // Gives each row of the table its own result. Items refer to the part of each row, and the
  // window moves row by row.
  void Finish(GroupedStates<RowAggregates>& groups) {
    auto& [keys, its] = groups;
    cells.Grow(keys.Size());
    const TimeSeries series(keys);
    // Windows is reused for all series, so it needs the length of the longest, in rows: series
    // with 3 and 8 rows need 8.
    std::size_t longest = 0;
    for (std::size_t i = 0; i < series.Count(); ++i) {
      std::size_t rows = 0;
      for (const std::uint32_t group : series[i]) rows += its[group].size();
      longest = std::max(longest, rows);
    }
    Windows windows(its.states, *axis, plan.window, longest);
    std::vector<WindowItem> items;
    for (std::size_t i = 0; i < series.Count(); ++i) {
      const std::vector<RowInGroup> rows = OrderRows(groups, series[i]);
      items.clear();
      for (const auto& [group, row] : rows) items.push_back({keys.StepOf(group), row.part, &its.states});
      windows.ForEach(items, [&](std::size_t item, Aggregates& states, std::uint32_t number) {
        Write(rows[item].group, states, number, rows[item].row.place);
      });
    }
  }

 private:
  // Including the step that is added before the oldest one is dropped.
  std::size_t StepsOfWindow() const {
    return static_cast<std::size_t>(LongestWindow(*axis, plan.window)) + 1;
  }

  // With gaps filled, or without items, nothing is held back. Otherwise rows begin at the first
  // step with a complete window. The test for an empty series also protects front() and back()
  // below.
  double FirstShown(std::span<const WindowItem> series) const {
    if (plan.gaps == Gaps::Fill || series.empty()) return 0;
    if (!plan.window.endsWithSeries) return FirstCompleteStep(*axis, plan.window);
    return FirstCompleteStep(*axis, plan.window, series.front().step, series.back().step);
  }

  struct RowInGroup {
    std::uint32_t group;
    RowAggregates::Row row;
  };
  // Orders rows by step. Within a step they have the order of the table, or that of their own times if
  // windows are ordered by these.
  std::vector<RowInGroup> OrderRows(const GroupedStates<RowAggregates>& groups,
                                    std::span<const std::uint32_t> oneSeries) const {
    std::vector<RowInGroup> rows;
    for (const std::uint32_t group : oneSeries) {
      const auto begin = static_cast<std::ptrdiff_t>(rows.size());
      for (const RowAggregates::Row& row : groups.states[group]) rows.push_back({group, row});
      // Sorts only the rows just added, so the order of the steps stays as in the series. For
      // places 7 and 3 with numbers 2 and 9, number 9 comes first if windows begin with the
      // series; otherwise the first part of the pair is 0 for both and number 2 comes first.
      std::ranges::sort(rows.begin() + begin, rows.end(), {}, [&](const RowInGroup& each) {
        return std::pair(plan.window.beginsWithSeries ? each.row.place : 0, each.row.number);
      });
    }
    return rows;
  }

  // Computes numbers for a few groups at a time, so that their aggregate states stay in the cache.
  void WriteAll(Aggregates& states, std::uint32_t count) {
    constexpr std::uint32_t kAtOnce = 128;
    cells.Reserve(count);
    // The fast way below writes numbers straight into the cells, so it can't handle texts, known
    // values or replacements for missing ones. A single such column sends all groups through
    // Write.
    const auto isPlain = [](const AggregateColumn& result) {
      return !result.isText && !result.known && IsMissing(result.missingValue.number);
    };
    if (states.StoresValues() || !std::ranges::all_of(plan.results, isPlain)) {
      for (std::uint32_t group = 0; group < count; ++group) Write(group, states, group);
      return;
    }
    // 300 groups are done as 0 to 127, 128 to 255 and 256 to 299.
    for (std::uint32_t first = 0; first < count; first += kAtOnce) {
      const std::uint32_t end = std::min(first + kAtOnce, count);
      double* place = cells.AddRowsUpTo(end);
      for (const AggregateColumn& result : plan.results) {
        // Fills one column for the whole block, with the row width as stride. With 3 results a row
        // has 4 numbers, and the first result goes to positions 1, 5, 9 and so on; the increment
        // comes first to skip the place of the row. This holds only because no result is a text.
        states.Numbers(first, end, result.place, ++place, 1 + plan.results.size());
      }
    }
  }
  // `number` is kNoGroup if there is no result.
  void Write(std::uint32_t group, Aggregates& states, std::uint32_t number, double place = kMissing) {
    // Without a group, states must not be asked for number, so results that aren't known become
    // missing or empty.
    const bool isNone = number == kNoGroup;
    const std::uint32_t row = cells.AddRow(group);
    double* nextNumber = cells.Numbers(row).data();
    std::string* nextText = cells.Texts(row).data();
    *nextNumber++ = place;
    for (const AggregateColumn& result : plan.results) {
      if (result.isText) {
        std::string& text = *nextText++;
        // A known value goes before the states. An empty text counts as missing, even a known one,
        // and is replaced by the text for missing values.
        text = result.known ? result.known->text : isNone ? "" : states.Text(number, result.place);
        if (text.empty()) text = result.missingValue.text;
      } else {
        double& value = *nextNumber++;
        value = result.known ? result.known->number
                : isNone     ? kMissing
                             : states.Number(number, result.place, result.percentage);
        if (IsMissing(value) && !IsMissing(result.missingValue.number)) value = result.missingValue.number;
      }
    }
  }

  const AggregatePlan& plan;
  const Axis* const axis;
  Cells& cells;
};

// 0 marks a result that is already known. It has to be tested first, as the found aggregator is
// dereferenced without a check.
bool NeedsValues(const Aggregate& wanted) {
  return wanted.aggregator != 0 && FindAggregator(wanted.aggregator)->needs == Aggregator::Values;
}

// Each row has one number more than its numeric results, for its place on the time axis. With 4
// results, one of them a text, that makes 4 numbers and 1 text.
Cells EmptyCells(const AggregatePlan& plan) {
  const auto texts =
      static_cast<std::size_t>(std::ranges::count(plan.results, true, &AggregateColumn::isText));
  return {1 + plan.results.size() - texts, texts};
}

// Runs in the process that has the groups.
template <typename States>
Status Finish(RequestContext& ccx, AggregateResult& aggregateResult, Groups<States>& found) {
  const AggregatePlan& plan = aggregateResult.plan;
  // A job touches only the partition i of both sides, so jobs need no lock. The keys are moved
  // last, because the Finisher still reads them.
  const auto finishOne = [&](std::size_t i) {
    auto& [keys, cells] = aggregateResult.groups.partitions[i];
    Finisher(aggregateResult, cells).Finish(found.partitions[i]);
    keys = std::move(found.partitions[i].keys);
    return Status();
  };
  return Agreed(ccx, [&] {
    constexpr std::size_t kGroupsPerThread = 512;  // groups with sums only
    // All partitions are added before any job starts: growing the vector later would move the
    // elements that jobs refer to.
    for (const auto& partition : found.partitions) {
      aggregateResult.groups.partitions.push_back({partition.keys.Fresh(), EmptyCells(plan)});
    }
    const bool isLittle = !plan.time && std::ranges::none_of(plan.wanted, NeedsValues);
    // Sums are cheap, so small results don't occupy many threads: 2000 groups give 2000 / 512 = 3,
    // and fewer than 512 give 0. Windows and aggregators that need values count each partition.
    return RunJobs(ccx.Threads(), found.partitions.size(),
                   isLittle ? found.Size() / kGroupsPerThread : found.partitions.size(), finishOne);
  });
}

// For time as the only key: a row for each step, or for each row of the table.
Status AggregateSeries(RequestContext& ccx, const Aggregates& fresh, bool ofEachRow,
                       AggregateResult& aggregateResult) {
  const AggregatePlan& plan = aggregateResult.plan;
  SegmentedSeries oneSeries(
      ccx, {aggregateResult.groupBy, fresh, plan.window, plan.gaps, ofEachRow, plan.mostSteps});
  // The scan goes first; the partitions of the result are then made to match those of the series,
  // because ForSections stores section i in partition i.
  RETURN_IF_FAILED(oneSeries.Scan());
  aggregateResult.groupBy.sorted = Sorted::AsWanted;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    aggregateResult.groups =
        Groups<Cells>(aggregateResult.groupBy.keys, EmptyCells(plan), oneSeries.Partitions());
    return Status();
  }));
  return oneSeries.ForSections([&](std::size_t i, SegmentedSeries::Section& section) {
    auto& [keys, cells] = aggregateResult.groups.partitions[i];
    Finisher(aggregateResult, cells).Finish(section, ofEachRow);
    keys = std::move(section.keys);
  });
}

// Returns the place of an equal item, or appends the item. Duplicates therefore share a place. The
// search is linear, which suits short lists.
template <typename Item>
std::size_t IndexIn(std::vector<Item>& items, const Item& item) {
  const auto found = std::ranges::find(items, item);
  const auto place = static_cast<std::size_t>(found - items.begin());
  if (found == items.end()) items.push_back(item);
  return place;
}

Status FindPercentiles(RequestContext& ccx, AggregatePlan& plan) {
  std::vector<const qjVar*> columns;
  std::vector<double> percentages;
  std::vector<std::pair<AggregateColumn*, std::pair<std::size_t, std::size_t>>> wanted;
  for (AggregateColumn& result : plan.results) {
    // Missing percentages must not get to IndexIn: if they are NaN, they equal nothing, not even
    // themselves.
    if (IsMissing(result.percentage)) continue;
    const std::size_t column = IndexIn(columns, plan.columns[result.item].column);
    wanted.push_back({&result, {column, IndexIn(percentages, result.percentage)}});
  }
  if (wanted.empty()) return {};
  GroupBy allRows;
  Percentiles found;
  RETURN_IF_FAILED(FindPercentiles(ccx, ccx.visible, allRows, columns, {percentages}, found));
  for (const auto& [result, place] : wanted) {
    // Values are stored column by column. With 2 columns and the percentages 25 and 50, the second
    // column at 50 is at 1 * 2 + 1 = 3. All combinations are computed, even those that no result
    // shows.
    result->known = KnownValue{found.values[place.first * percentages.size() + place.second]};
  }
  return {};
}

Status CountDistinct(RequestContext& ccx, AggregatePlan& plan) {
  DistinctQuery query;
  std::vector<AggregateColumn*> wanted;
  for (AggregateColumn& result : plan.results) {
    if (result.aggregator->code != aggregator::nDistinct) continue;
    wanted.push_back(&result);
    // Columns are added in step with wanted, so count i belongs to wanted[i], even if two results
    // count the same column.
    query.columns.push_back(plan.columns[result.item]);
  }
  if (wanted.empty()) return {};
  GroupBy allRows;
  allRows.options.keepsMissing = KeepsMissing(ccx);
  DistinctGroups found;
  const std::vector<ValueLocation> places = query.Places();
  RETURN_IF_FAILED(CountDistinct(ccx, ccx.visible, query, places, allRows, found, GroupsAt::Owners));
  std::vector<double> counts(wanted.size());
  for (const auto& [keys, states] : found.partitions) {
    // All rows form one group, so only states[0] is read, and partitions without a group are
    // skipped. The sum over the grid then gives every process the same count, or 0 if there are no
    // rows.
    for (std::size_t i = 0; i < counts.size() && keys.Size() > 0; ++i) counts[i] += states[0][i].distinct;
  }
  AddOverGrid(ccx.Grid(), counts);
  for (std::size_t i = 0; i < counts.size(); ++i) wanted[i]->known = KnownValue{counts[i]};
  return {};
}

// Computes statistics that need all values of a column. If all rows form one group, there are algorithms for
// that which use all threads of all processes.
Status FindInAllRows(RequestContext& ccx, AggregatePlan& plan) {
  RETURN_IF_FAILED(FindPercentiles(ccx, plan));
  RETURN_IF_FAILED(CountDistinct(ccx, plan));
  for (AggregateColumn& result : plan.results) {
    Aggregate& wanted = plan.wanted[result.place];
    if (result.aggregator->code == aggregator::mode) {
      MostFrequent found;
      RETURN_IF_FAILED(FindMostFrequent(ccx, plan.columns[result.item], found));
      // A value that occurs once is a mode only if any mode will do or there is no other value: 3,
      // 5, 8 has none, while 3, 3, 5 has 3. KnownValue{} is a known result that is missing, so
      // nothing computes it again.
      const bool isMode = wanted.column->hasAnyMode || found.times > 1 || found.values == 1;
      result.known = isMode ? KnownValue{found.number, found.text} : KnownValue{};
    }
    // Takes the statistic out of the later scan, whose Aggregates are built from plan.wanted.
    if (result.known) wanted.aggregator = 0;
  }
  return {};
}

// Without keys there is one group, even without rows.
void AddOnlyGroup(RequestContext& ccx, Groups<Aggregates>& found) {
  // The sum is an exchange between all processes, so it has to stand before the test of the rank,
  // which would end the expression early. Only rank 0 adds the group, or the result would have one
  // row per process.
  if (ccx.Grid().Sum(static_cast<std::int64_t>(found.Size())) > 0 || ccx.Grid().Rank() != 0) return;
  std::span<const std::byte> noKeys;
  (void)found.partitions.front().keys.Load(noKeys);
  found.partitions.front().states.Grow(1);
}

// Creates a result row for each row of the table.
Status AggregateEachRow(RequestContext& ccx, const Aggregates& fresh, AggregateResult& aggregateResult) {
  // The last key is the time, so there has to be at least one key.
  const RowAggregates ofRows(fresh.Fresh(), aggregateResult.groupBy.keys.back());
  Groups<RowAggregates> found;
  RETURN_IF_FAILED(ScanGroups(ccx, ccx.visible, aggregateResult.groupBy, ofRows, found, GroupsAt::Owners));
  return Finish(ccx, aggregateResult, found);
}

Status FindParts(RequestContext& ccx, const Aggregates& fresh, AggregateResult& aggregateResult,
                 Groups<Aggregates>& found) {
  const AggregatePlan& plan = aggregateResult.plan;
  const auto isKnown = [](const AggregateColumn& result) { return result.known.has_value(); };
  // Nothing is left to scan. The one partition stays empty here, and AddOnlyGroup then gives it
  // the group whose row shows the known values.
  if (std::ranges::all_of(plan.results, isKnown)) {
    found = Groups<Aggregates>({}, fresh, 1);
    return {};
  }
  if (!plan.time)
    return ScanGroups(ccx, ccx.visible, aggregateResult.groupBy, fresh, found, GroupsAt::Owners);
  GroupBy& groupBy = aggregateResult.groupBy;
  return plan.gaps == Gaps::Fill ? ScanAllSteps(ccx, groupBy, fresh, GroupsAt::Owners, plan.mostSteps, found)
                                 : ScanStepsWithRows(ccx, groupBy, fresh, GroupsAt::Owners, found);
}

// Creates a result row for each group and each of its steps.
Status AggregateGroups(RequestContext& ccx, const Aggregates& fresh, AggregateResult& aggregateResult) {
  const GroupBy& groupBy = aggregateResult.groupBy;
  const AggregatePlan& plan = aggregateResult.plan;
  Groups<Aggregates> found;
  RETURN_IF_FAILED(FindParts(ccx, fresh, aggregateResult, found));
  if (groupBy.keys.empty()) AddOnlyGroup(ccx, found);
  const bool hasWindows = plan.time && plan.window.kind != WindowRule::None;
  // A window from the start of a series up to the current step changes only at steps with rows, so
  // it needs no others. The other windows can also change at steps without rows, which are added
  // before the results are computed.
  if (hasWindows && plan.gaps == Gaps::Leave &&
      (!plan.window.beginsWithSeries || plan.window.endsWithSeries)) {
    RETURN_IF_FAILED(AddReachedSteps(ccx, groupBy, plan.window, plan.mostSteps, found));
  }
  return Finish(ccx, aggregateResult, found);
}

// Reads and plans, computes the cells of this process, then makes the tables. Each step relies on
// what the one before has put into aggregateResult.
Status Compute(RequestContext& ccx, Parameters<AggregateQuery>& query, AggregateResult& aggregateResult) {
  RETURN_IF_FAILED(query.Read());
  GroupBy& groupBy = aggregateResult.groupBy;
  RETURN_IF_FAILED(PlanAggregation(ccx, query, groupBy, aggregateResult.plan));
  groupBy.maySort = true;
  if (groupBy.keys.empty()) RETURN_IF_FAILED(FindInAllRows(ccx, aggregateResult.plan));
  // Limits the steps before any scan, because the scans below take mostSteps from the plan.
  if (IsOurClient(ccx) && aggregateResult.plan.time && !WantsTable(ccx)) {
    aggregateResult.plan.mostSteps = MostStepsOfReply(ccx, aggregateResult);
  }
  // Built only now, since FindInAllRows may have set aggregators to 0.
  const Aggregates fresh(aggregateResult.plan.wanted);
  const bool isEachRow = query.aggregateFlags & query.kEachRow;
  // Time as the only key goes before the row flag, which AggregateSeries handles itself.
  const bool isOneSeries = aggregateResult.plan.time && groupBy.keys.size() == 1 && !groupBy.chosen;
  RETURN_IF_FAILED(isOneSeries ? AggregateSeries(ccx, fresh, isEachRow, aggregateResult)
                   : isEachRow ? AggregateEachRow(ccx, fresh, aggregateResult)
                               : AggregateGroups(ccx, fresh, aggregateResult));
  std::int64_t rows = 0;
  for (const auto& [keys, cells] : aggregateResult.groups.partitions)
    rows += static_cast<std::int64_t>(cells.Rows());
  // The limit applies to the rows of all processes together, and it ends the work before a table
  // is made. Every process gets the same sum and so takes the same way.
  if (groupBy.IsTooMany(static_cast<std::size_t>(ccx.Grid().Sum(rows)))) return ZOLT_W_GROUP_LIMIT;
  // Without keys there is a single group, which goes with the other result tables even if the
  // client wants a stored table.
  const bool isStored = WantsTable(ccx) && !groupBy.keys.empty();
  return isStored ? MakeAggregateTable(ccx, aggregateResult)
                  : MakeAggregateTables(ccx, query, aggregateResult);
}

}  // namespace

Status AggregateRows(RequestContext& ccx) {
  Parameters<AggregateQuery> query(ccx);
  AggregateResult aggregateResult;
  const Status status = Compute(ccx, query, aggregateResult);
  // The reply is sent after a failure too, so the status is passed on instead of returned early.
  return SendTableReply(ccx, status, aggregateResult.results, AfterFailure::Zero);
}

}  // namespace zolt
