// Requests about the server itself. Errors are thrown as by Connection.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "client/connection.h"
#include "request/server_records.h"

namespace zolt {

// Version and settings of a server, and the machines on which its processes run.
struct ServerDescription {
  QJPLIM_SERVERINFO info;
  std::vector<std::string> machines;  // host names of all processes; the last one is the coordinator
};

ServerDescription AskServer(const ServerAddress& server);
std::array<std::int32_t, 4> AskVersion(const ServerAddress& server);
// Returns when the server has accepted the request; it ends shortly afterwards.
void StopServer(const ServerAddress& server);

}  // namespace zolt
