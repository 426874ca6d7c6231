// Launching a server from another program, which configures and controls it over a local socket: see
// client/launch.h.
#pragma once

#include "host/api/server.h"

namespace zolt {

// The function "gridinit" of the module. Returns when the server is needed, or null if it isn't.
using LaunchEntry = ServerExtension*(QJGrid*, const ServerOptions*, const char* socket);

}  // namespace zolt
