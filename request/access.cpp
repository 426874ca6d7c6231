#include "request/access.h"

#include <algorithm>
#include <array>

#include "request/action.h"
#include "request/action_codes.h"
#include "request/children.h"
#include "request/columns.h"
#include "request/flags.h"
#include "request/formulas.h"
#include "request/grants.h"
#include "request/local_tables.h"
#include "request/protection.h"
#include "request/replace.h"
#include "request/signature.h"
#include "request/sources.h"
#include "request/statistics_tables.h"
#include "request/table_keys.h"
#include "request/tables.h"
#include "request/terms.h"

namespace zolt {
namespace {

constexpr std::uint32_t kAllTablesSigned = 0x2000000;  // in flags, beside isSigned

Status CheckResult(const RequestContext& ccx, GivesTable result) {
  const bool isTable = result == GivesTable::Always || (result == GivesTable::OfGroups && IsByGroup(ccx));
  return isTable || !(ccx.header.flags2 & flag2::resultAsTable) ? Status() : ZOLT_E_NO_RESULT_TO_TABLE;
}

// The tables about the server are read-only: for other uses they don't exist.
bool IsStatistics(std::string_view name, TableUse use) {
  const bool isRead = use == TableUse::Look || use == TableUse::Read || use == TableUse::Test;
  return IsAboutServer(name) && isRead;
}

// Whether everybody may send this request to a table about the server. It must have no effect but its reply:
// no file, no table and no program of the client, and no groups, which may be many and need memory for each.
bool IsOpenToAll(const RequestContext& ccx, TableUse use) {
  constexpr std::uint32_t kMore = flag2::resultAsTable | flag2::debugTable | flag2::multiTable;
  if (use != TableUse::Read) return true;
  const bool wantsMore =
      ccx.header.flags & flag::computedColumns || ccx.header.flags2 & kMore || ccx.header.groupLength != 0;
  return ccx.action->isPlain && !wantsMore;
}

const ProtectionEntry& RightFor(RequestContext& ccx, TableUse use) {
  static const ProtectionEntry open;
  // Requests between the servers of a grid require the keys of these servers, regardless of the table.
  if (ccx.header.flags & flag::fromChild) return KeyOfChild(ccx);
  if (IsStatistics(ccx.header.TableName(), use)) {
    return IsOpenToAll(ccx, use) ? open : ccx.instance.protection[InstanceState::kAddTables];
  }
  if (ccx.action->right) return ccx.action->right(ccx);
  const ServerTable& table = *ccx.work.table;
  const std::int32_t asked = ccx.header.subAction;
  switch (use) {
    case TableUse::None:
    case TableUse::Look:
    case TableUse::Create:
    case TableUse::Upload: return open;
    case TableUse::Read: return RightTo(table, 0);
    case TableUse::Modify:
    case TableUse::Manage:
    case TableUse::Change:
    case TableUse::Publish: return RightTo(table, 1);
    case TableUse::Test: return RightTo(table, asked == 1 ? 0 : asked == 2 ? 2 : 1);
    case TableUse::Administer: return ccx.instance.protection[InstanceState::kAdministration];
  }
  return RightTo(table, 1);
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
  const bool canAsk = ccx.header.flags2 & flag2::zoltClient && !(ccx.header.flags & flag::isSigned) &&
                      !TermsOf(ccx).isWelcome && ccx.instance.TalksToClients();
  if (!canAsk) return ZOLT_E_TABLE_NOT_FOUND;
  const ClientLink::Alone alone(ccx.client);
  ccx.client.Write(ZOLT_E_TABLE_RIGHT_WANTED.Code());  // the client expects a challenge after this status
  return AskForRight(ccx, RightFor(ccx, use));
}

// The client has proved its right to `asked`. By now there may be another table or another state of it.
Status CheckIsOpen(RequestContext& ccx, const SharedTable& asked, TableUse use) {
  const ServerTable& table = *ccx.work.table;
  if (!asked || asked.get() == &table) return {};
  if (asked->life != table.life) return ChallengeAgain(ccx, use);
  return CheckShownKey(ccx, RightFor(ccx, use), table.wideName);
}

// Whether the result reveals something about the rows: by the number of rows that a clause selects, or by
// what a program reports.
bool RevealsRows(const RequestContext& ccx) {
  const bool choosesRows = !ccx.work.where.empty() || ccx.header.flags2 & flag2::partitionKey;
  return choosesRows || ccx.body.columns || ccx.action->countsRows;
}

// For a request that has exclusive access to its table. Collective.
Status CheckChange(RequestContext& ccx, const SharedTable& asked, TableUse use) {
  return Agreed(ccx, [&]() -> Status {
    // The client may have given up while another request was changing the table.
    RETURN_IF_FAILED(CheckPatience(ccx));
    RETURN_IF_FAILED(CheckIsOpen(ccx, asked, use));
    const bool isGranted = ccx.header.flags & flag::isSigned;
    const bool mayRead = isGranted || !RevealsRows(ccx) || ChangersMayRead(ccx, *ccx.work.table);
    return mayRead ? Status() : ZOLT_E_NOT_AUTHORIZED;
  });
}

// Requests that only read the columns get no rows.
std::shared_ptr<TableFile> VisibleRows(const RequestContext& ccx, const ServerTable& table) {
  return LooksAtColumns(ccx) ? RowsOf(nullptr, *table.file) : table.file;
}

Status CompileRequestColumns(RequestContext& ccx) {
  if (!ccx.body.columns) return {};
  const auto& [name, expression, names] = *ccx.body.columns;
  return AddTemporaryColumns(ccx, {name.empty() ? names : std::vector{name}, expression});
}

// A request with a partition key treats this partition as the whole table. Its rows are in a single process.
Status ChoosePartition(RequestContext& ccx) {
  const ServerTable& table = *ccx.work.table;
  if (!table.partitions) {
    TermsOf(ccx).header.flags2 &= ~flag2::partitionKey;
    TermsOf(ccx).header.flags &= ~flag::byPartition;
  }
  const bool wantsOne = ccx.header.flags2 & flag2::partitionKey;
  if (wantsOne || ccx.header.flags & flag::byPartition) RETURN_IF_FAILED(CheckPartitionColumns(ccx));
  if (!wantsOne) return {};
  const Partition* const partition = table.partitions->Find(ccx.body.partitionKey);
  // For a limited grant, a missing partition must look like one without visible rows.
  if (ccx.Grid().Maximum(partition != nullptr) == 0 && !HidesRows(ccx.work)) {
    const Text key = table.encoding->Decode(ccx.body.partitionKey);
    return ccx.journal->Report(ZOLT_E_PARTITION_NOT_FOUND, {TextView(table.wideName), TextView(key)});
  }
  TermsOf(ccx).work.file = RowsOf(partition, *table.file);
  TermsOf(ccx).work.partitionKey = ccx.body.partitionKey;
  FinishFile(ccx, *ccx.work.file);
  return {};
}

Status BindTable(RequestContext& ccx, TableUse use, GivesTable result) {
  const std::string_view name = ccx.header.TableName();
  Work& work = TermsOf(ccx).work;
  const SharedTable asked = work.table;  // to which the client has proved its right
  const bool needsRows =
      ccx.action->needsRows || use == TableUse::Change;  // undoing an action may have changed the rows
  if (IsStatistics(name, use)) {
    work.table = MakeStatisticsTable(ccx, name);
  } else {
    RETURN_IF_FAILED((needsRows ? FindWithRows : FindTable)(ccx, name, work.table));
  }
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    if (!ccx.isHeard) return AskForRight(ccx, RightFor(ccx, use));
    return CheckIsOpen(ccx, asked, use);
  }));
  if (work.table->isView && !ccx.action->takesViews) return ZOLT_E_TABLE_IS_VIEW;
  RETURN_IF_FAILED(CheckResult(ccx, result));
  // After the client has proved the right to change the table: unauthenticated clients must not keep others
  // waiting.
  if (use == TableUse::Change || use == TableUse::Publish) {
    const SharedTable open = work.table;
    RETURN_IF_FAILED(HoldTable(ccx));
    RETURN_IF_FAILED(CheckChange(ccx, open, use));
  }
  if (use == TableUse::Look) {  // without the right to read the table a WHERE clause must not reveal anything
    work.file = work.table->file;
    return {};
  }
  return SeeTable(ccx, ccx.work.table);
}

// Whether each process can bind the table of the request independently, so that all agree only once
// afterwards. Depends only on data that is the same in all processes while they read the client's parameters.
bool CanBindLocally(const RequestContext& ccx, TableUse use) {
  const bool isRead = use == TableUse::Read || use == TableUse::Test;
  return isRead && ccx.isHeard && !IsAboutServer(ccx.header.TableName()) &&
         !(ccx.header.flags & flag::byPartition) &&
         !(ccx.header.flags2 & (flag2::multiTable | flag2::partitionKey));
}

Status BindLocally(RequestContext& ccx, TableUse use, GivesTable result, std::uint64_t& change) {
  Work& work = TermsOf(ccx).work;
  const SharedTable asked = work.table;  // to which the client has proved its right
  RETURN_IF_FAILED(TablesOf(ccx).list.Find(ccx.header.TableName(), work.table, change));
  RETURN_IF_FAILED(CheckIsOpen(ccx, asked, use));
  if (work.table->isView && !ccx.action->takesViews) return ZOLT_E_TABLE_IS_VIEW;
  RETURN_IF_FAILED(CheckResult(ccx, result));
  work.file = VisibleRows(ccx, *work.table);
  RETURN_IF_FAILED(CompileRequestColumns(ccx));
  return ChooseRows(ccx, work, work.where);
}

// The fast case: the processes bind the table independently and exchange status and state of the table once.
// If the table is being changed they may find different states; then `isSameState` is false and the request
// must use BindTable.
Status BindAndCompare(RequestContext& ccx, TableUse use, GivesTable result, Status heard, bool& isSameState) {
  struct Seen {
    std::uint64_t change;
    std::int64_t status;
  };
  Communicator& grid = ccx.Grid();
  const SharedTable asked = ccx.work.table;
  std::uint64_t change = 0;
  Status mine =
      heard.Ok() ? AttemptTogether(grid, [&] { return BindLocally(ccx, use, result, change); }) : heard;
  ++grid.agreements;
  if (grid.onAgreement) mine = grid.onAgreement(mine);
  const std::vector<Seen> all = GatherOverGrid(grid, Seen{change, static_cast<std::int32_t>(mine.Code())});
  isSameState = std::ranges::all_of(all, [&](const Seen& seen) { return seen.change == all[0].change; });
  if (!isSameState) return TermsOf(ccx).work.table = asked, Status();
  const std::int64_t smallest = std::ranges::min(all, {}, &Seen::status).status;
  return TellAgreed(ccx, mine, Status(static_cast<std::uint32_t>(smallest)));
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
Status ReadGrant(RequestContext& ccx, Work& work) {
  const std::int32_t use = DropsFurtherTables(ccx) ? action::dropTable : action::fetchRows;
  ccx.client.Write(std::int32_t{0});
  if (!ccx.instance.TalksToClients()) return {};
  const ClientLink::Alone alone(ccx.client);
  const std::string& name = work.table->name;
  ccx.client.Write(std::array{0, use, static_cast<std::int32_t>(name.size())});
  ccx.client.WriteBytes(name);
  std::int32_t length;
  std::string token;
  RETURN_IF_FAILED(ccx.client.Read(length));
  RETURN_IF_FAILED(ccx.client.Read(token, length));
  return VerifySignature(ccx, token, use, name, work.grant);
}

Status ProveMayRead(RequestContext& ccx, Work& work, AskedFor asked) {
  const bool isSigned = ccx.header.flags & flag::isSigned;
  const ServerTable& table = *work.table;
  if (asked == AskedFor::OwnGrant) {
    if (NeedsGrants(ccx)) return ReadGrant(ccx, work);
    if (!DropsFurtherTables(ccx)) return AskForKey(ccx, RightTo(table, 0));
    RETURN_IF_FAILED(AskForKey(ccx, RightTo(table, 1)));
    return ChangersMayRead(ccx, table) ? Status() : ZOLT_E_NOT_AUTHORIZED;
  }
  if (!ccx.instance.TalksToClients()) return {};
  if (isSigned) {
    RETURN_IF_FAILED(VerifySignature(ccx, ccx.body.signature, action::fetchRowsOBY, table.name, work.grant));
  }
  const ProtectionEntry& right = AskedOf(ccx, RightTo(table, 0));
  if (asked == AskedFor::KeyIfAny && right.key == ProtectionEntry::kNoKey) return {};
  const ClientLink::Alone alone(ccx.client);
  const Status status = AskForKey(ccx, right);
  return isSigned && status == ZOLT_E_NOT_AUTHORIZED ? Status() : status;
}

Status BindFurtherTable(RequestContext& ccx, const std::string& name, Work& work) {
  const Status found = FindWithRows(ccx, name, work.table);
  if (found.Failed() || work.table->keys) {
    ccx.client.Write((NeedsGrants(ccx) ? ZOLT_E_SIGNATURE_WANTED : ZOLT_E_TABLE_RIGHT_WANTED)
                         .Code());  // the client expects a challenge after this status
  }
  if (found.Failed()) return ccx.journal->Report(found, {std::string_view(name)});
  if (work.table->keys) return AskToRead(ccx, work, AskedFor::OwnGrant);
  work.file = work.table->file;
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
  const ServerTable& table = *ccx.work.table;
  const std::string name = NewName(ccx);
  // Renaming a permanent table creates new keys. A grant to rename a temporary table doesn't extend to
  // others.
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
  constexpr TextView kRefusal = U"This file is for other people.";
  if (ccx.action->right && IsForOtherFile(ccx)) {
    ccx.journal->Message(StatusLevel::Error, kRefusal);
    return ZOLT_E_NOT_AUTHORIZED;
  }
  if (&right != &toAdd) return Challenge(ccx, right, ZOLT_E_NOT_AUTHORIZED, kRefusal);
  return Challenge(ccx, use == TableUse::Publish ? AskedOf(ccx, right) : right, ZOLT_E_PERMISSION_VALUE);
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

Status HoldTable(RequestContext& ccx) {
  const std::shared_ptr<TableLife> life = ccx.work.table->life;
  {
    // The request that has access may be waiting for its client.
    const ClientLink::Silence silence(ccx.client);
    ccx.changing = std::make_unique<HeldTable>(life, ccx.Grid());
  }
  RETURN_IF_FAILED(FindTable(ccx, ccx.header.TableName(), TermsOf(ccx).work.table));
  return Agreed(ccx, [&] { return ccx.work.table->life == life ? Status() : ZOLT_E_TABLE_NOT_FOUND; });
}

Status SeeTable(RequestContext& ccx, std::shared_ptr<const ServerTable> table) {
  Work& work = TermsOf(ccx).work;
  work.table = std::move(table);
  work.file = VisibleRows(ccx, *work.table);
  work.partitionKey.clear();
  work.computed = nullptr;
  RETURN_IF_FAILED(ChoosePartition(ccx));
  return Agreed(ccx, [&] {
    RETURN_IF_FAILED(CompileRequestColumns(ccx));
    return ChooseRows(ccx, work, work.where);
  });
}

Status AskToRead(RequestContext& ccx, Work& work, AskedFor asked) {
  const Status proved = Agreed(ccx, [&] { return ProveMayRead(ccx, work, asked); });
  if (proved == ZOLT_E_NOT_AUTHORIZED) {
    if (asked == AskedFor::Key) return ccx.journal->Report(ZOLT_E_PERMISSION_VALUE);
    return ccx.journal->Report(proved, {TextView(work.table->wideName)});
  }
  RETURN_IF_FAILED(proved);
  work.file = work.table->file;
  ShareGrant(ccx, work.grant);
  if (DropsFurtherTables(ccx) && HidesSome(work)) return ZOLT_E_NOT_AUTHORIZED;
  return Agreed(ccx, [&] { return ChooseRows(ccx, work, {}); });
}

Status BindNamedTable(RequestContext& ccx, std::string_view name, Work& work) {
  const Status found = FindWithRows(ccx, name, work.table);
  return found.Ok() ? AskToRead(ccx, work, AskedFor::Key) : ccx.journal->Report(found, {name});
}

Status BindNamedTables(RequestContext& ccx) {
  if (!ccx.body.tables) return {};
  for (const std::string& name : ccx.body.tables->names) {
    const bool isFirst = ccx.furtherTables.empty();  // takes the place of the request's own table
    Work& work = ccx.furtherTables.emplace_back();
    RETURN_IF_FAILED(isFirst ? BindNamedTable(ccx, name, work) : BindFurtherTable(ccx, name, work));
  }
  if (!ccx.furtherTables.empty()) ccx.client.Write(std::int32_t{0});
  return {};
}

bool IsForAll(const RequestContext& ccx, TableUse use) {
  use = UseOf(ccx, use);
  const bool isAboutServer = IsStatistics(ccx.header.TableName(), use) && IsOpenToAll(ccx, use);
  return use == TableUse::None || use == TableUse::Look || isAboutServer;
}

Status ProveRight(RequestContext& ccx, TableUse use) {
  use = UseOf(ccx, use);
  if (use == TableUse::None) return {};
  if (IsNew(use)) return AskToAdd(ccx, use);
  const std::string_view name = ccx.header.TableName();
  if (!IsStatistics(name, use)) {
    SharedTable& table = TermsOf(ccx).work.table;
    if (ccx.instance.localTables) table = ccx.instance.localTables->Find(name);
    if (!table) RETURN_IF_FAILED(TablesOf(ccx).list.Find(name, table));
  }
  return AskForRight(ccx, RightFor(ccx, use));
}

Status CheckAccess(RequestContext& ccx, TableUse use, GivesTable result, Status heard) {
  use = UseOf(ccx, use);
  bool isSameState = false;
  if (CanBindLocally(ccx, use)) RETURN_IF_FAILED(BindAndCompare(ccx, use, result, heard, isSameState));
  if (!isSameState) {
    if (ccx.isHeard) RETURN_IF_FAILED(ReconcileStatus(ccx, heard));
    if (use == TableUse::None) return {};
    if (IsNew(use)) return ccx.isHeard ? Status() : ProveMayAdd(ccx, use);
    RETURN_IF_FAILED(BindTable(ccx, use, result));
  }
  // Instead of telling the client to continue, which would make it send rows.
  if (ccx.action->checkTable) RETURN_IF_FAILED(ccx.action->checkTable(*ccx.work.table));
  RETURN_IF_FAILED(BindFurtherTables(ccx));
  if (!TermsOf(ccx).isWelcome) ccx.client.Write(std::int32_t{0});

  NoteUse(ccx);
  if (use != TableUse::Publish) return {};
  RETURN_IF_FAILED(Agreed(ccx, [&] { return CheckNewName(ccx); }));
  return ProveMayAdd(ccx, use);
}

}  // namespace zolt
