// Grants: what they open, and that nobody else can make or widen one.
#include <gtest/gtest.h>

#include "server/signature.h"
#include "tables/columns/row_layout.h"
#include "tests/server/server_fixture.h"
#include "threads/columns.h"
#include "threads/tables.h"

namespace zolt {
namespace {

constexpr std::uint64_t kKey = 0x1122334455667788;

class SignatureTest : public ServerTest {
 protected:
  void Serve(std::uint64_t key) {
    Start({.signingKey = key});
    RowLayout layout;
    for (const TextView name : {U"id", U"age", U"salary"}) layout.AddNumVar(name);
    auto table = std::make_shared<ServerTable>();
    table->name = "STAFF";
    table->wideName = U"STAFF";
    table->encoding = CreateTranscoder(kUtf8);
    table->columns = layout.Columns();
    table->file = std::make_shared<TableFile>(layout.RowLength(), noLimit);
    auto keys = std::make_shared<PublishedKeys>();
    ASSERT_TRUE(keys->Create(*host, directory.u32string(), "STAFF").Ok());
    table->keys = std::move(keys);
    TableList::Reservation name;
    TableList& tables = server->Instance().Kept<LoadedTables>().list;
    ASSERT_TRUE(tables.Reserve("STAFF", name).Ok());
    tables.Publish(std::move(name), std::move(table));
  }

  // The answer to a signed question whether the client may read the table.
  Status Try(const std::string& token, TextView where = {}, std::int32_t action = 41) {
    QJPLIM_ACTION header = MakeHeader(action, "STAFF");
    header.subAction = 1;
    header.flags |= flag::isSigned;
    header.whereLength = static_cast<std::int32_t>(where.size());
    Connection connection = Ask(header);
    connection.Write(static_cast<std::int32_t>(token.size()));
    connection.Write(std::as_bytes(std::span(token)));
    connection.WriteText(where);
    const StatusReply refused = connection.ReadStatus();
    if (refused.status.Failed()) return refused.status;
    connection.Read<Text>(connection.Read<std::int32_t>());
    connection.Write(std::uint64_t{0});
    return connection.ReadStatus().status;
  }

  const MemoryLimit noLimit{.percent = 100};
};

TEST_F(SignatureTest, OpensATableForWhatItNames) {
  Serve(kKey);
  const GrantTerms terms{.action = 41, .tableName = "STAFF"};
  EXPECT_TRUE(Try(MakeToken(kKey, terms)).Ok());
  EXPECT_TRUE(Try(MakeToken(kKey, {.action = 41})).Ok());
  EXPECT_EQ(Try(MakeToken(kKey, {.action = 7, .tableName = "STAFF"})), ZOLT_E_AUTH_FAILED);
  EXPECT_EQ(Try(MakeToken(kKey, {.action = 41, .tableName = "STOCK"})), ZOLT_E_AUTH_FAILED);
  EXPECT_EQ(Try(MakeToken(kKey + 1, terms)), ZOLT_E_AUTH_FAILED);
}

TEST_F(SignatureTest, CannotBeChanged) {
  Serve(kKey);
  const std::string token = MakeToken(kKey, {.action = 41, .tableName = "STAFF", .rowFilter = U"age > 30"});
  for (std::size_t at = 0; at < token.size(); ++at) {
    std::string changed = token;
    changed[at] = static_cast<char>(changed[at] ^ 1);
    const bool isKeyField = at >= 16 && at < 24;  // what it holds doesn't matter
    EXPECT_EQ(Try(changed), isKeyField ? Status() : ZOLT_E_AUTH_FAILED) << at;
    EXPECT_EQ(Try(token.substr(0, at)), ZOLT_E_AUTH_FAILED) << at;
  }
}

TEST_F(SignatureTest, MeansNothingToAServerWithoutAKey) {
  Serve(0);
  EXPECT_EQ(Try(MakeToken(0, {.action = 41, .tableName = "STAFF"})), ZOLT_E_AUTH_FAILED);
}

TEST_F(SignatureTest, LimitsWhatAClauseSees) {
  Serve(kKey);
  const std::string token = MakeToken(
      kKey, {.action = 41, .tableName = "STAFF", .rowFilter = U"salary < 100", .columns = {U"ID\0age\0", 7}});
  EXPECT_TRUE(Try(token, U"age > 30 and id < 5").Ok());
  EXPECT_EQ(Try(token, U"salary > 50"), ZOLT_E_WHERE_INVALID);
  EXPECT_EQ(Try(token, U"age > 1) or (age > 0"), ZOLT_E_WHERE_INVALID);
}

}  // namespace
}  // namespace zolt
