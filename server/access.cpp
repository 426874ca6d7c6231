#include "server/access.h"

#include <algorithm>

#include "runtime/host/clock.h"
#include "threads/columns.h"
#include "threads/protection.h"
#include "threads/tables.h"

namespace zolt {
namespace {

bool IsOneOf(std::int32_t action, std::initializer_list<std::int32_t> actions) {
  return std::ranges::find(actions, action) != actions.end();
}

// What a request may ask for that is meant to give a table or groups.
bool IsAdmitted(const RequestContext& ccx) {
  const QJPLIM_ACTION& header = ccx.header;
  if (!(header.flags2 & flag2::restricted)) return true;
  const bool isByGroup = ccx.body.groups || header.groupLength != 0 || header.flags & flag::byPartition ||
                         header.flags2 & flag2::partitionKey;
  return IsOneOf(header.action, {42, 48, 52, 54, 56, 59, 62, 65, 68, 72, 79, 80, 81, 82, 93, 94}) ||
         (isByGroup && IsOneOf(header.action, {8, 22, 29, 33, 75}));
}

Status FindTable(RequestContext& ccx) {
  return Agreed(ccx, [&] { return TablesOf(ccx).list.Find(ccx.header.TableName(), ccx.work.table); });
}

// Whoever waits for a table to change finds it changed, or gone.
Status FindTableToChange(RequestContext& ccx) {
  std::shared_ptr<TableLife> life;
  do {
    ccx.changing.reset();
    RETURN_IF_FAILED(FindTable(ccx));
    life = ccx.work.table->life;
    ccx.changing = std::make_unique<HeldTable>(life, ccx.Grid());
    RETURN_IF_FAILED(FindTable(ccx));
  } while (ccx.Grid().Maximum(ccx.work.table->life != life) != 0);
  return {};
}

Status ProveRight(RequestContext& ccx, TableUse use) {
  static const ProtectionEntry open;
  const ServerTable& table = *ccx.work.table;
  switch (use) {
    case TableUse::None:
    case TableUse::Look: return Challenge(ccx, open);
    case TableUse::Read: return Challenge(ccx, table.Right(0));
    case TableUse::Modify:
    case TableUse::Change: return Challenge(ccx, table.Right(1));
    case TableUse::Test: break;
  }
  const std::int32_t asked = ccx.header.subAction;
  return Challenge(ccx, table.Right(asked == 1 ? 0 : asked == 2 ? 2 : 1));
}

// The client's clause must compile alone and see no more than the client may, so that it can't get round the
// filter of the grant that is put in front of it.
Status CompileClause(RequestContext& ccx) {
  Work& work = ccx.work;
  if (!work.where.empty()) RETURN_IF_FAILED(SetupWhere(ccx, work.where, work.clause));
  if (!work.grant || work.grant->rowFilter.empty()) return {};
  const Text& filter = work.grant->rowFilter;
  const Text both = work.where.empty() ? filter : U"(" + filter + U") AND (" + work.where + U")";
  return SetupWhere(ccx, both, work.clause, Visible::All);
}

Status BindTable(RequestContext& ccx, TableUse use) {
  RETURN_IF_FAILED(use == TableUse::Change ? FindTableToChange(ccx) : FindTable(ccx));
  ccx.work.file = ccx.work.table->file;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return ProveRight(ccx, use); }));
  if (!IsAdmitted(ccx)) return ZOLT_E_SUMMARY_865;
  return Agreed(ccx, [&] { return CompileClause(ccx); });
}

}  // namespace

Status CheckAccess(RequestContext& ccx, TableUse use) {
  if (use == TableUse::None || (use == TableUse::Look && ccx.header.TableName().empty())) return {};
  RETURN_IF_FAILED(BindTable(ccx, use));
  ccx.work.table->life->lastUsed = qjzdttme();
  ccx.client.Write(std::int32_t{0});
  return {};
}

}  // namespace zolt
