#include "client/administration.h"
#include "programs/commands/command.h"
#include "programs/commands/messages.h"

namespace zolt {
namespace {

void AddStop(CLI::App& command, const ServerAddress& server) {
  command.callback([&server] {
    StopServer(server);
    PrintInfo("The server is stopping.");
  });
}
const Command kStop("stop", "Stop the server", AddStop, Topic::Server, "stop");

}  // namespace
}  // namespace zolt
