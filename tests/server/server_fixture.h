// A server in this process, reached over TCP as any other.
#pragma once

#include <gtest/gtest.h>

#include <memory>

#include "client/connection.h"
#include "server/server.h"

namespace zolt {

class ServerTest : public testing::Test {
 protected:
  void Start(const ServerOptions& options = {}) {
    server = std::make_unique<Server>(*host, *grid, options);
    ASSERT_TRUE(server->Start().Ok());
    address.port = server->Port();
  }

  std::unique_ptr<QJHandle> host = CreateHostHandle();
  std::unique_ptr<QJGrid> grid = CreateLocalGrid();
  std::unique_ptr<Server> server;
  ServerAddress address;
};

}  // namespace zolt
