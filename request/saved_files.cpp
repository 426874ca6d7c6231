#include "request/saved_files.h"

#include "host/api/files.h"
#include "host/api/folder.h"
#include "request/action_codes.h"
#include "request/body.h"
#include "request/flags.h"
#include "request/grants.h"
#include "request/sources.h"
#include "request/table_keys.h"
#include "request/wire.h"
#include "runtime/process/named_values.h"
#include "tables/saved/names.h"

namespace zolt {
namespace {

const ProtectionEntry& RightToAdd(const RequestContext& ccx) {
  return ccx.instance.protection[InstanceState::kAddTables];
}

bool ProvesMore(const RequestContext& ccx) {
  const bool isSaved = ccx.header.action == action::saveTable && ccx.body.tables;
  return isSaved && ccx.body.tables->parameters.options & QJPLIM_MULTITABLE::kMayReplace;
}

}  // namespace

std::string SharedFolder(QJHandle& host) { return ToSystemPath(Option(host, U"OSENV.QJMPI_MAPRHDFSPREFIX")); }

const ProtectionEntry& RightToLoad(RequestContext& ccx) {
  const ProtectionEntry& toAdd = RightToAdd(ccx);
  const std::string folder = SharedFolder(ccx.instance.host);
  if (folder.empty() || !ccx.instance.TalksToClients()) return toAdd;
  const std::string_view path = WithoutExtension(ccx.header.TableName());
  const Descriptor file = Folder(folder).Open(TableFileName(ToUtf8(ccx.instance.transcoder.Decode(path))));
  const Readers readers(file.Number()), adders(ToSystemPath(toAdd.name));
  if (!file || readers.AreAll()) return toAdd;
  const bool isForAdders = readers.Include(adders);
  ccx.sources = {MakeKeysFor(ccx, isForAdders || adders.AreAll() ? readers : Readers())};
  return isForAdders ? toAdd : ccx.sources.front()->Entries().front();
}

Status CheckLoaded(const RequestContext& ccx, const Readers& file) {
  const bool isKnown = !ccx.sources.empty() && file.Include(HoldersOf(ccx.sources.front()));
  return file.AreAll() || isKnown || !ccx.instance.TalksToClients() ? Status() : ZOLT_E_NOT_AUTHORIZED;
}

Status LoadPrivate(RequestContext& ccx) {
  if (!ccx.instance.TalksToClients()) return {};
  const Readers adders(ToSystemPath(RightToAdd(ccx).name));
  if (!Readers().IncludeGuests(adders)) return ZOLT_E_NOT_AUTHORIZED;
  ccx.sources.push_back(MakeKeysFor(ccx, Readers()));
  return {};
}

const SharedRights& KeysToFiles(const ServerTable& table) {
  return table.keys ? KeysTo(1, table.keys, table.sources) : table.sources;
}

const ProtectionEntry& RightToSave(const RequestContext& ccx, const ServerTable& table) {
  if (!ProvesMore(ccx)) return RightTo(ccx, table, 0);
  return !table.keys && table.sources ? table.sources->Entries()[1] : RightTo(ccx, table, 1);
}

// Clients that have proved no more than that they may read the table are known on this machine.
bool MayReplaceFiles(const RequestContext& ccx) {
  if (ccx.header.flags & flag::isSigned) return !HidesSome(ccx.work);
  const SharedRights& keys = KeysToFiles(*ccx.work.table);
  return ProvesMore(ccx) || (keys && HoldersOf(keys, 1).IncludeUser(ccx.client.User()));
}

}  // namespace zolt
