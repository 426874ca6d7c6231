#include "client/administration.h"

#include "request/action_codes.h"
#include "request/wire.h"

namespace zolt {

ServerDescription AskServer(const ServerAddress& server) {
  constexpr std::int32_t kAnswered = 1;  // other values are a status
  Connection connection(server);
  connection.Write(MakeHeader(action::serverInfo));
  const auto first = connection.Read<std::int32_t>();
  if (first != kAnswered) {
    throw RequestFailed(connection.ReadMessage(Status(static_cast<std::uint32_t>(first))));
  }
  ServerDescription description{connection.Read<QJPLIM_SERVERINFO>(), {}};
  for (std::int32_t process = 0; process <= description.info.workerCount; ++process) {
    description.machines.push_back(connection.Read<std::string>(connection.Read<std::int32_t>()));
  }
  return description;
}

std::array<std::int32_t, 4> AskVersion(const ServerAddress& server) {
  Connection connection(server);
  connection.Write(MakeHeader(action::serverVersion));
  connection.Expect();
  (void)connection.Read<std::int32_t>();  // size of the record
  return connection.Read<std::array<std::int32_t, 4>>();
}

void StopServer(const ServerAddress& server) {
  Connection connection(server);
  connection.Write(MakeHeader(action::terminate));
  connection.AnswerChallenge();
  connection.Expect();
  connection.Expect();
}

}  // namespace zolt
