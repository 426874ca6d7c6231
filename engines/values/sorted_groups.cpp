#include "engines/values/sorted_groups.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "engines/values/wanted_places.h"
#include "groups/rows_per_group.h"
#include "groups/scan_groups.h"
#include "request/tables.h"

namespace zolt {
namespace {

// All values that groups have in some columns.
class ValuesPerGroup : public RowsPerGroup {
 public:
  explicit ValuesPerGroup(std::span<const ValuePlace> itsColumns)  // the caller's
      : RowsPerGroup(itsColumns.size()), columns(itsColumns) {}

  ValuesPerGroup Fresh() const { return ValuesPerGroup(columns); }
  void Keep(const SelectedRows& rows, char* const* places) const { KeepValues(rows, columns, places); }

  // Calls visit(group, values, missing) for so many groups, with the values that are there in the order of
  // the rows and the number of those that miss.
  template <typename Visit>
  void ForEach(std::size_t column, std::size_t groups, Visit visit) const {
    std::vector<std::size_t> starts(groups + 1);
    for (const std::uint32_t group : groupOf) ++starts[group + 1];
    std::partial_sum(starts.begin(), starts.end(), starts.begin());
    std::vector<std::size_t> ends = starts;
    std::vector<double> sorted(groupOf.size());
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
  std::span<const ValuePlace> columns;
};

// What is found in some columns of each group.
class SeriesPerGroup {
 public:
  SeriesPerGroup(std::size_t itsColumns, std::size_t itsCuts) : columns(itsColumns), cuts(itsCuts) {}

  std::size_t BytesPerGroup() const { return columns * (sizeof(SummaryStats) + cuts * sizeof(double)); }
  void Grow(std::size_t groups) {
    AskForRoom(stats, groups * columns);
    AskForRoom(values, groups * columns * cuts);
    stats.resize(groups * columns);
    values.resize(groups * columns * cuts, kMissing);
  }
  SeriesPerGroup Fresh() const { return {columns, cuts}; }
  void Save(std::uint32_t group, std::vector<std::byte>& bytes) const {
    for (std::size_t i = 0; i < columns; ++i) Append(bytes, stats[group * columns + i]);
    for (std::size_t i = 0; i < columns * cuts; ++i) Append(bytes, values[group * columns * cuts + i]);
  }
  Status Merge(std::uint32_t group, std::span<const std::byte>& bytes) {
    bool isWhole = true;
    for (std::size_t i = 0; i < columns; ++i) isWhole &= TakeValue(bytes, stats[group * columns + i]);
    for (std::size_t i = 0; i < columns * cuts; ++i) {
      isWhole &= TakeValue(bytes, values[group * columns * cuts + i]);
    }
    return isWhole ? Status() : ZOLT_E_INVALID_OPTION;
  }

  std::vector<SummaryStats> stats;
  std::vector<double> values;

 private:
  std::size_t columns, cuts;
};

SeriesPerGroup FindSeries(const ValuesPerGroup& parts, std::size_t groups, std::size_t columns,
                          const Cuts& cuts) {
  SeriesPerGroup found(columns, cuts.Count());
  found.Grow(groups);
  const WantedPlaces places(cuts);
  std::vector<double> slots(places.Slots());
  for (std::size_t column = 0; column < columns; ++column) {
    const auto choose = [&](std::size_t group, std::span<double> present, std::size_t missing) {
      const std::size_t series = group * columns + column;
      found.stats[series].Add(present);
      found.stats[series].nMiss = static_cast<double>(missing);
      if (present.empty()) return;
      places.Fill(static_cast<std::int64_t>(present.size()), 0, present, slots.data());
      double* value = &found.values[series * cuts.Count()];
      for (std::size_t slot = 0; slot < slots.size(); slot += 2) *value++ = places.Between(&slots[slot]);
    };
    parts.ForEach(column, groups, choose);
  }
  return found;
}

// Brings all values to the owners of their groups. `areFew` is false where one of them would get too many.
Status BringToOwners(RequestContext& ccx, std::size_t columns, Groups<ValuesPerGroup>& groups, bool& areFew) {
  Communicator& grid = ccx.Grid();
  if (grid.Size() == 1) return {};
  std::vector<double> ofOwners(static_cast<std::size_t>(grid.Size()));
  for (std::size_t i = 0; i < groups.partitions.size(); ++i) {
    const std::size_t count = groups.partitions[i].parts.Rows() * columns;
    ofOwners[static_cast<std::size_t>(OwnerOf(grid, i))] += static_cast<double>(count);
  }
  AddOverGrid(grid, ofOwners);
  areFew = std::ranges::max(ofOwners) <= static_cast<double>(kMostSorted);
  return areFew ? BringRowsToOwners(ccx, groups) : Status();
}

// Nobody looks for sorted groups, which saves the most where they are the levels of a single key.
GroupKeys KeysInOrder(const GroupBy& groupBy, const Groups<SeriesPerGroup>& groups,
                      std::span<const GroupPlace> order) {
  if (groupBy.sorted == Sorted::No || groupBy.keys.size() > 1) {
    GroupKeys keys(groupBy.keys);
    for (const GroupPlace group : order) (void)keys.Take(groups.Keys(group), group.number);
    return keys;
  }
  std::vector<Levels> levels(groupBy.keys.begin(), groupBy.keys.end());
  const auto none = std::make_shared<const std::vector<Levels>>(levels);
  for (const GroupPlace group : order) levels[0].List(groups.Keys(group).Column(0).Raw(group.number).data());
  return GroupKeys(std::move(levels), none, groupBy.orders);
}

// In the order of their groups.
Status PutInOrder(RequestContext& ccx, const GroupBy& groupBy, std::size_t columns, const Cuts& cuts,
                  const Groups<SeriesPerGroup>& groups, Percentiles& found) {
  const std::vector<GroupPlace> order = OrderGroups(groups, groupBy.orders);
  found.stats.resize(order.size() * columns);
  found.values.resize(found.stats.size() * cuts.Count());
  const auto copy = [&](std::size_t i) {
    const SeriesPerGroup& all = groups.partitions[order[i].partition].parts;
    const auto copyOf = [&](const auto& from, auto& to, std::size_t count) {
      std::copy_n(from.data() + order[i].number * count, count, to.data() + i * count);
    };
    copyOf(all.stats, found.stats, columns);
    copyOf(all.values, found.values, columns * cuts.Count());
  };
  constexpr std::size_t kOfAJob = 4096;  // groups whose results are copied; their keys are numbered meanwhile
  const std::size_t jobs = 1 + (order.size() + kOfAJob - 1) / kOfAJob;
  return RunJobs(ccx.Workers(), jobs, jobs, [&](std::size_t job) {
    if (job == 0) {
      found.groups = KeysInOrder(groupBy, groups, order);
    } else {
      for (std::size_t i = (job - 1) * kOfAJob; i < std::min(job * kOfAJob, order.size()); ++i) copy(i);
    }
    return Status();
  });
}

}  // namespace

Status SortGroups(RequestContext& ccx, const Work& work, GroupBy& groupBy,
                  std::span<const ValuePlace> columns, const Cuts& cuts, KnownTo whom, Percentiles& found,
                  bool& areFew) {
  Groups<ValuesPerGroup> groups;
  RETURN_IF_FAILED(ScanGroups(ccx, work, groupBy, ValuesPerGroup(columns), groups, GroupsAt::TheirOwner));
  RETURN_IF_FAILED(BringToOwners(ccx, columns.size(), groups, areFew));
  if (!areFew) return {};
  const SeriesPerGroup fresh(columns.size(), cuts.Count());
  Groups<SeriesPerGroup> series(groupBy.keys, fresh, groups.partitions.size());
  const Status sorted = Agreed(ccx, [&] {
    const auto bytes = static_cast<double>(groups.Size() * fresh.BytesPerGroup());
    RETURN_IF_FAILED(TablesOf(ccx).Limit().CheckForWork(2 * bytes));  // by partition, then in order
    return RunJobs(ccx.Workers(), groups.partitions.size(), groups.partitions.size(), [&](std::size_t i) {
      auto& [keys, parts] = groups.partitions[i];
      series.partitions[i].parts = FindSeries(parts, keys.Size(), columns.size(), cuts);
      series.partitions[i].keys = std::move(keys);
      parts = parts.Fresh();
      return Status();
    });
  });
  RETURN_IF_FAILED(sorted);

  groups = {};
  const auto putInOrder = [&] { return PutInOrder(ccx, groupBy, columns.size(), cuts, series, found); };
  if (whom == KnownTo::TheirOwner) return Agreed(ccx, putInOrder);
  if (ccx.Grid().Size() > 1) RETURN_IF_FAILED(MergeOverGrid(ccx, series, GroupsAt::General));
  return AtGeneral(ccx, putInOrder);
}

}  // namespace zolt
