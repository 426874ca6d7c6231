// How many rows have each value of a column, as the column or the request shows its values.
#include <algorithm>
#include <cstring>

#include "actions/stats/client_stats.h"
#include "actions/stats/frequency_wire.h"
#include "groups/wanted_groups.h"
#include "host/api/missing.h"
#include "request/flags_of.h"
#include "request/parameters.h"
#include "request/reply.h"
#include "request/tables.h"

namespace zolt {
namespace {

using LevelCounts = Groups<PartPerGroup<RowCount>>;

struct FrequencyQuestion : QJPLIM_FREQ_PARMS {
  std::vector<FormattedColumn> columns;

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_FREQ_PARMS>(*this);
    list.FormattedColumns(columns, varNameChars, formatNameChars, true);
  }
};

// Levels follow each other by their texts unless the client asks for something else.
LevelOrder OrderOf(const RequestContext& ccx, const GroupBy& groupBy) {
  LevelOrder order = groupBy.orders.front();
  if (Flags(ccx) & flag::levelsByValue) return order;
  const FormattedColumn& column = groupBy.columns.front();
  const bool isPlainNumber = column.column->type == qjVar::kNumeric && column.format.raw;
  order.byValue = Flags2(ccx) & flag2::textsByLocale && isPlainNumber;
  return order;
}

// Bins are levels whether they have rows or not, unless the client doesn't want such.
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

// The limits of a request's groups are those of a column's levels.
Status GroupByLevels(RequestContext& ccx, const FormattedColumn& column, GroupBy& levels) {
  levels.collator = TextOrder(ccx);
  ReadLimits(ccx.header, levels);
  levels.options = ReadLevelOptions(ccx.header);
  RETURN_IF_FAILED(levels.Add(ccx, ccx.work, column));
  levels.orders.front() = OrderOf(ccx, levels);
  return {};
}

// Adds rows to levels as they are told to other processes.
class LevelCounter {
 public:
  LevelCounter(const GroupBy& levels, LevelCounts& itsCounts) : keys(levels.keys), counts(itsCounts) {}

  const Levels& Column() const { return keys.Column(0); }
  std::uint32_t Find(const std::string& level) {
    std::span bytes = std::as_bytes(std::span(level));
    return keys.Load(bytes);
  }
  void Add(std::uint32_t level, double rows) {
    auto& [partKeys, parts] = counts.partitions[keys.PartitionOf(level, counts.partitions.size())];
    const std::uint32_t mine = partKeys.Take(keys, level);
    parts.Grow(partKeys.Size());
    parts[mine].rows += rows;
  }

 private:
  GroupKeys keys;
  LevelCounts& counts;
};

// Of the rows that the request selects, or only of those in the groups that it has chosen.
Status CountRows(RequestContext& ccx, GroupBy& groups, GroupBy& levels, LevelCounts& found) {
  if (!groups.chosen) return ScanGroups(ccx, levels, PartPerGroup<RowCount>(), found);
  RETURN_IF_FAILED(Agreed(ccx, [&] { return groups.Add(ccx, ccx.work, levels.columns.front()); }));
  groups.mergeLimit = levels.mergeLimit;
  groups.limit = GroupBy().limit;
  LevelCounts inGroups;
  RETURN_IF_FAILED(ScanGroups(ccx, groups, PartPerGroup<RowCount>(), inGroups));
  levels.keys.front() = groups.keys.back();  // which may be bins by now
  return Agreed(ccx, [&] {
    found = LevelCounts(levels.keys, {}, 1);
    LevelCounter counter(levels, found);
    for (const auto& [keys, parts] : inGroups.partitions) {
      const Levels& column = keys.Column(groups.givenKeys);
      for (std::uint32_t group = 0; group < keys.Size(); ++group) {
        const std::uint32_t level = keys.Level(group, groups.givenKeys);
        counter.Add(counter.Find(std::string(column.Identity(level)).append(column.Raw(level))),
                    parts[group].rows);
      }
    }
    return levels.IsTooMany(found.Size()) ? ZOLT_W_GROUP_LIMIT : Status();
  });
}

// In all rows that the client may see.
Status FindAllLevels(RequestContext& ccx, const qjVar& column, std::shared_ptr<const CountedLevels>& levels) {
  Work all = ccx.work;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return ChooseRows(ccx, all, {}); }));
  return FindLevels(ccx, all, column, levels);
}

// Adds those that aren't there.
void AddLevels(const RequestContext& ccx, const CountedLevels& levels, const GroupBy& groupBy,
               bool areCounted, LevelCounts& found) {
  LevelCounter counter(groupBy, found);
  const Levels& column = counter.Column();
  for (std::size_t i = 0; i < levels.rows.size(); ++i) {
    const double rows = areCounted ? levels.rows[i] : 0;
    if (rows == 0 && Flags(ccx) & flag::withoutEmpty) continue;
    const std::uint32_t level =
        counter.Find(levels.Texts().substr(i * column.Width(), column.IdentityLength()) +
                     levels.values.substr(i * column.RawLength(), column.RawLength()));
    if (groupBy.keys.front().keepsMissing || !column.IsMissingLevel(level)) counter.Add(level, rows);
  }
}

// Levels that no selected row has are shown, too, unless the client doesn't want such.
Status CountLevelled(RequestContext& ccx, GroupBy& groups, GroupBy& levels, CountedLevels& frequencies) {
  levels.mergeLimit = 0;
  levels.limit = GroupBy().limit;
  std::shared_ptr<const CountedLevels> all;
  RETURN_IF_FAILED(FindAllLevels(ccx, *levels.columns.front().column, all));
  LevelCounts found(levels.keys, {}, 1);
  const bool isSelected = !ccx.work.where.empty() || groups.chosen;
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
  const bool isLevelled = IsLevelled(column) && !(Flags2(ccx) & flag2::textsByLocale);
  if (isLevelled) return CountLevelled(ccx, groups, levels, frequencies);  // and never bins
  RETURN_IF_FAILED(CountRows(ccx, groups, levels, found));
  return Agreed(ccx, [&] {
    if (levels.keys.front().bins) return ListBins(ccx, levels, found, frequencies), Status();
    return CollectLevels(found, levels.orders.front(), TablesOf(ccx).Limit(), frequencies);
  });
}

Status CountAll(RequestContext& ccx, Parameters<FrequencyQuestion>& question,
                std::vector<CountedLevels>& all) {
  RETURN_IF_FAILED(question.Read());
  for (const FormattedColumn& column : question.columns) {
    RETURN_IF_FAILED(Count(ccx, column, all.emplace_back()));
  }
  return {};
}

}  // namespace

Status Frequency(RequestContext& ccx) {
  Parameters<FrequencyQuestion> question(ccx);
  std::vector<CountedLevels> all;
  const Status status = Answer(ccx, CountAll(ccx, question, all), all);
  for (std::size_t i = 0; i < all.size(); ++i) WriteLevels(ccx.client, question.columns[i], all[i]);
  return status;
}

}  // namespace zolt
