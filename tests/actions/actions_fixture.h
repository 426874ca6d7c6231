// Fixture with a server in the test's own process and tables that the test creates directly.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <optional>
#include <thread>
#include <vector>

#include "client/connection.h"
#include "request/tables.h"
#include "server/serve.h"
#include "tables/columns/row_layout.h"
#include "tests/marked_file.h"
#include "tests/test_rows.h"

namespace zolt {

class ActionsTest : public testing::Test {
 protected:
  using Column = TestColumn;

  ActionsTest() { UseThreads(2); }
  ~ActionsTest() override { Stop(); }

  // Restarts the server without tables.
  void UseThreads(int threads) {
    Stop();
    instance =
        std::make_unique<InstanceState>(*host, *grid, Role::Soloist, ServerOptions{.threads = threads});
    ASSERT_TRUE(QJListener::Listen(0, QJListener::Reach::ThisHost, listener).Ok());
    address.port = listener->Port();
    serving = std::thread([this] {
      while (std::shared_ptr<QJSocket> client = listener->Accept()) {
        Serve(*instance, admission, std::move(client), false);
      }
    });
  }
  void Stop() {
    if (!serving.joinable()) return;
    listener->Shutdown();
    serving.join();
  }

  // Adds a table of one block. It begins with a column `kind` of empty texts.
  void AddTable(const std::string& name, const std::vector<Column>& columns) {
    const TestRows rows(columns);
    Publish(name, rows.Layout(), {rows.Bytes(0, rows.Count())});
  }

  // Marks rows of a table as deleted, by number.
  void Delete(const std::string& name, const std::vector<std::size_t>& rows) {
    TableList& tables = instance->Data<LoadedTables>().list;
    SharedTable table;
    ASSERT_TRUE(tables.Find(name, table).Ok());
    auto next = std::make_shared<ServerTable>(*table);
    next->file = MarkRows(*table->file, [&](std::size_t row) {
      return std::ranges::count(rows, row) ? RowMark::Deleted : RowMark::Live;
    });
    ASSERT_TRUE(tables.Replace(*table, next).Ok());
  }

  // Publishes a table with the given blocks.
  std::shared_ptr<ServerTable> Publish(const std::string& name, const RowLayout& layout,
                                       const std::vector<std::vector<std::byte>>& blocks,
                                       bool compress = false) {
    auto& tables = instance->Data<LoadedTables>();
    const auto table = std::make_shared<ServerTable>();
    table->name = name;
    table->encoding = CreateTranscoder(kUtf8);
    table->columns = layout.Columns();
    table->file = std::make_shared<TableFile>(layout.RowLength(), tables.Limit(), compress);
    for (const auto& rows : blocks) EXPECT_TRUE(table->file->AddBufToFile(rows).Ok());
    table->file->globalRows = table->file->liveRows = table->file->LocalRows();

    TableList::Reservation place;
    EXPECT_TRUE(tables.list.Reserve(name, place).Ok());
    tables.list.Publish(std::move(place), table);
    return table;
  }

  std::unique_ptr<QJHandle> host = CreateHostHandle();
  std::unique_ptr<QJGrid> grid = CreateLocalGrid();
  std::unique_ptr<InstanceState> instance;
  StatusBlock figures;
  std::atomic<int> mostRequests = 1;
  Admission admission{mostRequests, figures};
  std::unique_ptr<QJListener> listener;
  ServerAddress address;
  std::thread serving;
};

}  // namespace zolt
