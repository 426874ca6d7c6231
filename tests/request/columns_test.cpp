// Column lists from clients.
#include "request/columns.h"

#include <gtest/gtest.h>
#include <sys/socket.h>

#include <future>

#include "request/request_state.h"
#include "tables/columns/row_layout.h"
#include "tables/table.h"

namespace zolt {
namespace {

class ColumnsTest : public testing::Test {
 protected:
  ColumnsTest() {
    RowLayout layout;
    layout.AddNumVar(U"age");
    layout.AddChrVar(U"name", 20);
    layout.AddNumVar(U"salary");
    auto table = std::make_shared<ServerTable>();
    table->wideName = U"STAFF";
    table->encoding = CreateTranscoder(kUtf8);
    table->columns = layout.Columns();
    MutableStateOf(ccx).visible.table = std::move(table);
  }

  static std::shared_ptr<QJSocket> Connect(std::unique_ptr<QJSocket>& other) {
    int ends[2];
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    other = std::make_unique<QJSocket>(ends[0]);
    return std::make_shared<QJSocket>(ends[1]);
  }
  std::int32_t Send(TextView text) {
    EXPECT_TRUE(client->WriteAll(std::as_bytes(std::span(text))).status.Ok());
    return static_cast<std::int32_t>(text.size());
  }
  void Grant(std::initializer_list<Text> columns) {
    MutableStateOf(ccx).visible.grant = std::make_shared<const zolt::Grant>(zolt::Grant{{}, columns});
  }

  const std::unique_ptr<QJHandle> host = CreateHostHandle();
  const std::unique_ptr<QJGrid> grid = CreateLocalGrid();
  InstanceState instance{*host, *grid, Role::Soloist, {}};
  std::unique_ptr<QJSocket> client;
  ClientLink link{Connect(client), instance.end};
  RequestContext ccx{instance, link};
};

TEST_F(ColumnsTest, HaveTheRequestedFormats) {
  const std::int32_t names = Send({U"SALARY\0name\0age\0", 16});
  const std::int32_t formats = Send({U"COMMA10.2\0\0", 11});
  std::vector<FormattedColumn> columns;
  ASSERT_TRUE(ReadFormattedColumns(ccx, names, formats, false, columns).Ok());
  ASSERT_EQ(columns.size(), 3u);
  EXPECT_EQ(columns[0].column->name, U"salary");
  EXPECT_EQ(columns[0].format.name, U"COMMA");
  EXPECT_EQ(columns[0].format.width, 10);
  EXPECT_EQ(columns[0].format.d, 2);
  EXPECT_EQ(columns[1].format.name, U"$");
  EXPECT_EQ(columns[1].format.width, 20);
  EXPECT_TRUE(columns[2].format.name.empty());
}

TEST_F(ColumnsTest, CanBeNamedAMillionTimes) {
  link.SetAuthenticated({.percent = 100});
  Text names;
  for (int i = 0; i < 1'000'000; ++i) names += {U'a', U'g', U'e', U'\0'};
  for (const Status status : {Status(), ZOLT_E_NO_MEMORY}) {
    const auto sending = std::async(std::launch::async, [&] { Send(names); });
    std::vector<const qjVar*> columns;
    EXPECT_EQ(ReadColumnNames(ccx, static_cast<std::int32_t>(names.size()), columns), status);
    sending.wait();
    names += U"age";
  }
}

TEST_F(ColumnsTest, AreLimitedByTheGrant) {
  Grant({U"NAME", U"age"});
  const qjVar* column;
  EXPECT_TRUE(FindColumn(ccx, U"Age", column).Ok());
  EXPECT_EQ(FindColumn(ccx, U"salary", column), ZOLT_E_VAR_NOT_GRANTED);
  EXPECT_EQ(FindColumn(ccx, U"boss", column), ZOLT_E_VAR_NOT_GRANTED);  // whether it exists or not
  EXPECT_EQ(FindNumericColumn(ccx, U"name", column), ZOLT_E_VAR_NOT_NUMERIC);
  EXPECT_EQ(AllColumns(ccx).size(), 2u);
  EXPECT_EQ(NumericColumns(ccx).size(), 1u);
  std::vector<const qjVar*> columns;
  EXPECT_EQ(ReadColumnNames(ccx, Send({U"age\0salary\0", 11}), columns), ZOLT_E_VAR_NOT_GRANTED);
}

}  // namespace
}  // namespace zolt
