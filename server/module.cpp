// The entries by which a host program finds the server in the loaded module.
#include "host/api/export.h"
#include "server/server.h"

ZOLT_EXPORT int qjextent(zolt::QJHandle* host) {
  Exported_QJHandle = host;
  return 0;
}

namespace zolt {
ZOLT_EXPORT ServerExtension* CreateServer(QJGrid* grid, const ServerOptions* options) __asm__("zolt");

ServerExtension* CreateServer(QJGrid* grid, const ServerOptions* options) {
  return std::make_unique<Server>(*Exported_QJHandle, *grid, *options).release();
}
}  // namespace zolt
