// Fixture with a server in the test process, reached over TCP.
#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <memory>

#include "client/administration.h"
#include "request/wire.h"
#include "server/server.h"
#include "tests/await.h"

namespace zolt {

class ServerTest : public testing::Test {
 protected:
  ServerTest() { std::filesystem::create_directories(directory); }
  ~ServerTest() override {
    server.reset();
    Await([] { return ServerThreads() == 0; });  // the system lists a thread for a moment after its end
    EXPECT_TRUE(std::filesystem::is_empty(directory));
    std::filesystem::remove_all(directory);
  }

  void Start(ServerOptions options = {}) {
    options.directory = directory.u32string();
    server = std::make_unique<Server>(*host, *grid, options);
    ASSERT_TRUE(server->Start().Ok());
    address.port = server->Port();
  }

  // Opens a connection for a request and sends its header.
  Connection Ask(const QJPLIM_ACTION& header) {
    Connection connection(address);
    connection.Write(header);
    return connection;
  }
  // Asks for the version, which any working server returns.
  void ExpectService() { (void)AskVersion(address); }

  static int ServerThreads() {
    int count = 0;
    for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
      std::string name;
      std::ifstream(thread.path() / "comm") >> name;
      count += name == "socketThread" || name == "SoloistThread";
    }
    return count;
  }

  const std::filesystem::path directory =
      std::filesystem::temp_directory_path() / ("zolt_server_test_" + std::to_string(getpid()));
  std::unique_ptr<QJHandle> host = CreateHostHandle();
  std::unique_ptr<QJGrid> grid = CreateLocalGrid();
  std::unique_ptr<Server> server;
  ServerAddress address;
};

}  // namespace zolt
