// Fixture for tests that see the server as clients do. A single process and grids must have the same results,
// so each test runs with servers of several sizes.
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

// The parameter is the number of processes.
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
  // Asks for the version, which any working server returns.
  void ExpectService() const { (void)AskVersion(address); }

  void AddTable(const std::string& name, const std::vector<Column>& columns) const {
    Upload(address, name, TestRows(columns));
  }

  static std::vector<pid_t> ProcessIds() { return Server(GetParam()).ProcessIds(); }

  // One server of each size, shared by all tests that a program runs.
  static ServerProgram& Server(int processes) {
    static std::map<int, ServerProgram> servers;
    std::optional<FastPathDisabled> together;
    if (processes > 2) together.emplace();
    return servers.try_emplace(processes, processes).first->second;
  }

  const ServerAddress address = Server(GetParam()).Address();
};

// A single process, a General with one worker process, and one with more worker processes than some tables
// have rows. In the last one all processes take part in every request, while the General of the other fits
// models for small tables itself.
inline const auto kProcesses = testing::Values(1, 2, 5);

}  // namespace zolt
