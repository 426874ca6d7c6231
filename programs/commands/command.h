// The commands of the client program. Each has a file of its own and adds itself to the command line.
#pragma once

#include <CLI/CLI.hpp>

#include "client/connection.h"

namespace zolt {

void AddInfo(CLI::App& app, const ServerAddress& server);
void AddStop(CLI::App& app, const ServerAddress& server);
void AddVersion(CLI::App& app, const ServerAddress& server);

}  // namespace zolt
