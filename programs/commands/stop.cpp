#include <cstdio>

#include "programs/commands/command.h"

namespace zolt {

void AddStop(CLI::App& app, const ServerAddress& server) {
  app.add_subcommand("stop", "Stop the server")->callback([&server] {
    Connection connection(server);
    connection.Write(MakeHeader(action::terminate));
    connection.AnswerChallenge();
    connection.Expect();
    connection.Expect();
    std::puts("The server is stopping.");
  });
}

}  // namespace zolt
