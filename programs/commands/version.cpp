#include <cstdio>
#include <vector>

#include "programs/commands/command.h"

namespace zolt {

void AddVersion(CLI::App& app, const ServerAddress& server) {
  app.add_subcommand("version", "Show the version of the server")->callback([&server] {
    Connection connection(server);
    connection.Write(MakeHeader(action::serverVersion));
    connection.Expect();
    const auto size = connection.Read<std::int32_t>();
    const auto version = connection.Read<std::vector<std::int32_t>>(size / 4);
    std::printf("zolt %d.%d.%d answers on %s:%d.\n", version.at(0), version.at(1), version.at(2),
                server.host.c_str(), server.port);
  });
}

}  // namespace zolt
