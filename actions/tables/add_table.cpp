#include <pwd.h>
#include <sys/stat.h>

#include <array>
#include <ctime>
#include <utility>

#include "actions/tables/actions.h"
#include "actions/tables/upload.h"
#include "host/api/files.h"
#include "runtime/host/clock.h"
#include "threads/protection.h"
#include "threads/reply.h"
#include "threads/tables.h"

namespace zolt {
namespace {

// The user who has made the file, if there is one.
std::string FileOwner(TextView path) {
  struct stat file;
  if (stat(ToSystemPath(path).c_str(), &file) != 0) return {};
  std::array<char, 4096> buffer;
  passwd entry;
  passwd* found = nullptr;
  const bool isKnown = getpwuid_r(file.st_uid, &entry, buffer.data(), buffer.size(), &found) == 0 && found;
  return isKnown ? found->pw_name : std::string();
}

std::string CreationText() {
  const std::time_t now = std::time(nullptr);
  std::array<char, 64> text;
  tm local;
  return {text.data(), std::strftime(text.data(), text.size(), "%a %b %e %T %Y", localtime_r(&now, &local))};
}

// The client writes the keys itself, so that the files belong to its user: he is the owner of the table.
Status HandOverKeys(RequestContext& ccx, ServerTable& table) {
  for (const ProtectionEntry& entry : table.keys->Entries()) {
    if (!entry.name.empty()) (void)RemovePath(entry.name);  // the client will tell if it can't make it
    ccx.client.Write(static_cast<std::int32_t>(entry.name.size()));
    ccx.client.WriteText(entry.name);
    ccx.client.Write(entry.key);
  }
  std::int32_t answer;
  RETURN_IF_FAILED(ccx.client.Read(answer));
  if (answer != 0) return ZOLT_E_REQUEST_80D;
  table.owner = FileOwner(table.Right(0).name);
  return {};
}

Status MakeKeys(RequestContext& ccx, ServerTable& table) {
  auto keys = std::make_shared<PublishedKeys>();
  if (ccx.instance.TalksToClients()) {
    RETURN_IF_FAILED(keys->Create(ccx.instance.host, ccx.instance.options.directory, table.name));
  }
  table.keys = std::move(keys);
  return {};
}

// All processes count their rows together.
void CountRows(RequestContext& ccx, TableFile& file) {
  file.globalRows = file.liveRows = ccx.Grid().Sum(file.LocalRows());
}

Status Upload(RequestContext& ccx, ServerTable& table) {
  RETURN_IF_FAILED(Agreed(ccx, [&] { return MakeKeys(ccx, table); }));
  ccx.client.Write(std::int32_t{0});
  RETURN_IF_FAILED(Agreed(ccx, [&] { return HandOverKeys(ccx, table); }));
  RETURN_IF_FAILED(Agreed(ccx, [&] { return ReceiveTableData(ccx, table); }));
  CountRows(ccx, *table.file);
  return {};
}

}  // namespace

Status AddTable(RequestContext& ccx) {
  const ProtectionEntry& right = ccx.instance.protection[InstanceState::kAddTables];
  RETURN_IF_FAILED(Agreed(ccx, [&] { return Challenge(ccx, right, ZOLT_E_PERMISSION_VALUE); }));

  LoadedTables& tables = TablesOf(ccx);
  TableList::Reservation reservation;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return tables.list.Reserve(ccx.header.TableName(), reservation); }));

  auto table = std::make_shared<ServerTable>();
  table->name = ccx.header.TableName();
  table->wideName = ccx.instance.transcoder.Decode(table->name);
  table->creationText = CreationText();
  table->created = table->modified = table->life->lastUsed = qjzdttme();
  RETURN_IF_FAILED(Upload(ccx, *table));

  const auto lock = LockTables(ccx);
  ccx.instance.lastTableChange = qjzdttme();
  tables.list.Publish(std::move(reservation), std::move(table));
  return {};
}

}  // namespace zolt
