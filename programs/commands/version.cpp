#include <cstdio>

#include "client/administration.h"
#include "programs/commands/command.h"

namespace zolt {

void AddVersion(CLI::App& app, const ServerAddress& server) {
  app.add_subcommand("version", "Show the version of the server")->callback([&server] {
    const auto version = AskVersion(server);
    std::printf("zolt %d.%d.%d answers on %s:%d.\n", version[0], version[1], version[2], server.host.c_str(),
                server.port);
  });
}

}  // namespace zolt
