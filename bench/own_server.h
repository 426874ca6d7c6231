#pragma once

#include <cstdlib>
#include <memory>

#include "client/connection.h"
#include "server/server.h"

namespace zolt {

// A single-process server in the process of the benchmark.
struct OwnServer {
  explicit OwnServer(const ServerOptions& options = {}) : server(*host, *grid, options) {
    if (server.Start().Failed()) std::abort();
    address.port = server.Port();
  }

  const std::unique_ptr<QJHandle> host = CreateHostHandle();
  const std::unique_ptr<QJGrid> grid = CreateLocalGrid();
  Server server;
  ServerAddress address;
};

}  // namespace zolt
