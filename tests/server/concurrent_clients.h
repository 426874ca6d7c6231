// Load test with many clients.
#pragma once

#include <gmock/gmock.h>

#include <atomic>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "client/columns.h"
#include "client/tables.h"
#include "tables/columns/row_layout.h"

namespace zolt {

// Runs fifty clients at once, which load, count and drop each other's tables in a thousand requests. The test
// ends by its time limit if the server has a deadlock.
inline void RunConcurrentClients(const ServerAddress& address) {
  RowLayout layout;
  layout.AddNumVar(U"x");
  const auto load = [&](const std::string& name, std::size_t rows) {
    TableUpload upload(address, name, *layout.Columns(), {.recordLength = 8});
    upload.Send(std::vector<std::byte>(8 * rows));
    upload.Finish();
  };
  std::atomic<int> answered = 0;
  std::vector<std::jthread> clients;
  for (unsigned client = 0; client < 50; ++client) {
    clients.emplace_back([&, client] {
      std::mt19937 random(client);
      for (int round = 0; round < 20; ++round) {
        const std::string name = "T" + std::to_string(random() % 10);
        try {
          switch (random() % 4) {
            case 0: load(name, random() % 5); break;
            case 1: AskDrop(address, name); break;
            case 2: EXPECT_LT(AskNumRows(address, {name}), 5); break;
            default: AskTables(address);
          }
          ++answered;
        } catch (const RequestFailed& failed) {
          EXPECT_THAT(failed.reply.status,
                      testing::AnyOf(ZOLT_E_TABLE_EXISTS, ZOLT_E_TABLE_NOT_FOUND, ZOLT_E_TABLE_IN_CHANGE));
        }
      }
    });
  }
  clients.clear();
  EXPECT_GT(answered, 300);
}

}  // namespace zolt
