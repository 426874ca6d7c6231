// A server as its clients see it. One process and a grid answer alike, so these tests run with each.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "client/administration.h"
#include "client/tables.h"
#include "request/wire.h"
#include "tables/columns/row_layout.h"
#include "tests/failure.h"
#include "tests/server_program.h"
#include "tests/upload.h"

namespace zolt {

class ServiceTest : public testing::TestWithParam<int> {
 protected:
  using Column = TestColumn;

  ~ServiceTest() override {
    for (const TableDescription& table : AskTables(address)) AskDrop(address, table.name);
  }

  // Opens a connection for a request and sends its header.
  Connection Ask(const QJPLIM_ACTION& header) const {
    Connection connection(address);
    connection.Write(header);
    return connection;
  }
  // Asks for the version, which any server tells as long as it works.
  void ExpectService() const { (void)AskVersion(address); }

  void AddTable(const std::string& name, const std::vector<Column>& columns) const {
    Upload(address, name, TestRows(columns));
  }

  static std::vector<pid_t> Members() { return Server(GetParam()).Members(); }

  // One of each kind for all tests that a program runs.
  static ServerProgram& Server(int processes) {
    static std::map<int, ServerProgram> servers;
    std::optional<AllTogether> together;
    if (processes > 2) together.emplace();
    return servers.try_emplace(processes, processes).first->second;
  }

  const ServerAddress address = Server(GetParam()).Address();
};

// Alone, a General with one worker, one with more workers than some tables have rows. The last one shares all
// work with these, while the other makes models of small tables by itself.
inline const auto kProcesses = testing::Values(1, 2, 5);

}  // namespace zolt
