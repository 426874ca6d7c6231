// How many rows have each value of a column, as the column or the request shows its values.
#include <algorithm>
#include <cstring>

#include "actions/stats/actions.h"
#include "actions/stats/client_stats.h"
#include "host/api/missing.h"
#include "request/parameters.h"
#include "request/reply.h"
#include "request/tables.h"

namespace zolt {
namespace {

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
  if (ccx.header.flags & flag::levelsByValue) return order;
  const FormattedColumn& column = groupBy.columns.front();
  const bool isPlainNumber = column.column->type == qjVar::kNumeric && column.format.raw;
  order.byValue = ccx.header.flags2 & flag2::textsByLocale && isPlainNumber;
  return order;
}

// Bins are levels whether they have rows or not, unless the client doesn't want such.
void ListBins(const RequestContext& ccx, const GroupBy& groupBy, const Groups<PartPerGroup<RowCount>>& found,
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
    if (rows == 0 && ccx.header.flags & flag::withoutEmpty) return;
    frequencies.Add(rows, {reinterpret_cast<const char*>(&value), sizeof value}, all.Text(level));
  };
  const bool isDescending = ccx.header.flags & flag::levelsDescending;
  if (missing > 0 && !isDescending) add(kMissing, missing, kMissing);
  for (std::size_t i = 0; i < counts.size(); ++i) {
    const std::size_t bin = isDescending ? counts.size() - 1 - i : i;
    add(static_cast<double>(bin), counts[bin], key.bins->Anchor(static_cast<std::int64_t>(bin)));
  }
  if (missing > 0 && isDescending) add(kMissing, missing, kMissing);
}

// The limits of a request's groups are those of a column's levels.
Status GroupByLevels(RequestContext& ccx, const FormattedColumn& column, GroupBy& groupBy) {
  RETURN_IF_FAILED(ReadGroupBy(ccx, groupBy));
  groupBy.columns.clear();
  groupBy.keys.clear();
  groupBy.orders.clear();
  return groupBy.Add(ccx, column);
}

// Class columns in their own format have the levels that the table keeps, and never bins.
bool IsLevelled(const RequestContext& ccx, const FormattedColumn& column) {
  const auto& [variable, format] = column;
  const bool isOwn =
      format.name == variable->format && format.w == variable->formatW && format.d == variable->formatD;
  return variable->measure == 1 && isOwn && !(ccx.header.flags2 & flag2::textsByLocale);
}

// In all rows that the client may see.
Status FindAllLevels(RequestContext& ccx, const qjVar& column, std::shared_ptr<const CountedLevels>& levels) {
  const Work selected = ccx.work;
  Status status = Agreed(ccx, [&] { return ChooseRows(ccx, ccx.work, {}); });
  if (status.Ok()) status = FindLevels(ccx, column, levels);
  ccx.work = selected;
  return status;
}

// Adds those that aren't there.
void AddLevels(const RequestContext& ccx, const CountedLevels& levels, const GroupBy& groupBy,
               bool areCounted, Groups<PartPerGroup<RowCount>>& found) {
  GroupKeys keys(groupBy.keys);
  const Levels& column = keys.Column(0);
  for (std::size_t i = 0; i < levels.rows.size(); ++i) {
    const double rows = areCounted ? levels.rows[i] : 0;
    if (rows == 0 && ccx.header.flags & flag::withoutEmpty) continue;
    const std::string level = levels.Texts().substr(i * column.Width(), column.IdentityLength()) +
                              levels.values.substr(i * column.RawLength(), column.RawLength());
    std::span bytes = std::as_bytes(std::span(level));
    const std::uint32_t group = keys.Load(bytes);
    if (!groupBy.keys.front().keepsMissing && column.IsMissingLevel(group)) continue;
    auto& [partKeys, parts] = found.partitions[keys.PartitionOf(group, found.partitions.size())];
    const std::uint32_t mine = partKeys.Take(keys, group);
    parts.Grow(partKeys.Size());
    parts[mine].rows += rows;
  }
}

// Levels that no selected row has are shown, too, unless the client doesn't want such.
Status CountLevelled(RequestContext& ccx, const qjVar& column, GroupBy& groupBy, CountedLevels& frequencies) {
  groupBy.mergeLimit = 0;
  groupBy.limit = GroupBy().limit;
  std::shared_ptr<const CountedLevels> levels;
  RETURN_IF_FAILED(FindAllLevels(ccx, column, levels));
  Groups<PartPerGroup<RowCount>> found(groupBy.keys, {}, 1);
  const bool isSelected = !ccx.work.where.empty();
  if (isSelected) RETURN_IF_FAILED(ScanGroups(ccx, groupBy, PartPerGroup<RowCount>(), found));
  return Agreed(ccx, [&] {
    AddLevels(ccx, *levels, groupBy, !isSelected, found);
    return CollectLevels(found, groupBy.orders.front(), TablesOf(ccx).Limit(), frequencies);
  });
}

Status Count(RequestContext& ccx, const FormattedColumn& column, CountedLevels& frequencies) {
  GroupBy groupBy;
  Groups<PartPerGroup<RowCount>> found;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return GroupByLevels(ccx, column, groupBy); }));
  groupBy.orders.front() = OrderOf(ccx, groupBy);
  if (IsLevelled(ccx, column)) return CountLevelled(ccx, *column.column, groupBy, frequencies);
  RETURN_IF_FAILED(ScanGroups(ccx, groupBy, PartPerGroup<RowCount>(), found));
  return Agreed(ccx, [&] {
    if (groupBy.keys.front().bins) return ListBins(ccx, groupBy, found, frequencies), Status();
    return CollectLevels(found, groupBy.orders.front(), TablesOf(ccx).Limit(), frequencies);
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
  const Status status = Answer(ccx, CountAll(ccx, question, all));
  if (status.Failed()) all.clear();
  ccx.client.Write(static_cast<std::int32_t>(all.size()));
  for (std::size_t i = 0; i < all.size(); ++i) WriteLevels(ccx.client, question.columns[i], all[i]);
  return status;
}

}  // namespace zolt
