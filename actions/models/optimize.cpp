// Maximizes a function of the rows that the client has written as a program.
#include <algorithm>

#include "actions/models/optimization_query.h"
#include "engines/optimizer/by_partition.h"
#include "request/body.h"
#include "request/flags.h"
#include "request/grants.h"
#include "request/reply.h"
#include "request/tables.h"
#include "results/optimum_tables.h"
#include "results/send.h"
#include "scan/row_counts.h"
#include "scan/visible_rows.h"

namespace zolt {
namespace {

// Lists the keys of this process's partitions. If row permissions hide rows, partitions without visible rows
// are excluded.
Status OwnKeys(RequestContext& ccx, std::string& keys) {
  const ServerTable& table = *ccx.visible.table;
  VisibleTable granted = ccx.visible;
  RowSource rows;
  if (HidesRows(granted)) {
    RETURN_IF_FAILED(ChooseRows(ccx, granted, {}));
    RETURN_IF_FAILED(OpenVisibleRows(ccx, granted, rows));
  }
  const std::vector<RowChunk> rowsOfPartitions = WholePartitions(table, *table.file);
  for (std::size_t i = 0; i < table.partitions->partitions.size(); ++i) {
    const bool isSeen = !HidesRows(granted) || FindLastRow(rows, rowsOfPartitions[i]) >= 0;
    if (isSeen) keys += table.partitions->partitions[i].key;
  }
  return {};
}

// In the order of their keys.
Status FindPartitions(RequestContext& ccx, std::vector<OwnedPartition>& partitions) {
  const PartitionIndex& index = *ccx.visible.table->partitions;
  std::string ownKeys;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return OwnKeys(ccx, ownKeys); }));
  for (int rank = 0; rank < ccx.Grid().Size(); ++rank) {
    std::string all = rank == ccx.Grid().Rank() ? ownKeys : std::string();
    BroadcastWhole(ccx.Grid(), rank, all);
    for (std::size_t i = 0; i < all.size(); i += index.keyLength)
      partitions.push_back({all.substr(i, index.keyLength), rank});
  }
  std::ranges::stable_sort(partitions, {}, &OwnedPartition::key);
  return {};
}

// A program that detects partition boundaries reads all partitions at once, unless the client requests a
// separate search for each.
bool WorksByPartition(const RequestContext& ccx, const ObjectiveProgram& objective) {
  if (!IsByGroup(ccx) || ccx.header.flags2 & (flag2::partitionKey | flag2::wholePartitions)) return false;
  return ccx.header.flags & flag::byPartition || !objective.readsPartitions;
}

Status CheckGroups(RequestContext& ccx) {
  const ServerTable& table = *ccx.visible.table;
  if (!table.partitions) return ccx.journal->Report(ZOLT_E_TABLE_NOT_PARTITIONED, {TextView(table.wideName)});
  TextView names = ccx.body.groupNames;
  const std::vector<const qjVar*> columns = PartitionColumns(table);
  while (!names.empty()) {
    const TextView name = TakeName(names);
    const auto hasName = [&](const qjVar* column) { return IsSameName(column->name, name); };
    if (!name.empty() && std::ranges::none_of(columns, hasName)) {
      ccx.journal->Message(StatusLevel::Error,
                           U"The table must be partitioned by all grouping columns. Partition a copy: zolt "
                           U"copy TABLE --by COLUMNS --into NEW");
      return ZOLT_E_INVALID_OPTION;
    }
  }
  return CheckPartitionColumns(ccx);
}

OptimumReport ReportOf(const OptimizationQuery& query, const OptimizationPlan& plan) {
  OptimumReport report;
  for (const ProgramSymbol* const symbol : plan.objective.parameters)
    report.parameters.push_back(symbol->name);
  for (const auto& constraint : query.constraints) report.constraints.push_back(constraint.Text());
  report.technique = query.technique;
  report.limits = {plan.limits, plan.seconds};
  report.alpha = query.alpha;
  report.hasHistory = query.Has(query.kHistory);
  return report;
}

void BeginReply(RequestContext& ccx, const OptimizationQuery& query, std::size_t results,
                std::size_t keyLength) {
  SendRCAndMessages(ccx, {});
  ccx.client.Write(std::array<std::int32_t, 4>{1, static_cast<std::int32_t>(results), query.TableCount(),
                                               static_cast<std::int32_t>(keyLength)});
}

void SendResult(RequestContext& ccx, const OptimizationQuery& query, const std::string& key,
                std::span<const QJTable> tables) {
  ccx.client.WriteBytes(key);
  for (std::size_t i = 0; i < static_cast<std::size_t>(query.TableCount()); ++i) {
    SendQJTabTable(ccx, i < tables.size() ? &tables[i] : nullptr);
  }
  (void)ccx.client.Flush();  // the next search detects a closed connection
}

Status RunAndReply(RequestContext& ccx, const OptimizationQuery& query, const OptimizationPlan& plan) {
  const OptimumReport report = ReportOf(query, plan);
  if (!WorksByPartition(ccx, plan.objective)) {
    std::string key;
    if (ccx.header.flags2 & flag2::partitionKey) {
      key = ccx.body.partitionKey;
      key.resize(ccx.visible.table->partitions->keyLength, ' ');
    }
    ObjectiveRows rows(ccx, plan.objective);
    RETURN_IF_FAILED(rows.Find(ccx.visible));
    std::optional<Optimum> found;
    RETURN_IF_FAILED(FindOptimum(ccx, plan, rows, found));
    std::vector<QJTable> tables;
    if (found) tables = MakeTables(ccx, key, report, *found);
    BeginReply(ccx, query, 1, key.size());
    SendResult(ccx, query, key, tables);
    return {};
  }
  RETURN_IF_FAILED(Agreed(ccx, [&] { return CheckGroups(ccx); }));
  std::vector<OwnedPartition> partitions;
  RETURN_IF_FAILED(FindPartitions(ccx, partitions));
  if (partitions.empty()) BeginReply(ccx, query, 0, 0);
  std::size_t sent = 0;
  const auto tell = [&](std::size_t, const std::optional<Optimum>& found) {
    const std::string& key = partitions[sent].key;
    std::vector<QJTable> tables;
    if (found) tables = MakeTables(ccx, key, report, *found);
    if (sent++ == 0) BeginReply(ccx, query, partitions.size(), key.size());
    SendResult(ccx, query, key, tables);
    return Status();
  };
  const Status status = FindOptima(ccx, plan, partitions, tell);
  // Once the client has results, empty ones signal the failure.
  for (; ccx.answered && sent < partitions.size(); ++sent) {
    SendResult(ccx, query, partitions[sent].key, {});
  }
  return status;
}

}  // namespace

// The results of each partition are sent before the next one is processed.
Status Optimize(RequestContext& ccx) {
  OptimizationQuery initial;
  initial.constraintCount = ccx.header.subAction;
  Parameters<OptimizationQuery> query(ccx, std::move(initial));
  RETURN_IF_FAILED(query.Read());
  if (!IsMissing(query.alpha) && !(query.alpha > 0 && query.alpha < 1)) query.alpha = 0.05;
  OptimizationPlan plan;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return query.MakePlan(ccx, plan); }));
  RETURN_IF_FAILED(RunAndReply(ccx, query, plan));
  return ccx.client.Flush();
}

}  // namespace zolt
