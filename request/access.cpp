#include "request/access.h"

#include <algorithm>
#include <array>

#include "request/action.h"
#include "request/action_codes.h"
#include "request/authentication.h"
#include "request/columns.h"
#include "request/flags.h"
#include "request/formulas.h"
#include "request/grants.h"
#include "request/local_tables.h"
#include "request/replace.h"
#include "request/replicas.h"
#include "request/request_state.h"
#include "request/signature.h"
#include "request/snapshot.h"
#include "request/source_keys.h"
#include "request/statistics_tables.h"
#include "request/table_keys.h"
#include "request/tables.h"

namespace zolt {
namespace {

constexpr std::uint32_t kAllTablesSigned = 0x2000000;  // in flags, beside isSigned

Status CheckResult(const RequestContext& ccx, TableResult result) {
  const bool isTable = result == TableResult::Always || (result == TableResult::OfGroups && IsByGroup(ccx));
  return isTable || !(ccx.header.flags2 & flag2::resultAsTable) ? Status() : ZOLT_E_NO_RESULT_TO_TABLE;
}

// The tables about the server are read-only: for other uses they don't exist.
bool IsStatistics(std::string_view name, TableUse use) {
  const bool isRead = use == TableUse::Look || use == TableUse::Read || use == TableUse::Test;
  return IsAboutServer(name) && isRead;
}

// Whether any client may send this request to a table about the server. It must have no effect but its reply:
// no file, no table and no program of the client, and no groups, which may be many and need memory for each.
bool IsOpenToAll(const RequestContext& ccx, TableUse use) {
  constexpr std::uint32_t kMore = flag2::resultAsTable | flag2::debugTable | flag2::multiTable;
  if (use != TableUse::Read) return true;
  const bool wantsMore =
      ccx.header.flags & flag::computedColumns || ccx.header.flags2 & kMore || ccx.header.groupLength != 0;
  return ccx.action->isPlain && !wantsMore;
}

// Whether the result reveals something about the rows: by the number of rows that a clause selects, or by
// what a program reports.
bool RevealsRows(const RequestContext& ccx) {
  const bool choosesRows = !ccx.visible.where.empty() || ccx.header.flags2 & flag2::partitionKey;
  return choosesRows || ccx.body.columns || ccx.action->countsRows;
}

const ProtectionEntry& RightFor(RequestContext& ccx, TableUse use) {
  static const ProtectionEntry open;
  // Requests between the servers of a grid require the keys of these servers, regardless of the table.
  if (ccx.header.flags & flag::fromReplica) return KeyOfReplica(ccx);
  if (IsStatistics(ccx.header.TableName(), use)) {
    return IsOpenToAll(ccx, use) ? open : ccx.instance.protection[InstanceState::kAddTables];
  }
  if (ccx.action->right) return ccx.action->right(ccx);
  const ServerTable& table = *ccx.visible.table;
  const std::int32_t asked = ccx.header.subAction;
  switch (use) {
    case TableUse::None:
    case TableUse::Look:
    case TableUse::Create:
    case TableUse::Upload: return open;
    case TableUse::Read: return RightTo(table, TableRight::Read);
    case TableUse::Modify:
    case TableUse::Manage: return RightTo(table, TableRight::Change);
    case TableUse::Change:
    case TableUse::Publish:
      return RevealsRows(ccx) ? RightToReadAndChange(ccx, table) : RightTo(table, TableRight::Change);
    case TableUse::Test:
      return RightTo(table, asked == 1   ? TableRight::Read
                            : asked == 2 ? TableRight::Execute
                                         : TableRight::Change);
    case TableUse::Administer: return ccx.instance.protection[InstanceState::kAdministration];
  }
  return RightTo(table, TableRight::Change);
}

Status AskForRight(RequestContext& ccx, const ProtectionEntry& right) {
  if (!(ccx.header.flags & flag::isSigned)) return AskForKey(ccx, right);
  // The grant has been verified already, so any reply is accepted.
  const Status status = AskForKey(ccx, {});
  return status.Ok() || status == ZOLT_E_NOT_AUTHORIZED ? CheckGrant(ccx) : status;
}

// The client proved its right to a table that has been replaced since. Our own client can prove its right to
// the new one.
Status ChallengeAgain(RequestContext& ccx, TableUse use) {
  const bool canAsk = IsOurClient(ccx) && !(ccx.header.flags & flag::isSigned) &&
                      !MutableStateOf(ccx).mayContinue && ccx.instance.TalksToClients();
  return canAsk ? AskForFurtherKey(ccx, RightFor(ccx, use)) : ZOLT_E_TABLE_NOT_FOUND;
}

// The client has proved its right to `proved`. By now there may be another table or another state of it.
Status CheckIsOpen(RequestContext& ccx, const SharedTable& proved, TableUse use) {
  const ServerTable& table = *ccx.visible.table;
  if (!proved || proved.get() == &table) return {};
  RETURN_IF_FAILED(RefuseChanged(ccx, table));
  if (proved->identity != table.identity) return ChallengeAgain(ccx, use);
  return CheckProvedKey(ccx, RightFor(ccx, use), table.wideName);
}

// For a request that has exclusive access to its table. Collective.
Status CheckChange(RequestContext& ccx, const SharedTable& proved, TableUse use) {
  return Agreed(ccx, [&]() -> Status {
    // The client may have given up while another request was changing the table.
    RETURN_IF_FAILED(CheckForInterrupt(ccx));
    RETURN_IF_FAILED(CheckIsOpen(ccx, proved, use));
    const bool isGranted = ccx.header.flags & flag::isSigned;
    const bool mayRead = isGranted || !RevealsRows(ccx) || MayReadAndChange(ccx, *ccx.visible.table);
    return mayRead ? Status() : ZOLT_E_NOT_AUTHORIZED;
  });
}

// Requests that only read the columns get no rows.
std::shared_ptr<TableFile> VisibleRows(const RequestContext& ccx, const ServerTable& table) {
  return LooksAtColumns(ccx) ? RowsOf(nullptr, *table.file) : table.file;
}

Status CompileRequestColumns(RequestContext& ccx) {
  if (!ccx.body.columns) return {};
  const auto& [names, expression] = *ccx.body.columns;
  return AddTemporaryColumns(ccx, {names, expression});
}

// Applies the condition of the request itself. If it names an unknown column, other clients only know the
// status for invalid conditions.
Status ChooseRequestedRows(RequestContext& ccx, VisibleTable& visible) {
  const Status status = ChooseRows(ccx, visible, visible.where);
  return status == ZOLT_E_WHERE_UNKNOWN_VAR && !IsOurClient(ccx) ? ZOLT_E_WHERE_INVALID : status;
}

// A request with a partition key treats this partition as the whole table. Its rows are in a single process.
Status ChoosePartition(RequestContext& ccx) {
  const ServerTable& table = *ccx.visible.table;
  if (!table.partitions) {
    MutableStateOf(ccx).header.flags2 &= ~flag2::partitionKey;
    MutableStateOf(ccx).header.flags &= ~flag::byPartition;
  }
  const bool wantsOne = ccx.header.flags2 & flag2::partitionKey;
  if (wantsOne || ccx.header.flags & flag::byPartition) RETURN_IF_FAILED(CheckPartitionColumns(ccx));
  if (!wantsOne) return {};
  const Partition* const partition = table.partitions->Find(ccx.body.partitionKey);
  // For a limited grant, a missing partition must look like one without visible rows.
  if (ccx.Grid().Maximum(partition != nullptr) == 0 && !HidesRows(ccx.visible)) {
    const Text key = table.encoding->Decode(ccx.body.partitionKey);
    return ccx.journal->Report(ZOLT_E_PARTITION_NOT_FOUND, {TextView(table.wideName), TextView(key)});
  }
  MutableStateOf(ccx).visible.file = RowsOf(partition, *table.file);
  MutableStateOf(ccx).visible.partitionKey = ccx.body.partitionKey;
  FinishFile(ccx, *ccx.visible.file);
  return {};
}

Status BindTable(RequestContext& ccx, TableUse use, TableResult result) {
  const std::string_view name = ccx.header.TableName();
  VisibleTable& visible = MutableStateOf(ccx).visible;
  const SharedTable proved = visible.table;  // to which the client has proved its right
  // Undoing an action may have changed the rows.
  const bool needsRows = ccx.action->needsRows || use == TableUse::Change;
  if (IsStatistics(name, use)) {
    visible.table = MakeStatisticsTable(ccx, name);
  } else {
    RETURN_IF_FAILED((needsRows ? FindWithRows : FindTable)(ccx, name, visible.table));
  }
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    if (!ccx.isPreauthenticated) return AskForRight(ccx, RightFor(ccx, use));
    return CheckIsOpen(ccx, proved, use);
  }));
  if (visible.table->isView && !ccx.action->takesViews) return ZOLT_E_TABLE_IS_VIEW;
  RETURN_IF_FAILED(CheckResult(ccx, result));
  // After the client has proved the right to change the table: unauthenticated clients must not keep other
  // clients waiting.
  if (use == TableUse::Change || use == TableUse::Publish) {
    const SharedTable open = visible.table;
    RETURN_IF_FAILED(LockTableForChange(ccx));
    RETURN_IF_FAILED(CheckChange(ccx, open, use));
  }
  if (use == TableUse::Look) {  // without the right to read the table a WHERE clause must not reveal anything
    visible.file = visible.table->file;
    return {};
  }
  return UseTableState(ccx, ccx.visible.table);
}

// Whether each process can bind the table of the request independently, so that all agree only once
// afterwards. Depends only on data that is the same in all processes while they read the client's parameters.
bool CanBindLocally(const RequestContext& ccx, TableUse use) {
  const bool isRead = use == TableUse::Read || use == TableUse::Test;
  return isRead && ccx.isPreauthenticated && !IsAboutServer(ccx.header.TableName()) &&
         !(ccx.header.flags & flag::byPartition) &&
         !(ccx.header.flags2 & (flag2::multiTable | flag2::partitionKey));
}

Status BindLocally(RequestContext& ccx, TableUse use, TableResult result, std::uint64_t& change) {
  VisibleTable& visible = MutableStateOf(ccx).visible;
  const SharedTable proved = visible.table;  // to which the client has proved its right
  RETURN_IF_FAILED(TablesOf(ccx).list.Find(ccx.header.TableName(), visible.table, change));
  RETURN_IF_FAILED(CheckIsOpen(ccx, proved, use));
  if (visible.table->isView && !ccx.action->takesViews) return ZOLT_E_TABLE_IS_VIEW;
  RETURN_IF_FAILED(CheckResult(ccx, result));
  visible.file = VisibleRows(ccx, *visible.table);
  RETURN_IF_FAILED(CompileRequestColumns(ccx));
  return ChooseRequestedRows(ccx, visible);
}

// The fast case: the processes bind the table independently and exchange status and state of the table once.
// If the table is being changed they may find different states; then `isSameState` is false and the request
// must use BindTable.
Status BindAndCompare(RequestContext& ccx, TableUse use, TableResult result, Status readStatus,
                      bool& isSameState) {
  // What one process has found: the state of the table, and whether the request may use it.
  struct Seen {
    std::uint64_t change;
    std::int64_t status;
  };
  Communicator& grid = ccx.Grid();
  const SharedTable proved = ccx.visible.table;
  std::uint64_t change = 0;
  Status mine = readStatus.Ok()
                    ? AttemptCollective(grid, [&] { return BindLocally(ccx, use, result, change); })
                    : readStatus;
  ++grid.agreements;
  if (grid.onAgreement) mine = grid.onAgreement(mine);
  const std::vector<Seen> all = GatherOverGrid(grid, Seen{change, static_cast<std::int32_t>(mine.Code())});
  isSameState = std::ranges::all_of(all, [&](const Seen& seen) { return seen.change == all[0].change; });
  if (!isSameState) return MutableStateOf(ccx).visible.table = proved, Status();
  const std::int64_t smallest = std::ranges::min(all, {}, &Seen::status).status;
  return ReportAgreed(ccx, mine, Status(static_cast<std::uint32_t>(smallest)));
}

bool DropsFurtherTables(const RequestContext& ccx) {
  return ccx.action->AccessFor(ccx.header).dropsFurtherTables;
}

// Whether a signed request has a grant for each table. Otherwise the client proves its rights to further
// tables with keys.
bool NeedsGrants(const RequestContext& ccx) {
  return ccx.header.flags & flag::isSigned && ccx.header.flags & kAllTablesSigned;
}

// Only the General reads the grant.
Status ReadGrant(RequestContext& ccx, VisibleTable& visible) {
  const std::int32_t use = DropsFurtherTables(ccx) ? action::dropTable : action::fetchRows;
  ccx.client.Write(std::int32_t{0});
  if (!ccx.instance.TalksToClients()) return {};
  const ClientLink::LocalReads alone(ccx.client);
  const std::string& name = visible.table->name;
  ccx.client.Write(std::array{0, use, static_cast<std::int32_t>(name.size())});
  ccx.client.WriteBytes(name);
  std::int32_t length;
  std::string token;
  RETURN_IF_FAILED(ccx.client.Read(length));
  RETURN_IF_FAILED(ccx.client.Read(token, length));
  return VerifySignature(ccx, token, use, name, visible.grant);
}

Status ProveMayRead(RequestContext& ccx, VisibleTable& visible, RequiredProof required) {
  const bool isSigned = ccx.header.flags & flag::isSigned;
  const ServerTable& table = *visible.table;
  if (required == RequiredProof::OwnGrant) {
    if (NeedsGrants(ccx)) return ReadGrant(ccx, visible);
    if (!DropsFurtherTables(ccx)) return AskForKey(ccx, RightTo(table, TableRight::Read));
    RETURN_IF_FAILED(AskForKey(ccx, RightToReadAndChange(ccx, table)));
    return MayReadAndChange(ccx, table) ? Status() : ZOLT_E_NOT_AUTHORIZED;
  }
  if (!ccx.instance.TalksToClients()) return {};
  if (isSigned) {
    RETURN_IF_FAILED(
        VerifySignature(ccx, ccx.body.signature, action::fetchRowsOBY, table.name, visible.grant));
  }
  const ProtectionEntry& right = KeyUnlessSigned(ccx, RightTo(table, TableRight::Read));
  if (required == RequiredProof::KeyIfAny) {
    if (right.key == ProtectionEntry::kNoKey) return {};
    if (!IsOurClient(ccx)) return ZOLT_E_NOT_AUTHORIZED;  // others don't expect to be asked then
  }
  const ClientLink::LocalReads alone(ccx.client);
  const Status status = AskForKey(ccx, right);
  return isSigned && status == ZOLT_E_NOT_AUTHORIZED ? Status() : status;
}

Status BindFurtherTable(RequestContext& ccx, const std::string& name, VisibleTable& visible) {
  const Status found = FindWithRows(ccx, name, visible.table);
  if (found.Failed() || visible.table->keys) {
    ccx.client.Write((NeedsGrants(ccx) ? ZOLT_E_SIGNATURE_WANTED : ZOLT_E_TABLE_RIGHT_WANTED)
                         .Code());  // the client expects a challenge after this status
  }
  if (found.Failed()) return ccx.journal->Report(found, {std::string_view(name)});
  if (visible.table->keys) return CheckReadAccess(ccx, visible, RequiredProof::OwnGrant);
  visible.file = visible.table->file;
  return {};
}

Status BindFurtherTables(RequestContext& ccx) {
  if (!ccx.body.tables) return {};
  for (const std::string& name : ccx.body.tables->names) {
    RETURN_IF_FAILED(BindFurtherTable(ccx, name, ccx.furtherTables.emplace_back()));
  }
  return {};
}

Status CheckNewName(RequestContext& ccx) {
  const ServerTable& table = *ccx.visible.table;
  const std::string name = NewName(ccx);
  // Renaming a permanent table creates new keys. A grant to rename a temporary table doesn't extend to
  // permanent ones.
  const bool mayRename = ccx.header.subAction == kRenameLasting && !(ccx.header.flags & flag::isSigned);
  const bool mayBeNamed = table.isTemporary || mayRename;
  if (!mayBeNamed) return ccx.journal->Report(ZOLT_E_TABLE_NOT_TEMPORARY, {TextView(table.wideName)});
  if (name.empty()) return ccx.journal->Report(ZOLT_E_NEW_TABLE_NAME_EMPTY, {TextView(table.wideName)});
  return MayReplace(ccx) && !IsAboutServer(name) ? Status() : CheckIsFree(ccx, name);
}

// A grant to add tables is valid for any name, but for private files only if it contains the name of the
// file.
bool IsForOtherFile(RequestContext& ccx) {
  const bool isPrivate = !ccx.sources.empty();
  std::shared_ptr<const Grant> grant;
  return isPrivate && ccx.header.flags & flag::isSigned &&
         VerifySignature(ccx, ccx.body.signature, action::fetchRowsOBY, ccx.header.TableName(), grant)
             .Failed();
}

Status AskToAdd(RequestContext& ccx, TableUse use) {
  if (use == TableUse::Create) RETURN_IF_FAILED(CheckIsFree(ccx, ccx.header.TableName()));
  const ProtectionEntry& toAdd = ccx.instance.protection[InstanceState::kAddTables];
  const ProtectionEntry& right = ccx.action->right ? ccx.action->right(ccx) : toAdd;
  constexpr TextView kRefusal = U"Permission denied: the saved table belongs to another user.";
  if (ccx.action->right && IsForOtherFile(ccx)) {
    ccx.journal->Message(StatusLevel::Error, kRefusal);
    return ZOLT_E_NOT_AUTHORIZED;
  }
  if (&right != &toAdd) return Challenge(ccx, right, ZOLT_E_NOT_AUTHORIZED, kRefusal);
  return Challenge(ccx, use == TableUse::Publish ? KeyUnlessSigned(ccx, right) : right,
                   ZOLT_E_PERMISSION_VALUE);
}

Status ProveMayAdd(RequestContext& ccx, TableUse use) {
  const Status status = Agreed(ccx, [&] { return AskToAdd(ccx, use); });
  // Clients that are connected to a Captain read the status twice there, the first time in place of the one
  // that tells them to continue.
  const bool isToldTwice = use == TableUse::Upload && !ccx.instance.TalksToClients();
  if (status.Failed() && isToldTwice) ccx.client.Write(status.Code());
  return status;
}

// None if the request needs no table.
TableUse UseOf(const RequestContext& ccx, TableUse use) {
  if (ccx.action->accessFor) use = ccx.action->accessFor(ccx.header).use;
  const bool needsTable = use != TableUse::Look && use != TableUse::Manage;
  return needsTable || !ccx.header.TableName().empty() ? use : TableUse::None;
}

bool IsNew(TableUse use) { return use == TableUse::Create || use == TableUse::Upload; }

}  // namespace

Status LockTableForChange(RequestContext& ccx) {
  const std::shared_ptr<TableIdentity> identity = ccx.visible.table->identity;
  {
    // The request that has access may be waiting for its client.
    const ClientLink::ClientWait silence(ccx.client);
    ccx.changeLock = std::make_unique<TableChangeLock>(identity, ccx.Grid());
  }
  RETURN_IF_FAILED(FindTable(ccx, ccx.header.TableName(), MutableStateOf(ccx).visible.table));
  return Agreed(ccx,
                [&] { return ccx.visible.table->identity == identity ? Status() : ZOLT_E_TABLE_NOT_FOUND; });
}

Status UseTableState(RequestContext& ccx, std::shared_ptr<const ServerTable> table) {
  VisibleTable& visible = MutableStateOf(ccx).visible;
  visible.table = std::move(table);
  visible.file = VisibleRows(ccx, *visible.table);
  visible.partitionKey.clear();
  visible.computed = nullptr;
  RETURN_IF_FAILED(ChoosePartition(ccx));
  return Agreed(ccx, [&] {
    RETURN_IF_FAILED(CompileRequestColumns(ccx));
    return ChooseRequestedRows(ccx, visible);
  });
}

Status CheckReadAccess(RequestContext& ccx, VisibleTable& visible, RequiredProof required) {
  const Status proved = Agreed(ccx, [&] { return ProveMayRead(ccx, visible, required); });
  if (proved == ZOLT_E_NOT_AUTHORIZED)
    return ccx.journal->Report(proved, {TextView(visible.table->wideName)});
  RETURN_IF_FAILED(proved);
  visible.file = visible.table->file;
  ShareGrant(ccx, visible.grant);
  if (DropsFurtherTables(ccx) && HidesSome(visible)) return ZOLT_E_NOT_AUTHORIZED;
  return Agreed(ccx, [&] { return ChooseRows(ccx, visible, {}); });
}

Status BindNamedTable(RequestContext& ccx, std::string_view name, VisibleTable& visible) {
  const Status found = FindWithRows(ccx, name, visible.table);
  return found.Ok() ? CheckReadAccess(ccx, visible, RequiredProof::Key) : ccx.journal->Report(found, {name});
}

Status BindNamedTables(RequestContext& ccx) {
  if (!ccx.body.tables) return {};
  for (const std::string& name : ccx.body.tables->names) {
    const bool isFirst = ccx.furtherTables.empty();  // takes the place of the request's own table
    VisibleTable& visible = ccx.furtherTables.emplace_back();
    RETURN_IF_FAILED(isFirst ? BindNamedTable(ccx, name, visible) : BindFurtherTable(ccx, name, visible));
  }
  if (!ccx.furtherTables.empty()) ccx.client.Write(std::int32_t{0});
  return {};
}

bool NeedsNoRight(const RequestContext& ccx, TableUse use) {
  use = UseOf(ccx, use);
  const bool isAboutServer = IsStatistics(ccx.header.TableName(), use) && IsOpenToAll(ccx, use);
  return use == TableUse::None || use == TableUse::Look || isAboutServer;
}

Status ProveRight(RequestContext& ccx, TableUse use) {
  use = UseOf(ccx, use);
  if (use == TableUse::None) return {};
  if (IsNew(use)) return AskToAdd(ccx, use);
  TellLastChange(ccx);
  const std::string_view name = ccx.header.TableName();
  if (!IsStatistics(name, use)) {
    SharedTable& table = MutableStateOf(ccx).visible.table;
    if (ccx.instance.localTables) table = ccx.instance.localTables->Find(name);
    if (!table) RETURN_IF_FAILED(FindUnchanged(ccx, name, table));
  }
  return AskForRight(ccx, RightFor(ccx, use));
}

Status CheckAccess(RequestContext& ccx, TableUse use, TableResult result, Status readStatus) {
  use = UseOf(ccx, use);
  bool isSameState = false;
  if (CanBindLocally(ccx, use)) RETURN_IF_FAILED(BindAndCompare(ccx, use, result, readStatus, isSameState));
  if (!isSameState) {
    if (ccx.isPreauthenticated) RETURN_IF_FAILED(ReconcileStatus(ccx, readStatus));
    if (use == TableUse::None) return {};
    if (IsNew(use)) return ccx.isPreauthenticated ? Status() : ProveMayAdd(ccx, use);
    RETURN_IF_FAILED(BindTable(ccx, use, result));
  }
  // Instead of telling the client to continue, which would make it send rows.
  if (ccx.action->check) RETURN_IF_FAILED(Agreed(ccx, [&] { return ccx.action->check(ccx); }));
  RETURN_IF_FAILED(BindFurtherTables(ccx));
  if (!MutableStateOf(ccx).mayContinue) ccx.client.Write(std::int32_t{0});

  MarkTablesUsed(ccx);
  if (use != TableUse::Publish) return {};
  RETURN_IF_FAILED(Agreed(ccx, [&] { return CheckNewName(ccx); }));
  return ProveMayAdd(ccx, use);
}

}  // namespace zolt
