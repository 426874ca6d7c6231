// The command-line client.
#include <cstdio>

#include "programs/commands/command.h"

int main(int argc, char** argv) {
  CLI::App app("Talks to a zolt server.");
  app.require_subcommand(1);
  zolt::ServerAddress server;
  app.add_option("--host", server.host, "Machine of the server")->capture_default_str();
  app.add_option("--port", server.port, "Port of the server")->envname("ZOLT_PORT")->required();
  zolt::AddColumn(app, server);
  zolt::AddColumns(app, server);
  zolt::AddCompress(app, server);
  zolt::AddCount(app, server);
  zolt::AddDrop(app, server);
  zolt::AddInfo(app, server);
  zolt::AddLoad(app, server);
  zolt::AddStop(app, server);
  zolt::AddSummary(app, server);
  zolt::AddTables(app, server);
  zolt::AddVersion(app, server);
  try {
    app.parse(argc, argv);
  } catch (const CLI::ParseError& error) {
    return app.exit(error);
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
}
