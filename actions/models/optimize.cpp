// Finds where a function of the rows, which a client has written as a program, is as large as it can be.
#include <algorithm>

#include "actions/models/actions.h"
#include "actions/models/optimize_question.h"
#include "request/body.h"
#include "request/flags.h"
#include "request/grants.h"
#include "request/reply.h"
#include "request/tables.h"
#include "results/optimum_tables.h"
#include "results/send.h"
#include "scan/computed.h"
#include "scan/seen_rows.h"

namespace zolt {
namespace {

// Of this process. Who may not see all rows knows no partition by its hidden ones alone.
Status OwnKeys(RequestContext& ccx, std::string& keys) {
  const ServerTable& table = *ccx.work.table;
  Work granted = ccx.work;
  RowSource rows;
  if (HidesRows(granted)) {
    RETURN_IF_FAILED(ChooseRows(ccx, granted, {}));
    RETURN_IF_FAILED(FindRows(ccx, granted, rows));
  }
  const std::vector<Share> shares = WholePartitions(table, *table.file);
  for (std::size_t i = 0; i < table.partitions->partitions.size(); ++i) {
    const bool isSeen = !HidesRows(granted) || FindLastRow(rows, shares[i]) >= 0;
    if (isSeen) keys += table.partitions->partitions[i].key;
  }
  return {};
}

Status PartitionKeys(RequestContext& ccx, std::vector<std::string>& keys) {
  const PartitionIndex& index = *ccx.work.table->partitions;
  std::string mine;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return OwnKeys(ccx, mine); }));
  for (int member = 0; member < ccx.Grid().Size(); ++member) {
    std::string all = member == ccx.Grid().Rank() ? mine : std::string();
    BroadcastWhole(ccx.Grid(), member, all);
    for (std::size_t i = 0; i < all.size(); i += index.keyLength)
      keys.push_back(all.substr(i, index.keyLength));
  }
  return {};
}

// A program that asks where partitions begin sees all of them, unless the client wants one after the other.
bool WorksByPartition(const RequestContext& ccx, const ObjectiveProgram& objective) {
  if (!IsByGroup(ccx) || ccx.header.flags2 & (flag2::partitionKey | flag2::wholePartitions)) return false;
  return ccx.header.flags & flag::byPartition || !objective.readsPartitions;
}

Status CheckGroups(RequestContext& ccx) {
  const ServerTable& table = *ccx.work.table;
  if (!table.partitions) return ccx.journal->Report(ZOLT_E_TABLE_NOT_PARTITIONED, {TextView(table.wideName)});
  TextView names = ccx.body.groupNames;
  const std::vector<const qjVar*> columns = PartitionColumns(table);
  while (!names.empty()) {
    const TextView name = TakeName(names);
    const auto isMeant = [&](const qjVar* column) { return IsSameName(column->name, name); };
    if (!name.empty() && std::ranges::none_of(columns, isMeant)) {
      ccx.journal->Message(StatusLevel::Error, U"Functions are optimised by the partitions of a table only.");
      return ZOLT_E_INVALID_OPTION;
    }
  }
  return CheckPartitionColumns(ccx);
}

OptimumReport ReportOf(const OptimizationQuestion& question, const OptimizationPlan& plan) {
  OptimumReport report;
  for (const ProgramSymbol* const symbol : plan.objective.parameters)
    report.parameters.push_back(symbol->name);
  for (const auto& constraint : question.constraints) report.constraints.push_back(constraint.Text());
  report.technique = question.technique;
  report.limits = {plan.limits, plan.seconds};
  report.alpha = question.alpha;
  report.hasHistory = question.Has(question.kHistory);
  return report;
}

void BeginReply(RequestContext& ccx, const OptimizationQuestion& question, std::size_t results,
                std::size_t keyLength) {
  SendRCAndMessages(ccx, {});
  ccx.client.Write(std::array<std::int32_t, 4>{1, static_cast<std::int32_t>(results), question.TableCount(),
                                               static_cast<std::int32_t>(keyLength)});
}

void SendResult(RequestContext& ccx, const OptimizationQuestion& question, const std::string& key,
                std::span<const QJTable> tables) {
  ccx.client.WriteBytes(key);
  for (std::size_t i = 0; i < static_cast<std::size_t>(question.TableCount()); ++i) {
    SendQJTabTable(ccx, i < tables.size() ? &tables[i] : nullptr);
  }
  (void)ccx.client.Flush();  // a client that has gone is for the next search to see
}

Status RunAndReply(RequestContext& ccx, const OptimizationQuestion& question, const OptimizationPlan& plan) {
  const OptimumReport report = ReportOf(question, plan);
  ObjectiveRows rows(ccx, plan.objective);
  const auto run = [&](const Work& work, const std::string& key, std::vector<QJTable>& tables) -> Status {
    RETURN_IF_FAILED(rows.Find(work));
    std::optional<Optimum> found;
    const Status status = FindOptimum(ccx, plan, rows, found);
    if (found) tables = MakeTables(ccx, key, report, *found);
    return status;
  };
  if (!WorksByPartition(ccx, plan.objective)) {
    std::string key;
    if (ccx.header.flags2 & flag2::partitionKey) {
      key = ccx.body.partitionKey;
      key.resize(ccx.work.table->partitions->keyLength, ' ');
    }
    std::vector<QJTable> tables;
    RETURN_IF_FAILED(run(ccx.work, key, tables));
    BeginReply(ccx, question, 1, key.size());
    SendResult(ccx, question, key, tables);
    return {};
  }
  RETURN_IF_FAILED(Agreed(ccx, [&] { return CheckGroups(ccx); }));
  std::vector<std::string> keys;
  RETURN_IF_FAILED(PartitionKeys(ccx, keys));
  if (keys.empty()) BeginReply(ccx, question, 0, 0);
  Status status;
  for (const std::string& key : keys) {
    std::vector<QJTable> tables;
    if (status.Ok()) {
      Work work = ccx.work;
      work.file = RowsOf(work.table->partitions->Find(key), *work.table->file);
      work.partitionKey = key;
      status = run(work, key, tables);
      if (status == ZOLT_E_NO_START_POINT) status = {};  // the others may have what this one hasn't
    }
    // Once the client has results, those that are missing tell it of a failure.
    if (!ccx.answered) {
      RETURN_IF_FAILED(status);
      BeginReply(ccx, question, keys.size(), key.size());
    }
    SendResult(ccx, question, key, tables);
  }
  return status;
}

}  // namespace

// The results of each partition reach the client before the next one is looked at.
Status Optimize(RequestContext& ccx) {
  OptimizationQuestion known;
  known.constraintCount = ccx.header.subAction;
  Parameters<OptimizationQuestion> question(ccx, std::move(known));
  RETURN_IF_FAILED(question.Read());
  if (!IsMissing(question.alpha) && !(question.alpha > 0 && question.alpha < 1)) question.alpha = 0.05;
  OptimizationPlan plan;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return question.MakePlan(ccx, plan); }));
  RETURN_IF_FAILED(RunAndReply(ccx, question, plan));
  return ccx.client.Flush();
}

}  // namespace zolt
