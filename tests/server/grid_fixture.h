// Fixture with a grid whose processes are threads of the test program, reached over TCP. With `workers` = 0
// it is a server of one process.
#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <thread>
#include <vector>

#include "client/connection.h"
#include "server/captain.h"
#include "server/fast_path/fast_path.h"
#include "server/server.h"
#include "tests/thread_grid.h"

namespace zolt {

class GridTest : public testing::Test {
 protected:
  static constexpr int kWorkers = 3;

  void Start(ServerOptions options = {.memoryPercent = 100}, int workers = kWorkers) {
    if (options.threads == 0) options.threads = 3;  // all processes run on one machine
    const auto group = std::make_shared<ThreadCommunicator::Shared>(workers + 1);
    for (int rank = 0; rank <= workers; ++rank) grids.push_back(std::make_unique<ThreadGrid>(group, rank));
    for (int rank = 0; rank < workers; ++rank) {
      captains.push_back(std::make_unique<Captain>(*host, *grids[static_cast<std::size_t>(rank)], options));
    }
    general = std::make_unique<Server>(*host, *grids.back(), options);
    // Disables the fast path, by which the General answers queries about small tables alone.
    general->Instance().Data<TableCopies>().mostBytes = 0;
    std::vector<std::jthread> starting;
    for (const auto& captain : captains) starting.emplace_back([&] { EXPECT_TRUE(captain->Start().Ok()); });
    EXPECT_TRUE(general->Start().Ok());
    address.port = general->Port();
  }
  ~GridTest() override { general.reset(); }

  InstanceState& Process(std::size_t rank) {
    return rank < captains.size() ? captains[rank]->Instance() : general->Instance();
  }

  const std::unique_ptr<QJHandle> host = CreateHostHandle();
  std::vector<std::unique_ptr<ThreadGrid>> grids;
  std::vector<std::unique_ptr<Captain>> captains;
  std::unique_ptr<Server> general;
  ServerAddress address;
};

}  // namespace zolt
