// Frequencies of the formatted values of columns.
#include <algorithm>
#include <cstring>

#include "actions/stats/client_stats.h"
#include "actions/stats/frequency_wire.h"
#include "groups/group_selection.h"
#include "host/api/missing.h"
#include "request/flags_of.h"
#include "request/parameters.h"
#include "request/reply.h"
#include "request/tables.h"

namespace zolt {
namespace {

using LevelCounts = Groups<StatePerGroup<RowCount>>;

struct FrequencyQuery : QJPLIM_FREQ_PARMS {
  std::vector<FormattedColumn> columns;

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_FREQ_PARMS>(*this);
    list.FormattedColumns(columns, varNameChars, varNameCount, formatNameChars, true);
  }
};

// Levels are sorted by their texts by default.
LevelOrder OrderOf(const RequestContext& ccx, const GroupBy& groupBy) {
  LevelOrder order = groupBy.orders.front();
  if (Flags(ccx) & flag::levelsByValue) return order;
  const FormattedColumn& column = groupBy.columns.front();
  const bool isPlainNumber = column.column->type == qjVar::kNumeric && column.format.raw;
  order.byValue = Flags2(ccx) & flag2::textsByLocale && isPlainNumber;
  return order;
}

// Empty bins are included, unless the client wants only levels with rows.
void ListBins(const RequestContext& ccx, const GroupBy& groupBy, const LevelCounts& found,
              CountedLevels& frequencies) {
  const KeyColumn& key = groupBy.keys.front();
  std::vector<double> counts(static_cast<std::size_t>(key.bins->count));
  double missing = 0;
  for (const GroupPlace group : OrderGroups(found, groupBy.orders)) {
    const auto& levels = found.Keys(group).Column(0);
    const double bin = levels.Number(found.Keys(group).Level(group.number, 0));
    (IsMissing(bin) ? missing : counts[static_cast<std::size_t>(bin)]) = found[group].rows;
  }
  Levels all(key);
  const auto add = [&](double bin, double rows, double value) {
    const char* const bytes = reinterpret_cast<const char*>(&bin);
    const std::uint32_t level = all.Add(bytes, bytes);
    if (rows == 0 && Flags(ccx) & flag::withoutEmpty) return;
    frequencies.Add(rows, {reinterpret_cast<const char*>(&value), sizeof value}, all.Text(level));
  };
  const bool isDescending = Flags(ccx) & flag::levelsDescending;
  if (missing > 0 && !isDescending) add(kMissing, missing, kMissing);
  for (std::size_t i = 0; i < counts.size(); ++i) {
    const std::size_t bin = isDescending ? counts.size() - 1 - i : i;
    add(static_cast<double>(bin), counts[bin], key.bins->Anchor(static_cast<std::int64_t>(bin)));
  }
  if (missing > 0 && isDescending) add(kMissing, missing, kMissing);
}

// The group limits of the request apply to the levels.
Status GroupByLevels(RequestContext& ccx, const FormattedColumn& column, GroupBy& levels) {
  levels.collator = TextOrder(ccx);
  ReadLimits(ccx, levels);
  levels.options = ReadLevelOptions(ccx.header);
  RETURN_IF_FAILED(levels.Add(ccx, ccx.visible, column));
  levels.orders.front() = OrderOf(ccx, levels);
  return {};
}

// Adds rows to levels that are given in serialized form.
class LevelCounter {
 public:
  LevelCounter(const GroupBy& levels, LevelCounts& itsCounts) : keys(levels.keys), counts(itsCounts) {}

  const Levels& Column() const { return keys.Column(0); }
  std::uint32_t Find(const std::string& level) {
    std::span bytes = std::as_bytes(std::span(level));
    return keys.Load(bytes);
  }
  void Add(std::uint32_t level, double rows) {
    auto& [partKeys, states] = counts.partitions[keys.PartitionOf(level, counts.partitions.size())];
    const std::uint32_t mine = partKeys.Take(keys, level);
    states.Grow(partKeys.Size());
    states[mine].rows += rows;
  }

 private:
  GroupKeys keys;
  LevelCounts& counts;
};

// Counts the selected rows, or only those in the groups that the request selects.
Status CountRows(RequestContext& ccx, GroupBy& groups, GroupBy& levels, LevelCounts& found) {
  if (!groups.chosen) return ScanGroups(ccx, levels, StatePerGroup<RowCount>(), found);
  RETURN_IF_FAILED(Agreed(ccx, [&] { return groups.Add(ccx, ccx.visible, levels.columns.front()); }));
  groups.mergeLimit = levels.mergeLimit;
  groups.limit = GroupBy().limit;
  LevelCounts inGroups;
  RETURN_IF_FAILED(ScanGroups(ccx, groups, StatePerGroup<RowCount>(), inGroups));
  levels.keys.front() = groups.keys.back();  // it can have bins now
  return Agreed(ccx, [&] {
    found = LevelCounts(levels.keys, {}, 1);
    LevelCounter counter(levels, found);
    for (const auto& [keys, states] : inGroups.partitions) {
      const Levels& column = keys.Column(groups.givenKeys);
      for (std::uint32_t group = 0; group < keys.Size(); ++group) {
        const std::uint32_t level = keys.Level(group, groups.givenKeys);
        counter.Add(counter.Find(std::string(column.Identity(level)).append(column.Raw(level))),
                    states[group].rows);
      }
    }
    return levels.IsTooMany(found.Size()) ? ZOLT_W_GROUP_LIMIT : Status();
  });
}

// Finds the levels of all visible rows.
Status FindAllLevels(RequestContext& ccx, const qjVar& column, std::shared_ptr<const CountedLevels>& levels) {
  VisibleTable all = ccx.visible;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return ChooseRows(ccx, all, {}); }));
  return FindLevels(ccx, all, column, levels);
}

// Adds levels that `found` doesn't contain yet.
void AddLevels(const RequestContext& ccx, const CountedLevels& levels, const GroupBy& groupBy,
               bool areCounted, LevelCounts& found) {
  LevelCounter counter(groupBy, found);
  const Levels& column = counter.Column();
  for (std::size_t i = 0; i < levels.rows.size(); ++i) {
    const double rows = areCounted ? levels.rows[i] : 0;
    if (rows == 0 && Flags(ccx) & flag::withoutEmpty) continue;
    const std::uint32_t level =
        counter.Find(levels.Text(i, column.Width()).substr(0, column.IdentityLength()) +
                     levels.Value(i, column.RawLength()));
    if (groupBy.keys.front().keepsMissing || !column.IsMissingLevel(level)) counter.Add(level, rows);
  }
}

// Also includes levels without selected rows, unless the client wants only levels with rows.
Status CountWithStoredLevels(RequestContext& ccx, GroupBy& groups, GroupBy& levels,
                             CountedLevels& frequencies) {
  levels.mergeLimit = 0;
  levels.limit = GroupBy().limit;
  std::shared_ptr<const CountedLevels> all;
  RETURN_IF_FAILED(FindAllLevels(ccx, *levels.columns.front().column, all));
  LevelCounts found(levels.keys, {}, 1);
  const bool isSelected = !ccx.visible.where.empty() || groups.chosen;
  if (isSelected) RETURN_IF_FAILED(CountRows(ccx, groups, levels, found));
  return Agreed(ccx, [&] {
    AddLevels(ccx, *all, levels, !isSelected, found);
    return CollectLevels(found, levels.orders.front(), TablesOf(ccx).Limit(), frequencies);
  });
}

Status Count(RequestContext& ccx, const FormattedColumn& column, CountedLevels& frequencies) {
  GroupBy groups, levels;
  LevelCounts found;
  RETURN_IF_FAILED(SetupGroupBy(ccx, groups));
  RETURN_IF_FAILED(Agreed(ccx, [&] { return GroupByLevels(ccx, column, levels); }));
  const bool hasStoredLevels = HasStoredLevels(column) && !(Flags2(ccx) & flag2::textsByLocale);
  // Columns with stored levels never have bins.
  if (hasStoredLevels) return CountWithStoredLevels(ccx, groups, levels, frequencies);
  RETURN_IF_FAILED(CountRows(ccx, groups, levels, found));
  return Agreed(ccx, [&] {
    if (levels.keys.front().bins) return ListBins(ccx, levels, found, frequencies), Status();
    return CollectLevels(found, levels.orders.front(), TablesOf(ccx).Limit(), frequencies);
  });
}

Status CountAll(RequestContext& ccx, Parameters<FrequencyQuery>& query, std::vector<CountedLevels>& all) {
  RETURN_IF_FAILED(query.Read());
  for (const FormattedColumn& column : query.columns) {
    RETURN_IF_FAILED(Count(ccx, column, all.emplace_back()));
  }
  return {};
}

}  // namespace

Status Frequency(RequestContext& ccx) {
  Parameters<FrequencyQuery> query(ccx);
  std::vector<CountedLevels> all;
  const Status status = SendStatus(ccx, CountAll(ccx, query, all), all);
  for (std::size_t i = 0; i < all.size(); ++i) WriteLevels(ccx.client, query.columns[i], all[i]);
  return status;
}

}  // namespace zolt
