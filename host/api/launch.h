// A server whose program has been started by another one, which tells over a local socket how it should serve
// and talks to it there: see client/launch.h.
#pragma once

#include "host/api/server.h"

namespace zolt {

// "gridinit" of the module. Returns when the server is needed, or null when it isn't.
using LaunchEntry = ServerExtension*(QJGrid*, const ServerOptions*, const char* socket);

}  // namespace zolt
