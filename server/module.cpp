// Functions that the module exports for its host program.
#include "host/api/export.h"
#include "host/api/launch.h"
#include "runtime/process/session.h"
#include "server/captain.h"
#include "server/launch.h"
#include "server/server.h"

ZOLT_EXPORT int qjextent(zolt::QJHandle* host) {
  Exported_QJHandle = host;
  return 0;
}

// The same for hosts that ask for the version of the interface.
ZOLT_EXPORT int qjextver(zolt::QJHandle* host, int* major, int* minor) {
  *major = 7;
  *minor = 1;
  return qjextent(host);
}

namespace zolt {
ZOLT_EXPORT ServerExtension* CreateServer(QJGrid* grid, const ServerOptions* options) __asm__("zolt");

ServerExtension* CreateServer(QJGrid* grid, const ServerOptions* options) {
  (void)zsknls(options->encoding);  // only informs other modules
  const Communicator& world = grid->World();
  if (world.Rank() < world.Size() - 1) {
    return std::make_unique<Captain>(*Exported_QJHandle, *grid, *options).release();
  }
  return std::make_unique<Server>(*Exported_QJHandle, *grid, *options).release();
}

ZOLT_EXPORT ServerExtension* LaunchServer(QJGrid* grid, const ServerOptions* options,
                                          const char* socket) __asm__("gridinit");

ServerExtension* LaunchServer(QJGrid* grid, const ServerOptions* options, const char* socket) {
  (void)zsknls(options->encoding);
  auto launch = std::make_unique<Launch>(*Exported_QJHandle, *grid, *options);
  return launch->ManageInformation(socket) ? launch.release() : nullptr;
}

// Another name of LaunchServer.
ZOLT_EXPORT ServerExtension* LaunchMain(QJGrid* grid, const ServerOptions* options,
                                        const char* socket) __asm__("gridmain");

ServerExtension* LaunchMain(QJGrid* grid, const ServerOptions* options, const char* socket) {
  return LaunchServer(grid, options, socket);
}
}  // namespace zolt
