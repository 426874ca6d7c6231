#include "server/fast_path/fast_path.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "actions/models/wire.h"
#include "engines/clusters/k_means.h"
#include "engines/clusters/wire.h"
#include "request/action.h"
#include "request/action_codes.h"
#include "request/body.h"
#include "request/flags.h"
#include "request/request_state.h"
#include "request/source_keys.h"
#include "request/tables.h"
#include "request/temporary.h"
#include "runtime/process/clock.h"
#include "server/fast_path/local_tables.h"
#include "server/fast_path/worker_tasks.h"
#include "server/replicas/table_copy.h"
#include "tables/columns/computed.h"

namespace zolt {
namespace {

// Whether the options of the request allow an answer of the General alone. Tables of groups, for example,
// have partitions, which only all processes together can create.
bool HasLocalResult(const RequestContext& ccx) {
  constexpr std::uint32_t kMore = flag2::debugTable | flag2::groupBySpecification;
  if (ccx.header.flags2 & kMore) return false;
  if (ccx.action->effort != Action::Effort::Model)
    return !WantsTable(ccx) && !(ccx.header.flags2 & flag2::multiTable);
  return !WantsTable(ccx) || (!IsByGroup(ccx) && ccx.action->result == TableResult::Always);
}

// Finds further tables, such as a model to continue or to score with. Returns false unless this process has
// created all of them.
bool FindFurtherTables(RequestContext& ccx, std::vector<VisibleTable>& further) {
  for (std::size_t i = 0; ccx.body.tables && i < ccx.body.tables->names.size(); ++i) {
    const SharedTable table = ccx.instance.Data<LocalTables>().Find(ccx.body.tables->names[i]);
    if (!table) return false;
    further.push_back(
        {.where = {}, .clause = {}, .table = table, .file = table->file, .grant = {}, .computed = {}});
  }
  return true;
}

bool IsDrop(const RequestContext& ccx) { return ccx.header.action == action::dropTable; }

template <typename Record>
Status ReadAhead(ClientLink& client, Record& record, std::vector<std::byte>& copy) {
  RETURN_IF_FAILED(client.Read(record));
  const auto bytes = std::as_bytes(std::span(&record, 1));
  copy.assign(bytes.begin(), bytes.end());
  return {};
}

// Whether each process computes its own part of the result.
bool DependsOnDistribution(const ClusterParms& clusters) {
  if (clusters.method == clusters.kMeans) return clusters.initType == KMeansRules::kRuns;
  return clusters.method == clusters.kGroups || clusters.groupMaxDistance > 0 ||
         clusters.groupResolutionLevel > 0;
}

// Whether the first record of the parameters requests something that needs all processes: a stored model, for
// example, belongs to a row and is stored in the process that has the row. `record` receives the data that
// was read.
Status NeedsAllProcesses(RequestContext& ccx, std::vector<std::byte>& record, bool& needs) {
  if (ccx.header.action == action::fitModel) {
    QJPLIM_FITMODEL_PARMS fit;
    RETURN_IF_FAILED(ReadAhead(ccx.client, fit, record));
    needs = fit.fitModelFlags & fit.kStore;
  } else if (ccx.header.action == action::cluster) {
    ClusterParms clusters;
    RETURN_IF_FAILED(ReadAhead(ccx.client, clusters, record));
    needs = DependsOnDistribution(clusters);
  }
  return {};
}

// Whether every process knows the result, however large the table is.
bool NeedsNoRows(const RequestContext& ccx) {
  const bool seesAll = ccx.visible.where.empty() && !ccx.visible.grant;
  return ccx.header.action == action::columnInfo || (ccx.header.action == action::numRows && seesAll);
}

// A program that carries values from row to row starts again in each process and can use the number of the
// process, so its values depend on where the rows are stored.
bool DependsOnProcesses(const std::shared_ptr<const ComputedColumns>& columns) {
  return columns && columns->program->NeedsRowOrder();
}

}  // namespace

SharedTable FindLocalTable(RequestContext& ccx, bool& isWanted) {
  isWanted = false;
  const SharedTable table = ccx.visible.table;
  if (ccx.instance.role != Role::General || !table || !HasLocalResult(ccx)) return nullptr;
  TableCopies& tables = ccx.instance.Data<TableCopies>();
  const bool isSmall = ccx.action->use == TableUse::Read && ccx.action->effort != Action::Effort::Any;
  if (table->isTemporary && tables.mostBytes > 0 && (isSmall || IsDrop(ccx))) {
    return ccx.instance.Data<LocalTables>().Find(table->name);
  }
  if (!isSmall || table->partitions || !CanBeCopied(*table) || !CopyGivesSameResult(ccx)) return nullptr;
  if (tables.mostBytes > 0 && NeedsNoRows(ccx)) return table;
  if (DependsOnProcesses(table->computed)) return nullptr;
  const double bytes =
      static_cast<double>(table->file->liveRows) * static_cast<double>(table->file->RowLength());
  if (bytes >= static_cast<double>(tables.mostBytes)) return nullptr;
  return tables.Find(table, ccx.action->effort == Action::Effort::Model, isWanted);
}

std::optional<Status> AnswerLocally(RequestContext& ccx, const SharedTable& table,
                                    std::vector<std::byte>& readAhead) {
  std::vector<VisibleTable> further;
  if (!FindFurtherTables(ccx, further)) return {};
  LocalTables& localTables = ccx.instance.Data<LocalTables>();
  const RequestState original = MutableStateOf(ccx);
  ccx.started = std::chrono::steady_clock::now();
  // The copy has no keys for tables that are derived from it.
  ccx.sources.push_back(KeysToRead(*ccx.visible.table));
  RETURN_IF_FAILED(UseTableState(ccx, table));
  if (DependsOnProcesses(ccx.visible.computed)) {
    MutableStateOf(ccx) = original;
    return {};
  }
  ccx.client.Write(std::int32_t{0});
  bool needsAllProcesses = false;
  RETURN_IF_FAILED(NeedsAllProcesses(ccx, readAhead, needsAllProcesses));
  if (needsAllProcesses || (IsDrop(ccx) && !localTables.Drop(*table))) {
    MutableStateOf(ccx) = original;
    MutableStateOf(ccx).mayContinue = true;
    return {};
  }
  (void)ccx.client.TakeRecord();
  ccx.client.Replay(std::exchange(readAhead, {}));
  table->identity->lastUsed = SteadyTime();
  for (const VisibleTable& each : further) ccx.sources.push_back(KeysToRead(*each.table));
  ccx.furtherTables = std::move(further);
  const Status status = ccx.action->run(ccx);
  if (localTables.AreMany()) PublishLocalTables(ccx);
  return status;
}

SharedTable CopySmallTable(RequestContext& ccx) {
  std::vector<std::byte> rows;
  if (FetchRows(ccx, rows).Failed()) return nullptr;
  return ccx.instance.Data<TableCopies>().Add(ccx.visible.table, rows);
}

}  // namespace zolt
