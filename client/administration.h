// What clients ask of the server itself. Failures are thrown, as by a connection.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "client/connection.h"
#include "request/server_records.h"

namespace zolt {

struct ServerDescription {
  QJPLIM_SERVERINFO info;
  std::vector<std::string> machines;  // of its processes; the last one answers
};

ServerDescription AskServer(const ServerAddress& server);
std::array<std::int32_t, 4> AskVersion(const ServerAddress& server);
// Returns when the server has agreed; it ends soon after.
void StopServer(const ServerAddress& server);

}  // namespace zolt
