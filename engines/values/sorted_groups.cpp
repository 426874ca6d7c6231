#include "engines/values/sorted_groups.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "engines/values/percentile_ranks.h"
#include "groups/rows_per_group.h"
#include "groups/scan_groups.h"
#include "request/tables.h"
#include "tables/memory_left.h"

namespace zolt {
namespace {

// All values of some columns by group, as aggregate states.
class ValuesPerGroup : public RowsPerGroup {
 public:
  explicit ValuesPerGroup(std::span<const ValueLocation> itsColumns)  // owned by the caller
      : RowsPerGroup(itsColumns.size()), columns(itsColumns) {}

  ValuesPerGroup Fresh() const { return ValuesPerGroup(columns); }
  void BufferRows(const SelectedRows& rows, char* const* places) const {
    BufferValues(rows, columns, places);
  }

  // Calls visit(group, values, missing) for the first `groups` groups, with the present values in row order
  // and the number of missing ones.
  template <typename Visit>
  void ForEach(std::size_t column, std::size_t groups, Visit visit) const {
    AreaVector<std::size_t> starts(groups + 1);
    for (const std::uint32_t group : groupOf) ++starts[group + 1];
    std::partial_sum(starts.begin(), starts.end(), starts.begin());
    AreaVector<std::size_t> ends = starts;
    AreaVector<double> sorted(groupOf.size());
    for (std::size_t i = 0; i < groupOf.size(); ++i) {
      const double value = Numbers(i)[column];
      std::size_t& end = ends[groupOf[i]];
      sorted[end] = value;
      end += !IsMissing(value);
    }
    for (std::size_t group = 0; group < groups; ++group) {
      const std::size_t count = ends[group] - starts[group];
      visit(group, std::span(sorted).subspan(starts[group], count),
            starts[group + 1] - starts[group] - count);
    }
  }

 private:
  std::span<const ValueLocation> columns;
};

// Percentiles and statistics of some columns by group.
class SeriesPerGroup {
 public:
  static constexpr bool kTakesAnyOrder = true;

  // The columns and the data of `itsCuts` must outlive this object.
  SeriesPerGroup(std::span<const ValueLocation> itsColumns, const RequestedQuantiles& itsCuts,
                 bool itsMayStoreAll)
      : columns(itsColumns), cuts(itsCuts), mayStoreAll(itsMayStoreAll) {}

  std::size_t StatsOfGroup() const { return cuts.withStats ? columns.size() : 0; }
  std::size_t ValuesOfGroup() const { return columns.size() * cuts.Count(); }
  std::size_t BytesPerGroup() const {
    return StatsOfGroup() * sizeof(SummaryStats) + ValuesOfGroup() * sizeof(double);
  }
  void Grow(std::size_t groups) {
    CheckCapacity(stats, groups * StatsOfGroup());
    CheckCapacity(values, groups * ValuesOfGroup());
    stats.resize(groups * StatsOfGroup());
    values.resize(groups * ValuesOfGroup(), kMissing);
  }
  SeriesPerGroup Fresh() const { return {columns, cuts, mayStoreAll}; }

  // Returns a function that evaluates a group's values of a column, whose order it changes, and the number of
  // missing ones.
  auto Finder(std::size_t column) {
    return [this, column, places = PercentileRanks(cuts), slots = std::vector<double>(2 * cuts.Count())](
               std::size_t group, std::span<double> present, std::size_t missing) mutable {
      const std::size_t series = group * columns.size() + column;
      if (cuts.withStats) {
        stats[series].Add(present);
        stats[series].nMiss = static_cast<double>(missing);
      }
      if (present.empty()) return;
      places.Fill(std::ssize(present), 0, present, slots.data());
      double* value = &values[series * cuts.Count()];
      for (std::size_t slot = 0; slot < slots.size(); slot += 2) *value++ = places.Between(&slots[slot]);
    };
  }
  void Find(const ValuesPerGroup& rows, std::size_t groups) {
    Grow(groups);
    for (std::size_t column = 0; column < columns.size(); ++column)
      rows.ForEach(column, groups, Finder(column));
  }

  // For sorted passes only, which pass all rows of a group together.
  bool StoresValues() const { return mayStoreAll; }
  std::size_t BufferedLength() const { return columns.size() * sizeof(double); }
  void BufferRows(const SelectedRows& rows, char* const* places) const {
    BufferValues(rows, columns, places);
  }
  void AddBuffered(const char* rows, std::size_t stride, std::span<const std::uint32_t> groups) {
    AreaVector<double> present;
    for (std::size_t column = 0; column < columns.size(); ++column) {
      auto find = Finder(column);
      for (std::size_t begin = 0, end = 0; begin < groups.size(); begin = end) {
        for (present.clear(); end < groups.size() && groups[end] == groups[begin]; ++end) {
          double value;
          std::memcpy(&value, rows + end * stride + column * sizeof value, sizeof value);
          if (!IsMissing(value)) present.push_back(value);
        }
        find(groups[begin], present, end - begin - present.size());
      }
    }
  }

  void Save(std::uint32_t group, std::vector<std::byte>& bytes) const {
    for (const SummaryStats& each : std::span(stats).subspan(group * StatsOfGroup(), StatsOfGroup())) {
      Append(bytes, each);
    }
    for (std::size_t i = 0; i < ValuesOfGroup(); ++i) Append(bytes, values[group * ValuesOfGroup() + i]);
  }
  Status Merge(std::uint32_t group, std::span<const std::byte>& bytes) {
    bool isWhole = true;
    const auto take = [&](auto& all, std::size_t count) {
      for (std::size_t i = 0; i < count; ++i) isWhole &= TakeValue(bytes, all[group * count + i]);
    };
    take(stats, StatsOfGroup());
    take(values, ValuesOfGroup());
    return isWhole ? Status() : ZOLT_E_INVALID_OPTION;
  }

  AreaVector<SummaryStats> stats;
  AreaVector<double> values;

 private:
  std::span<const ValueLocation> columns;
  RequestedQuantiles cuts;
  bool mayStoreAll;  // store values even of large groups
};

// For a process that keeps all values in memory.
constexpr std::int64_t kMostSorted = 1 << 24;  // values

// The memory that a process has for sorting this many. They are copied up to three times, and what growing
// lists have just freed still counts for a moment.
enum Room : std::int64_t { kEnough, kLittle, kNone };
Room RoomFor(RequestContext& ccx, std::int64_t values) {
  constexpr double kEach = 64, kSmall = 16 << 20;  // bytes
  if (values > kMostSorted) return kNone;
  // Processes on the same machine share its memory.
  const auto sharing = std::ranges::count(ccx.instance.hosts, ccx.instance.grid.ProcessorName());
  const double bytes = kEach * static_cast<double>(values * std::max(sharing, std::ptrdiff_t{1}));
  return bytes < kSmall || bytes < MemoryLeft(TablesOf(ccx).Limit()) ? kEnough : kLittle;
}

// Finds out whether groups have so many rows on average that a search needs less memory than sorting.
// Collective.
Status CompareMethods(RequestContext& ccx, const VisibleTable& visible, GroupBy& groupBy, bool& mustSearch) {
  constexpr double kMany = 256;  // rows
  Groups<StatePerGroup<RowCount>> found;
  RETURN_IF_FAILED(ScanGroups(ccx, visible, groupBy, StatePerGroup<RowCount>(), found, GroupsAt::Owners));
  double counts[] = {static_cast<double>(found.Size()), 0};
  for (const auto& [keys, states] : found.partitions) {
    for (std::uint32_t group = 0; group < keys.Size(); ++group) counts[1] += states[group].rows;
  }
  AddOverGrid(ccx.Grid(), counts);
  mustSearch = counts[1] >= kMany * counts[0];
  return {};
}

// Sends all values to the owners of their groups. Sets `areFew` to false if one of them would get too many.
Status SendToOwners(RequestContext& ccx, std::size_t columns, Groups<ValuesPerGroup>& groups, bool& areFew) {
  Communicator& grid = ccx.Grid();
  areFew = true;
  if (grid.Size() == 1) return {};
  std::vector<double> ofOwners(static_cast<std::size_t>(grid.Size()));
  for (std::size_t i = 0; i < groups.partitions.size(); ++i) {
    const std::size_t count = groups.partitions[i].states.Rows() * columns;
    ofOwners[static_cast<std::size_t>(OwnerOf(grid, i))] += static_cast<double>(count);
  }
  AddOverGrid(grid, ofOwners);
  areFew = std::ranges::max(ofOwners) <= static_cast<double>(kMostSorted);
  return areFew ? MoveRowsToOwners(ccx, groups) : Status();
}

// Groups rows by hashing. Collective.
Status FindByHashing(RequestContext& ccx, const VisibleTable& visible, GroupBy& groupBy,
                     std::span<const ValueLocation> columns, const SeriesPerGroup& fresh,
                     Groups<SeriesPerGroup>& series, bool& areFew) {
  Groups<ValuesPerGroup> groups;
  RETURN_IF_FAILED(ScanGroups(ccx, visible, groupBy, ValuesPerGroup(columns), groups, GroupsAt::Owners));
  RETURN_IF_FAILED(SendToOwners(ccx, columns.size(), groups, areFew));
  if (!areFew) return {};
  return Agreed(ccx, [&] {
    series = Groups<SeriesPerGroup>(groupBy.keys, fresh, groups.partitions.size());
    return RunJobs(ccx.Threads(), groups.partitions.size(), groups.partitions.size(), [&](std::size_t i) {
      auto& [keys, states] = groups.partitions[i];
      series.partitions[i].states.Find(states, keys.Size());
      series.partitions[i].keys = std::move(keys);
      states = states.Fresh();
      return Status();
    });
  });
}

// Sorted groups are never searched, which allows a shortcut if they are the levels of a single key.
GroupKeys KeysInOrder(const GroupBy& groupBy, const Groups<SeriesPerGroup>& groups,
                      std::span<const GroupPlace> order) {
  if (groupBy.sorted == Sorted::No || groupBy.keys.size() > 1) {
    GroupKeys keys(groupBy.keys);
    for (const GroupPlace group : order) (void)keys.Take(groups.Keys(group), group.number);
    return keys;
  }
  std::vector<Levels> levels(groupBy.keys.begin(), groupBy.keys.end());
  const auto none = std::make_shared<const std::vector<Levels>>(levels);
  levels[0].Reserve(order.size());
  for (const GroupPlace group : order) levels[0].List(groups.Keys(group).Column(0).Raw(group.number).data());
  return GroupKeys(std::move(levels), none, groupBy.orders);
}

// Copies the results in the order of groups.
Status CopyInOrder(RequestContext& ccx, const GroupBy& groupBy, const SeriesPerGroup& fresh,
                   const Groups<SeriesPerGroup>& groups, Percentiles& found) {
  constexpr std::size_t kOfGroup = 32;  // bytes, for its place and key
  RETURN_IF_FAILED(TablesOf(ccx).Limit().CheckTemporaryMemory(
      static_cast<double>(groups.Size() * (fresh.BytesPerGroup() + kOfGroup))));
  const std::vector<GroupPlace> order = OrderGroups(groups, groupBy.orders);
  found.stats.resize(order.size() * fresh.StatsOfGroup());
  found.values.resize(order.size() * fresh.ValuesOfGroup());
  const auto copy = [&](std::size_t i) {
    const SeriesPerGroup& all = groups.partitions[order[i].partition].states;
    const auto copyOf = [&](const auto& from, auto& to, std::size_t count) {
      std::copy_n(from.data() + order[i].number * count, count, to.data() + i * count);
    };
    copyOf(all.stats, found.stats, fresh.StatsOfGroup());
    copyOf(all.values, found.values, fresh.ValuesOfGroup());
  };
  // The number of groups whose results one job copies. Job 0 builds the keys meanwhile.
  constexpr std::size_t kOfAJob = 4096;
  const std::size_t jobs = 1 + (order.size() + kOfAJob - 1) / kOfAJob;
  return RunJobs(ccx.Threads(), jobs, jobs, [&](std::size_t job) {
    if (job == 0) {
      found.groups = KeysInOrder(groupBy, groups, order);
    } else {
      for (std::size_t i = (job - 1) * kOfAJob; i < std::min(job * kOfAJob, order.size()); ++i) copy(i);
    }
    return Status();
  });
}

}  // namespace

Status SortGroups(RequestContext& ccx, const VisibleTable& visible, GroupBy& groupBy,
                  std::span<const ValueLocation> columns, const RequestedQuantiles& cuts,
                  ResultPlace recipients, Percentiles& found, bool& areFound) {
  const std::int64_t rows = visible.file ? visible.file->LocalRows() : 0;
  const std::int64_t room =
      ccx.Grid().Maximum(RoomFor(ccx, rows * std::max<std::int64_t>(std::ssize(columns), 1)));
  const bool areFew = room != kNone;
  // Groups with few rows each are sorted however many there are: a search would need more memory than their
  // values.
  const SeriesPerGroup fresh(columns, cuts, areFew);
  Groups<SeriesPerGroup> series;
  groupBy.sorted = Sorted::No;
  GroupForecast forecast;
  if (std::exchange(groupBy.maySort, false))
    RETURN_IF_FAILED(PredictSorting(ccx, visible, groupBy, fresh, forecast));
  RETURN_IF_FAILED(SortIfMany(ccx, visible, groupBy, forecast, fresh, series));
  areFound = groupBy.sorted != Sorted::No;
  bool mustSearch = room == kNone;
  if (!areFound && room == kLittle) RETURN_IF_FAILED(CompareMethods(ccx, visible, groupBy, mustSearch));
  if (!areFound && !mustSearch)
    RETURN_IF_FAILED(FindByHashing(ccx, visible, groupBy, columns, fresh, series, areFound));
  if (!areFound) return {};

  const auto putInOrder = [&] { return CopyInOrder(ccx, groupBy, fresh, series, found); };
  if (recipients == ResultPlace::Owners) return Agreed(ccx, putInOrder);
  if (ccx.Grid().Size() > 1) RETURN_IF_FAILED(MergeOverGrid(ccx, series, GroupsAt::General));
  return AtGeneral(ccx, putInOrder);
}

}  // namespace zolt
