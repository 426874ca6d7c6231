#include <cstdio>

#include "client/administration.h"
#include "programs/commands/command.h"

namespace zolt {
namespace {

void AddVersion(CLI::App& command, const ServerAddress& server) {
  command.callback([&server] {
    const auto version = AskVersion(server);
    std::printf("zolt %d.%d.%d answers on %s:%d.\n", version[0], version[1], version[2], server.host.c_str(),
                server.port);
  });
}
const Command kVersion("version", "Show the version of the server", AddVersion, Topic::Server);

}  // namespace
}  // namespace zolt
