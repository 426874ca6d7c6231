/*
 * Lets a child speak to its grid, over a new connection for each question: it asks for names of
 * tables, remembers them under a lock, and reports those whose tables have gone. A name enters the
 * list in NameTable and leaves it in Housekeep.
 */
#include "server/children/parent.h"

#include "request/action_codes.h"
#include "request/flags.h"
#include "request/tables.h"
#include "request/wire.h"

namespace zolt {

// The child proves who it is by the right that only its grid knows beside it.
Connection Parent::Ask(QJPLIM_ACTION header) {
  const ServerOptions::Parent& parent = server.options.parent;
  header.actionCount = parent.rank;
  Connection connection({.host = parent.host, .port = parent.port});
  connection.Write(header);
  connection.AnswerChallenge(server.protection[InstanceState::kAdministration].key);
  return connection;
}

Status Parent::NameTable(const RequestContext& ccx, std::string& name) {
  return Attempt([&] {
    QJPLIM_ACTION header = MakeHeader(action::addRankTempTable, ccx.work.table ? ccx.work.table->name : "");
    header.flags2 = ccx.header.flags2 & flag2::zoltClient;  // which decides how long the table stays
    Connection connection = Ask(header);
    constexpr std::int32_t kLongest = 254;
    const auto length = connection.Read<std::int32_t>();
    // Checked before it becomes the size of a read: 0 and 255 are both refused.
    if (length < 1 || length > kLongest) return ZOLT_E_CONNECT_FAILED;
    name = connection.Read<std::string>(length);
    const std::lock_guard guard(lock);
    tables.push_back({name});
    return Status();
  });
}

void Parent::Housekeep() {
  std::vector<std::string> gone;
  {
    const std::lock_guard guard(lock);
    std::erase_if(tables, [&](Named& table) {
      SharedTable found;
      const bool isThere = server.Kept<LoadedTables>().list.Find(table.name, found) != ZOLT_E_TABLE_NOT_FOUND;
      // Only a second miss in a row counts, as a name is noted when it is given, perhaps before
      // its table is listed. Being found in between resets this.
      const bool wasMissed = std::exchange(table.isMissed, !isThere);
      if (!isThere && wasMissed) gone.push_back(table.name);
      return !isThere && wasMissed;
    });
  }
  // Outside the lock, or NameTable would have to wait for these connections.
  for (const std::string& name : gone) TellGone(name);
}

// A failure is ignored and not tried again, since Housekeep has already dropped the name.
void Parent::TellGone(const std::string& name) {
  (void)Attempt([&] {
    QJPLIM_ACTION header = MakeHeader(action::dropTable, name);
    header.flags |= flag::fromChild;
    (void)Ask(header).ReadStatus();
    return Status();
  });
}

}  // namespace zolt
