// Helpers for tests that list, find and drop tables.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <string_view>
#include <vector>

#include "client/tables.h"
#include "runtime/process/keys.h"
#include "tables/columns/row_layout.h"
#include "tests/failure.h"

namespace zolt {

// Adds functions to a fixture that upload small tables to its server.
template <typename Fixture>
class SmallTables : public Fixture {
 protected:
  SmallTables() {
    layout.AddNumVar(U"id");
    layout.AddChrVar(U"name", 5);
  }

  TableUpload Begin(std::string_view name) {
    return {this->address, name, *layout.Columns(), {.recordLength = kRecordLength}};
  }
  // Returns a connection whose client has authenticated to add a table and received its keys. `body` is the
  // data that the header announces.
  Connection BeginByHand(const QJPLIM_ACTION& header, std::span<const std::byte> body = {}) {
    Connection connection = this->Ask(header);
    connection.Write(body);
    connection.Authenticate();
    for (int right = 0; right < 3; ++right) {
      ProtectionEntry entry;
      entry.name = connection.Read<Text>(connection.Read<std::int32_t>());
      entry.key = connection.Read<std::uint64_t>();
      EXPECT_TRUE(WriteKey(entry, right).Ok());
    }
    connection.Write(std::int32_t{0});
    return connection;
  }
  void Load(std::string_view name) {
    TableUpload upload = Begin(name);
    upload.Send(std::vector<std::byte>(10 * kRecordLength));
    upload.Finish();
  }
  std::vector<std::string> Names() const {
    std::vector<std::string> names;
    for (const TableDescription& table : AskTables(this->address)) names.push_back(table.name);
    return names;
  }

  static constexpr std::int32_t kRecordLength = 16;
  RowLayout layout;
};

}  // namespace zolt
