#include "server/replicas/grid_of_replica.h"

#include "request/action_codes.h"
#include "request/flags.h"
#include "request/tables.h"
#include "request/wire.h"

namespace zolt {

// Sends a request to the grid. The replica proves its identity with a key that only the grid and the replica
// know.
Connection GridOfReplica::Ask(QJPLIM_ACTION header) {
  const ServerOptions::Parent& parent = server.options.parent;
  header.actionCount = parent.rank;
  Connection connection({.host = parent.host, .port = parent.port});
  connection.Write(header);
  connection.AnswerChallenge(server.protection[InstanceState::kAdministration].key);
  return connection;
}

Status GridOfReplica::NameTable(const RequestContext& ccx, std::string& name) {
  return Attempt([&] {
    QJPLIM_ACTION header =
        MakeHeader(action::addRankTempTable, ccx.visible.table ? ccx.visible.table->name : "");
    header.flags2 = ccx.header.flags2 & flag2::zoltClient;  // determines how long the table exists
    Connection connection = Ask(header);
    constexpr std::int32_t kLongest = 254;
    const auto length = connection.Read<std::int32_t>();
    if (length < 1 || length > kLongest) return ZOLT_E_CONNECT_FAILED;
    name = connection.Read<std::string>(length);
    const std::lock_guard guard(lock);
    tables.push_back({name});
    return Status();
  });
}

void GridOfReplica::Housekeep() {
  std::vector<std::string> dropped;
  {
    const std::lock_guard guard(lock);
    std::erase_if(tables, [&](Named& table) {
      SharedTable found;
      const bool isThere = server.Data<LoadedTables>().list.Find(table.name, found) != ZOLT_E_TABLE_NOT_FOUND;
      const bool wasMissed = std::exchange(table.isMissed, !isThere);
      if (!isThere && wasMissed) dropped.push_back(table.name);
      return !isThere && wasMissed;
    });
  }
  for (const std::string& name : dropped) ReportDropped(name);
}

void GridOfReplica::ReportDropped(const std::string& name) {
  (void)Attempt([&] {
    QJPLIM_ACTION header = MakeHeader(action::dropTable, name);
    header.flags |= flag::fromReplica;
    (void)Ask(header).ReadStatus();
    return Status();
  });
}

}  // namespace zolt
