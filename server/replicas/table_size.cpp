#include "server/replicas/table_size.h"

#include "request/action_codes.h"
#include "request/wire.h"

namespace zolt {

ReplicaTableSize AskTableSize(const ServerAddress& replica, std::string_view name) {
  Connection connection(replica);
  connection.Write(MakeHeader(action::tableSize, name));
  connection.Expect();
  return connection.Read<ReplicaTableSize>();
}

}  // namespace zolt
