// Counts the partitions that contain each group, and sums the numbers of distinct values over them.
#include <algorithm>
#include <array>
#include <optional>

#include "actions/groups/wire.h"
#include "groups/distinct_counts.h"
#include "request/parameters.h"
#include "request/wire.h"
#include "results/groups/result_table.h"
#include "results/layout.h"
#include "results/table_reply.h"
#include "tables/partitions.h"

namespace zolt {
namespace {

struct PartDistinctQuery : QJPLIM_PART_DISTINCT_PARMS {
  std::vector<const qjVar*> columns;

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_PART_DISTINCT_PARMS>(*this);
    if (varNameChars != 0) list.Columns(columns, varNameChars, varNameCount);
  }
};

struct PartDistinctResult {
  qjVar partition;  // represents the partitions in the list of columns
  std::vector<const qjVar*> counted;
  std::vector<ValueLocation> places;
  double limit = 0;  // for distinct values; 0: none
  bool tellsLimit = false;
  GroupBy groupBy;
  DistinctGroups groups;
  TableReply tables;

  double CountOf(const ValueCounts& counts) const {
    return limit > 0 ? std::min(counts.distinct, limit) : counts.distinct;
  }
  int IsCut(const ValueCounts& counts) const { return limit > 0 && counts.distinct >= limit; }
};

// Without keys there is one group, even without rows.
void AddOnlyGroup(DistinctGroups& groups) {
  auto& [keys, states] = groups.partitions.front();
  if (keys.Size() > 0) return;
  std::span<const std::byte> none;
  (void)keys.Load(none);
  states.Grow(keys.Size());
}

QJTable MakeResult(const RequestContext& ccx, const PartDistinctResult& result) {
  QJTable table = MakeQJTab(ccx, U"PartDistinct");
  std::vector<cDesc> columns;
  for (std::size_t i = 0; i < result.groupBy.keys.size(); ++i) {
    columns.push_back(
        {result.groupBy.columns[i].column->name, CellType::Character, {}, result.groupBy.keys[i].width});
  }
  columns.insert(columns.end(), {{U"Column", CellType::Character}, {U"NDistinct"}, {U"NMiss"}});
  if (result.tellsLimit) columns.push_back({U"Trunc"});
  table.AddColumns(columns);
  for (const GroupPlace group : OrderGroups(result.groups, result.groupBy.orders)) {
    for (std::size_t i = 0; i < result.counted.size(); ++i) {
      const ValueCounts& counts = result.groups[group][i];
      for (std::size_t key = 0; key < result.groupBy.keys.size(); ++key) {
        table.Add(result.groups.Text(group, key));
      }
      table.Add(TextView(result.counted[i]->name));
      table.Add(result.CountOf(counts));
      table.Add(counts.missing);
      if (result.tellsLimit) table.Add(result.IsCut(counts));
      table.EndRow();
    }
  }
  return table;
}

Status Tabulate(RequestContext& ccx, PartDistinctResult& result) {
  RowLayout layout;
  AddKeyColumns(result.groupBy, layout);
  const std::vector<std::string> names = AddNameColumn(ccx, result.counted, layout);
  layout.AddNumVar(U"_N_");
  layout.AddNumVar(U"_NMiss_");
  if (result.tellsLimit) layout.AddNumVar(U"_Trunc_");
  const auto write = [&](GroupPlace group, GroupRows& rows) {
    for (std::size_t i = 0; i < names.size(); ++i) {
      const ValueCounts& counts = result.groups[group][i];
      RowWriter& row = rows.Add().Add(names[i]).Add(result.CountOf(counts)).Add(counts.missing);
      if (result.tellsLimit) row.Add(result.IsCut(counts));
    }
  };
  return MakeGroupTable(ccx, result.groupBy, result.groups.KeysForTable(), layout, write,
                        result.tables.stored.emplace_back());
}

Status ReadQuery(RequestContext& ccx, Parameters<PartDistinctQuery>& query, PartDistinctResult& result,
                 DistinctQuery& counted) {
  RETURN_IF_FAILED(query.Read());
  const std::vector<const qjVar*> partitionBy = PartitionColumns(*ccx.visible.table);
  if (!ccx.visible.table->partitions) {
    return ccx.journal->Report(ZOLT_E_TABLE_NOT_PARTITIONED, {TextView(ccx.visible.table->wideName)});
  }
  RETURN_IF_FAILED(CheckPartitionColumns(ccx));
  counted = {FormatColumns(query.columns, {}, false), FormatColumns(partitionBy, {}, true)};
  result.places = counted.Places();
  result.partition.name = partitionBy.size() == 1 ? partitionBy.front()->name : U"Partition";
  result.counted = query.columns;
  result.counted.insert(result.counted.begin(), &result.partition);
  result.tellsLimit = query.maxDistinct > 0;
  constexpr std::int64_t kHighest = std::numeric_limits<std::int32_t>::max();
  result.limit = static_cast<double>(result.tellsLimit ? std::min(query.maxDistinct, kHighest)
                                                       : std::max(ccx.header.subAction, 0));
  RETURN_IF_FAILED(ReadGroupBy(ccx, result.groupBy));
  result.groupBy.mergeLimit = 0;
  if (query.maxGroups > 0) result.groupBy.limit = query.maxGroups;
  return {};
}

Status Compute(RequestContext& ccx, Parameters<PartDistinctQuery>& query, PartDistinctResult& result) {
  DistinctQuery counted;
  RETURN_IF_FAILED(ReadQuery(ccx, query, result, counted));
  const bool isTable = WantsTable(ccx);
  RETURN_IF_FAILED(CountDistinct(ccx, ccx.visible, counted, result.places, result.groupBy, result.groups,
                                 isTable ? GroupsAt::Owners : GroupsAt::General));
  const bool hasOnlyGroup = ccx.Grid().Rank() == (isTable ? 0 : ccx.Grid().Size() - 1);
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    if (result.groupBy.keys.empty() && hasOnlyGroup) AddOnlyGroup(result.groups);
    if (!isTable) result.tables.tables.push_back(MakeResult(ccx, result));
    return Status();
  }));
  return isTable ? Tabulate(ccx, result) : Status();
}

}  // namespace

Status PartDistinct(RequestContext& ccx) {
  Parameters<PartDistinctQuery> query(ccx);
  PartDistinctResult result;
  const Status status = Compute(ccx, query, result);
  if (status == ZOLT_W_GROUP_LIMIT) (void)ccx.journal->Report(status, {result.groupBy.limit});
  return SendTableReply(ccx, status, result.tables, AfterFailure::Nothing);
}

}  // namespace zolt
