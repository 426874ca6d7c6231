#include <cstdio>

#include "client/administration.h"
#include "programs/commands/command.h"

namespace zolt {

void AddStop(CLI::App& app, const ServerAddress& server) {
  app.add_subcommand("stop", "Stop the server")->callback([&server] {
    StopServer(server);
    std::puts("The server is stopping.");
  });
}

}  // namespace zolt
