// Counts the partitions that contain each group, and sums the numbers of distinct values over them.
#include <algorithm>
#include <array>
#include <optional>

#include "actions/groups/wire.h"
#include "groups/distinct.h"
#include "groups/result_table.h"
#include "request/parameters.h"
#include "request/wire.h"
#include "results/answer.h"
#include "results/layout.h"
#include "tables/partitions.h"

namespace zolt {
namespace {

struct PartDistinctQuestion : QJPLIM_PART_DISTINCT_PARMS {
  std::vector<const qjVar*> columns;

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_PART_DISTINCT_PARMS>(*this);
    if (varNameChars != 0) list.Columns(columns, varNameChars, varNameCount);
  }
};

struct PartDistinctAnswer {
  qjVar partition;  // represents the partitions in the list of columns
  std::vector<const qjVar*> counted;
  std::vector<ValuePlace> places;
  double limit = 0;  // for distinct values; 0: none
  bool tellsLimit = false;
  GroupBy groupBy;
  DistinctGroups groups;
  TableAnswer tables;

  double CountOf(const ValueCounts& counts) const {
    return limit > 0 ? std::min(counts.distinct, limit) : counts.distinct;
  }
  int IsCut(const ValueCounts& counts) const { return limit > 0 && counts.distinct >= limit; }
};

// Without keys there is one group, even without rows.
void AddOnlyGroup(DistinctGroups& groups) {
  auto& [keys, parts] = groups.partitions.front();
  if (keys.Size() > 0) return;
  std::span<const std::byte> none;
  (void)keys.Load(none);
  parts.Grow(keys.Size());
}

QJTable MakeResult(const RequestContext& ccx, const PartDistinctAnswer& answer) {
  QJTable table = MakeQJTab(ccx, U"PartDistinct");
  std::vector<cDesc> columns;
  for (std::size_t i = 0; i < answer.groupBy.keys.size(); ++i) {
    columns.push_back(
        {answer.groupBy.columns[i].column->name, CellType::Character, {}, answer.groupBy.keys[i].width});
  }
  columns.insert(columns.end(), {{U"Column", CellType::Character}, {U"NDistinct"}, {U"NMiss"}});
  if (answer.tellsLimit) columns.push_back({U"Trunc"});
  table.AddColumns(columns);
  for (const GroupPlace group : OrderGroups(answer.groups, answer.groupBy.orders)) {
    for (std::size_t i = 0; i < answer.counted.size(); ++i) {
      const ValueCounts& counts = answer.groups[group][i];
      for (std::size_t key = 0; key < answer.groupBy.keys.size(); ++key) {
        table.Add(answer.groups.Text(group, key));
      }
      table.Add(TextView(answer.counted[i]->name));
      table.Add(answer.CountOf(counts));
      table.Add(counts.missing);
      if (answer.tellsLimit) table.Add(answer.IsCut(counts));
      table.EndRow();
    }
  }
  return table;
}

Status Tabulate(RequestContext& ccx, PartDistinctAnswer& answer) {
  RowLayout layout;
  AddKeyColumns(answer.groupBy, layout);
  const std::vector<std::string> names = AddNameColumn(ccx, answer.counted, layout);
  layout.AddNumVar(U"_N_");
  layout.AddNumVar(U"_NMiss_");
  if (answer.tellsLimit) layout.AddNumVar(U"_Trunc_");
  const auto write = [&](GroupPlace group, GroupRows& rows) {
    for (std::size_t i = 0; i < names.size(); ++i) {
      const ValueCounts& counts = answer.groups[group][i];
      RowWriter& row = rows.Add().Add(names[i]).Add(answer.CountOf(counts)).Add(counts.missing);
      if (answer.tellsLimit) row.Add(answer.IsCut(counts));
    }
  };
  return MakeGroupTable(ccx, answer.groupBy, answer.groups.KeysForTable(), layout, write,
                        answer.tables.kept.emplace_back());
}

Status ReadQuestion(RequestContext& ccx, Parameters<PartDistinctQuestion>& question,
                    PartDistinctAnswer& answer, DistinctQuestion& counted) {
  RETURN_IF_FAILED(question.Read());
  const std::vector<const qjVar*> partitionBy = PartitionColumns(*ccx.work.table);
  if (!ccx.work.table->partitions) {
    return ccx.journal->Report(ZOLT_E_TABLE_NOT_PARTITIONED, {TextView(ccx.work.table->wideName)});
  }
  RETURN_IF_FAILED(CheckPartitionColumns(ccx));
  counted = {FormatColumns(question.columns, {}, false), FormatColumns(partitionBy, {}, true)};
  answer.places = counted.Places();
  answer.partition.name = partitionBy.size() == 1 ? partitionBy.front()->name : U"Partition";
  answer.counted = question.columns;
  answer.counted.insert(answer.counted.begin(), &answer.partition);
  answer.tellsLimit = question.maxDistinct > 0;
  constexpr std::int64_t kHighest = std::numeric_limits<std::int32_t>::max();
  answer.limit = static_cast<double>(answer.tellsLimit ? std::min(question.maxDistinct, kHighest)
                                                       : std::max(ccx.header.subAction, 0));
  RETURN_IF_FAILED(ReadGroupBy(ccx, answer.groupBy));
  answer.groupBy.mergeLimit = 0;
  if (question.maxGroups > 0) answer.groupBy.limit = question.maxGroups;
  return {};
}

Status Compute(RequestContext& ccx, Parameters<PartDistinctQuestion>& question, PartDistinctAnswer& answer) {
  DistinctQuestion counted;
  RETURN_IF_FAILED(ReadQuestion(ccx, question, answer, counted));
  const bool isTable = WantsTable(ccx);
  RETURN_IF_FAILED(CountDistinct(ccx, ccx.work, counted, answer.places, answer.groupBy, answer.groups,
                                 isTable ? GroupsAt::TheirOwner : GroupsAt::General));
  const bool hasOnlyGroup = ccx.Grid().Rank() == (isTable ? 0 : ccx.Grid().Size() - 1);
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    if (answer.groupBy.keys.empty() && hasOnlyGroup) AddOnlyGroup(answer.groups);
    if (!isTable) answer.tables.tables.push_back(MakeResult(ccx, answer));
    return Status();
  }));
  return isTable ? Tabulate(ccx, answer) : Status();
}

}  // namespace

Status PartDistinct(RequestContext& ccx) {
  Parameters<PartDistinctQuestion> question(ccx);
  PartDistinctAnswer answer;
  const Status status = Compute(ccx, question, answer);
  if (status == ZOLT_W_GROUP_LIMIT) (void)ccx.journal->Report(status, {answer.groupBy.limit});
  return SendAnswer(ccx, status, answer.tables, AfterFailure::Nothing);
}

}  // namespace zolt
