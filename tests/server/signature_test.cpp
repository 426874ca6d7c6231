// Grants: what they allow, and that clients can neither forge nor extend them.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "actions/changes/wire.h"
#include "actions/networks/wire.h"
#include "actions/stats/wire.h"
#include "actions/texts/wire.h"
#include "client/columns.h"
#include "client/rules.h"
#include "client/statistics.h"
#include "client/tables.h"
#include "host/api/missing.h"
#include "request/action_codes.h"
#include "request/columns.h"
#include "request/flags.h"
#include "request/signature.h"
#include "request/tables.h"
#include "request/wire.h"
#include "tables/columns/row_layout.h"
#include "tests/failure.h"
#include "tests/server/server_fixture.h"
#include "tests/upload.h"

// Records whose fields are mostly zero.
#pragma GCC diagnostic ignored "-Wmissing-field-initializers"

namespace zolt {
namespace {

constexpr std::uint64_t kKey = 0x1122334455667788;

class SignatureTest : public ServerTest {
 protected:
  void Serve(std::uint64_t key) {
    Start({.signingKey = key});
    RowLayout layout;
    for (const TextView name : {U"id", U"age", U"salary"}) layout.AddNumVar(name);
    layout.AddChrVar(U"town", 4);
    auto table = std::make_shared<ServerTable>();
    table->name = "STAFF";
    table->wideName = U"STAFF";
    table->encoding = CreateTranscoder(kUtf8);
    table->columns = layout.Columns();
    table->file = std::make_shared<TableFile>(layout.RowLength(), noLimit);
    for (int id = 0; id < 100; ++id) {
      ASSERT_TRUE(
          table->file->AddBufToFile(RowWriter(layout).Add(id).Add(id).Add(1000 - 10 * id).Add("Bern").Take())
              .Ok());
    }
    auto keys = std::make_shared<PublishedKeys>();
    ASSERT_TRUE(keys->Create(*host, directory.u32string(), "STAFF").Ok());
    table->keys = std::move(keys);
    TableList::Reservation name;
    TableList& tables = server->Instance().Data<LoadedTables>().list;
    ASSERT_TRUE(tables.Reserve("STAFF", name).Ok());
    tables.Publish(std::move(name), std::move(table));
  }

  // Asks with a signed request whether the client may read the table.
  Status Try(const std::string& token, TextView where = {}, std::int32_t action = 41) {
    QJPLIM_ACTION header = MakeHeader(action, "STAFF");
    header.subAction = 1;
    header.flags |= flag::isSigned;
    Connection connection(address);
    return Begin(connection, header, token, where);
  }

  // Counts the rows of a signed request with a computed column `x`.
  Status Count(const std::string& token, TextView where, TextView program, std::int64_t& rows) {
    QJPLIM_ACTION header = MakeHeader(action::numRows, "STAFF");
    header.flags |= flag::isSigned | flag::computedColumns;
    Connection connection(address);
    const Status status = Begin(connection, header, token, where, program);
    if (status.Failed()) return status;
    connection.Expect();
    rows = connection.Read<std::int64_t>();
    return {};
  }

  // After the clause come the names that the header announces.
  static Status Begin(Connection& connection, QJPLIM_ACTION header, const std::string& token, TextView where,
                      TextView program = {}) {
    header.whereLength = static_cast<std::int32_t>(where.size()) - header.groupLength;
    connection.Write(header);
    connection.Write(static_cast<std::int32_t>(token.size()));
    connection.Write(std::as_bytes(std::span(token)));
    connection.WriteText(where);
    if (!program.empty()) {
      connection.Write(QJPLIM_COMPUTEDCOL_PARMS{{U'x'}, static_cast<std::int32_t>(program.size()), {}});
      connection.WriteText(program);
    }
    const StatusReply refused = connection.ReadStatus();
    if (refused.status.Failed()) return refused.status;
    connection.Read<Text>(connection.Read<std::int32_t>());
    connection.Write(std::uint64_t{0});
    return connection.ReadStatus().status;
  }

  // Begins a request that reads a further table, with a grant for each.
  static void Begin(Connection& connection, std::int32_t action, const std::string& table,
                    const GrantTerms& further, std::int32_t subAction = 0, TextView rowFilter = {},
                    const GroupBySpec* groups = nullptr) {
    QJPLIM_ACTION header = MakeHeader(action, table);
    if (groups) header.flags2 |= flag2::groupBySpecification;
    header.subAction = subAction;
    header.flags |= flag::isSigned | 0x2000000;
    header.flags2 |= flag2::multiTable;
    const auto write = [&](const std::string& token) {
      connection.Write(static_cast<std::int32_t>(token.size()));
      connection.Write(std::as_bytes(std::span(token)));
    };
    connection.Write(header);
    write(MakeToken(kKey, {.action = action, .tableName = table, .rowFilter = rowFilter}));
    const std::string name(further.tableName);
    connection.Write(QJPLIM_MULTITABLE{.namesLength = static_cast<std::int32_t>(name.size() + 1)});
    connection.Write(std::as_bytes(std::span(name.c_str(), name.size() + 1)));
    if (groups) connection.Write(*groups);
    connection.AnswerChallenge();
    EXPECT_EQ(connection.Read<std::uint32_t>(), ZOLT_E_SIGNATURE_WANTED.Code());
    connection.Read<std::array<std::int32_t, 4>>();  // what the grant must be for
    connection.Read<std::string>(static_cast<std::int32_t>(name.size()));
    write(MakeToken(kKey, further));
    connection.Expect();
  }

  const MemoryLimit noLimit{.percent = 100};
};

TEST_F(SignatureTest, AllowsTheActionsThatItNames) {
  Serve(kKey);
  const GrantTerms terms{.action = 41, .tableName = "STAFF"};
  EXPECT_TRUE(Try(MakeToken(kKey, terms)).Ok());
  EXPECT_TRUE(Try(MakeToken(kKey, {.action = 41})).Ok());
  EXPECT_EQ(Try(MakeToken(kKey, {.action = 7, .tableName = "STAFF"})), ZOLT_E_AUTH_FAILED);
  EXPECT_EQ(Try(MakeToken(kKey, {.action = 41, .tableName = "STOCK"})), ZOLT_E_AUTH_FAILED);
  EXPECT_EQ(Try(MakeToken(kKey + 1, terms)), ZOLT_E_AUTH_FAILED);
}

// A grant for any action on a table allows reading its rows. A grant for a new table allows reading no other
// one.
TEST_F(SignatureTest, AllowsReadingTheTableThatItNames) {
  Serve(kKey);
  const auto fetch = [&](std::int32_t granted, std::string_view name) {
    return Try(MakeToken(kKey, {.action = granted, .tableName = name}), {}, action::fetchRowsOBY);
  };
  EXPECT_TRUE(fetch(action::summary, "STAFF").Ok());
  EXPECT_TRUE(fetch(action::addTable, "STAFF").Ok());
  EXPECT_EQ(fetch(action::addTable, "STOCK"), ZOLT_E_AUTH_FAILED);
  EXPECT_EQ(fetch(action::promote, "STOCK"), ZOLT_E_AUTH_FAILED);
}

TEST_F(SignatureTest, CannotBeChanged) {
  Serve(kKey);
  const std::string token = MakeToken(kKey, {.action = 41, .tableName = "STAFF", .rowFilter = U"age > 30"});
  for (std::size_t at = 0; at < token.size(); ++at) {
    std::string changed = token;
    changed[at] = static_cast<char>(changed[at] ^ 1);
    const bool isKeyField = at >= 16 && at < 24;  // its value doesn't matter
    EXPECT_EQ(Try(changed), isKeyField ? Status() : ZOLT_E_AUTH_FAILED) << at;
    EXPECT_EQ(Try(token.substr(0, at)), ZOLT_E_AUTH_FAILED) << at;
  }
}

TEST_F(SignatureTest, IsInvalidWithoutASigningKey) {
  Serve(0);
  EXPECT_EQ(Try(MakeToken(0, {.action = 41, .tableName = "STAFF"})), ZOLT_E_AUTH_FAILED);
}

TEST_F(SignatureTest, NeedsNoKey) {
  Serve(kKey);
  QJPLIM_ACTION header = MakeHeader(action::purgeTemptables);
  header.flags |= flag::isSigned;
  const std::string token = MakeToken(kKey, {.action = action::purgeTemptables});
  Connection connection(address);
  connection.Write(header);
  connection.Write(static_cast<std::int32_t>(token.size()));
  connection.Write(std::as_bytes(std::span(token)));
  EXPECT_EQ(connection.Read<std::int32_t>(), 0);
  EXPECT_EQ(connection.Read<std::int32_t>(), 0);  // the length of the name
  connection.Write(std::uint64_t{0});
  connection.Expect();
  connection.Expect();
  EXPECT_EQ(connection.Read<std::int64_t>(), 0);
}

TEST_F(SignatureTest, LimitsClauses) {
  Serve(kKey);
  const std::string token = MakeToken(
      kKey, {.action = 41, .tableName = "STAFF", .rowFilter = U"salary < 100", .columns = {U"ID\0age\0", 7}});
  EXPECT_TRUE(Try(token, U"age > 30 and id < 5").Ok());
  EXPECT_EQ(Try(token, U"salary > 50"), ZOLT_E_WHERE_UNKNOWN_VAR);
  EXPECT_EQ(Try(token, U"age > 1) or (age > 0"), ZOLT_E_WHERE_INVALID);

  const std::string nothing = MakeToken(kKey, {.action = 41, .tableName = "STAFF", .columns = {U"\0", 1}});
  EXPECT_EQ(Try(nothing, U"age > 30"), ZOLT_E_WHERE_UNKNOWN_VAR);
}

// Partition keys are values of columns.
TEST_F(SignatureTest, LimitsPartitionKeys) {
  Serve(kKey);
  RowLayout layout;
  layout.AddNumVar(U"id");
  layout.AddChrVar(U"town", 8);
  TableUpload(address, "HOMES", *layout.Columns(), {.recordLength = 16, .partitionBy = {U"town\0", 5}})
      .Finish();
  const auto ask = [&](std::int32_t action, std::uint32_t flags, const GrantTerms& terms) {
    QJPLIM_ACTION header = MakeHeader(action, "HOMES");
    header.flags |= flag::isSigned | flags;
    Connection connection(address);
    const Status status = Begin(connection, header, MakeToken(kKey, terms), {});
    return status.Failed() ? status : connection.ReadStatus().status;
  };
  const TextView id(U"id\0", 3), both(U"id\0town\0", 8);
  EXPECT_TRUE(ask(43, 0, {.action = 43, .columns = both}).Ok());
  EXPECT_EQ(ask(43, 0, {.action = 43, .columns = id}), ZOLT_E_VAR_NOT_GRANTED);
  EXPECT_EQ(ask(43, 0, {.action = 43, .rowFilter = U"id < 5"}), ZOLT_E_NOT_AUTHORIZED);
  EXPECT_TRUE(ask(41, flag::byPartition, {.action = 41, .columns = both}).Ok());
  EXPECT_EQ(ask(41, flag::byPartition, {.action = 41, .columns = id}), ZOLT_E_VAR_NOT_GRANTED);
}

TEST_F(SignatureTest, LimitsGroupColumns) {
  Serve(kKey);
  const std::string token = MakeToken(kKey, {.action = action::summary, .columns = {U"id\0age\0", 7}});
  const auto ask = [&](TextView by) {
    QJPLIM_ACTION header = MakeHeader(action::summary, "STAFF");
    header.flags |= flag::isSigned;
    header.groupLength = static_cast<std::int32_t>(by.size());
    Connection connection(address);
    const Status status = Begin(connection, header, token, by);
    if (status.Failed()) return status;
    connection.Write(QJPLIM_SUMMARY_PARMS{});
    return connection.ReadStatus().status;
  };
  EXPECT_TRUE(ask({U"age\0", 4}).Ok());
  EXPECT_EQ(ask({U"age\0salary\0", 11}), ZOLT_E_VAR_NOT_GRANTED);
}

TEST_F(SignatureTest, LimitsLevels) {
  Serve(kKey);
  RowLayout layout;
  for (const TextView name : {U"town", U"name"}) layout.AddChrVar(name, 8);
  TableUpload(address, "HOMES", *layout.Columns(), {.recordLength = 16, .withLevels = true}).Finish();
  const auto ask = [&](TextView column, TextView granted, std::int32_t& columns) {
    QJPLIM_ACTION header = MakeHeader(action::classLevels, "HOMES");
    header.flags |= flag::isSigned;
    FillField(header.firstColumn, column);
    Connection connection(address);
    const std::string token = MakeToken(kKey, {.action = action::classLevels, .columns = granted});
    const Status status = Begin(connection, header, token, {});
    const Status answer = status.Failed() ? status : connection.ReadStatus().status;
    columns = connection.Read<std::int32_t>();
    return answer;
  };
  std::int32_t columns = 0;
  EXPECT_TRUE(ask({}, {}, columns).Ok());
  EXPECT_EQ(columns, 2);
  EXPECT_TRUE(ask({}, {U"town\0", 5}, columns).Ok());
  EXPECT_EQ(columns, 1);
  EXPECT_EQ(ask(U"name", {U"town\0", 5}, columns), ZOLT_E_VAR_NOT_GRANTED);
  EXPECT_EQ(ask({}, {U"age\0", 4}, columns), ZOLT_E_NO_CLASS_COLUMNS);
  EXPECT_EQ(columns, 0);
}

// Programs run only on the rows that the client may see, so they can't aggregate others.
TEST_F(SignatureTest, LimitsPrograms) {
  Serve(kKey);
  const std::string token = MakeToken(
      kKey, {.action = 18, .tableName = "STAFF", .rowFilter = U"salary < 100", .columns = {U"ID\0age\0", 7}});
  std::int64_t rows = 0;
  EXPECT_TRUE(Count(token, U"x < 95", U"x = age", rows).Ok());
  EXPECT_EQ(rows, 4);
  EXPECT_TRUE(Count(token, U"x < 500", U"x + id", rows).Ok());
  EXPECT_EQ(rows, 5);  // 91, 91 + 92 and so on
  EXPECT_EQ(Count(token, U"x > 4", U"x = salary", rows), ZOLT_E_VAR_NOT_GRANTED);
  // A variable of the program, not the column.
  EXPECT_EQ(Count(token, U"x > 4", U"salary = 1; x = 5", rows), Status());
  EXPECT_EQ(rows, 9);
  EXPECT_EQ(Count(token, U"x > 4 and salary > 0", U"x = age", rows), ZOLT_E_WHERE_UNKNOWN_VAR);
}

// Changes affect only rows and columns that the client may use.
TEST_F(SignatureTest, LimitsChanges) {
  Serve(kKey);
  const TextView some(U"ID\0age\0", 7);
  const auto begin = [&](Connection& connection, QJPLIM_ACTION header, TextView columns = {}) {
    header.flags |= flag::isSigned;
    const GrantTerms terms{
        .action = header.action, .tableName = "STAFF", .rowFilter = U"salary < 100", .columns = columns};
    EXPECT_TRUE(Begin(connection, header, MakeToken(kKey, terms), {}).Ok());
  };
  // `length`: the new length of the texts in `town`, unless it is 0.
  const auto update = [&](TextView columns, TextView program, std::int32_t length = 0) {
    Connection connection(address);
    begin(connection, MakeHeader(action::update, "STAFF"), columns);
    QJPLIM_APPEND_PARMS parameters{.options = QJPLIM_APPEND_PARMS::kProgram};
    if (length > 0) {
      parameters.options |= QJPLIM_APPEND_PARMS::kLengths;
      parameters.nameCount = parameters.offsetCount = 1;
      parameters.namesLength = 5;
    }
    connection.Write(parameters);
    if (length > 0) {
      connection.WriteText({U"town\0", 5});
      connection.Write(std::array{0, length});
    }
    connection.Write(static_cast<std::int32_t>(program.size()));
    connection.WriteText(program);
    return connection.ReadStatus().status;
  };
  EXPECT_EQ(update(some, U"salary = 5000"), ZOLT_E_VAR_NOT_GRANTED);
  EXPECT_EQ(update(some, U"age = salary"), ZOLT_E_VAR_NOT_GRANTED);
  EXPECT_TRUE(update(some, U"age = -1").Ok());
  EXPECT_EQ(update(some, U"age = -1", 9), ZOLT_E_VAR_NOT_GRANTED);
  EXPECT_TRUE(update({}, U"town = 'New York'", 9).Ok());
  for (const TextView where : {U"age = -1", U"town = 'New York'"}) {
    std::int64_t changed = 0;
    EXPECT_TRUE(Count(MakeToken(kKey, {.action = action::numRows}), where, U"x = 1", changed).Ok());
    EXPECT_EQ(changed, 9);
  }

  const auto append = [&](TextView columns) {
    Connection connection(address);
    begin(connection, MakeHeader(action::appendTable, "STAFF"), columns);
    connection.Write(QJPLIM_APPEND_PARMS{.rowLength = 40});
    return connection.ReadStatus().status;
  };
  EXPECT_EQ(append(some), ZOLT_E_VAR_NOT_GRANTED);  // whole rows have all columns
  EXPECT_TRUE(append({}).Ok());

  Connection connection(address);
  begin(connection, MakeHeader(action::deleteRows, "STAFF"));
  connection.Expect();
  connection.Read<std::int32_t>();
  EXPECT_EQ(connection.Read<QJPLIM_DELETEROWS>().changed, 9);
}

// All columns of a rule or a sequence are read from its table.
TEST_F(SignatureTest, LimitsRulesOfBasketScoring) {
  Serve(kKey);
  RowLayout baskets;
  baskets.AddNumVar(U"basket");
  baskets.AddChrVar(U"item", 8);
  TableUpload upload(address, "BASKETS", *baskets.Columns(), {.recordLength = 16});
  for (const char* const item : {"a", "b"}) upload.Send(RowWriter(baskets).Add(1).Add(item).Take());
  upload.Finish();

  RowLayout rules;
  for (const TextView name : {U"_NumLHS_", U"_NumRHS_"}) rules.AddNumVar(name);
  for (const TextView name : {U"_Rule_", U"item1", U"item2", U"item3"}) rules.AddChrVar(name, 8);
  TableUpload ruleTable(address, "RULES", *rules.Columns(), {.recordLength = 48});
  ruleTable.Send(RowWriter(rules).Add(1).Add(1).Add("a ==> b").Add("a").Add("").Add("b").Take());
  ruleTable.Finish();

  RowLayout sequences;
  for (const TextView name : {U"item1", U"sep1", U"item2", U"_Sequ_"}) sequences.AddChrVar(name, 8);
  TableUpload sequenceTable(address, "SEQUENCES", *sequences.Columns(), {.recordLength = 32});
  sequenceTable.Send(RowWriter(sequences).Add("a").Add(" &").Add("b").Add("a & b").Take());
  sequenceTable.Finish();

  const auto score = [&](std::string_view table, std::uint32_t flags, const std::vector<Text>& columns) {
    const Text granted = JoinNames(columns);
    Connection connection(address);
    Begin(connection, action::arm, "BASKETS",
          {.action = action::fetchRows, .tableName = table, .columns = granted});
    ARMParms parameters = BasketRequest::UsualParameters();
    FillField(parameters.tranName, U"basket");
    FillField(parameters.itemName, U"item");
    parameters.flags = flags;
    connection.Write(parameters);
    return connection.ReadStatus().status;
  };
  const struct {
    std::string_view table;
    std::uint32_t flags;
    std::vector<Text> columns;
  } cases[] = {
      {"RULES", ARMParms::kScoreRules, {U"_NumLHS_", U"_NumRHS_", U"_Rule_", U"item1", U"item2", U"item3"}},
      {"SEQUENCES", ARMParms::kScoreSequences, {U"item1", U"sep1", U"item2", U"_Sequ_"}},
  };
  for (const auto& [table, flags, columns] : cases) {
    EXPECT_EQ(score(table, flags, columns), Status());
    for (std::size_t i = 0; i < columns.size(); ++i) {
      std::vector<Text> some = columns;
      some.erase(some.begin() + static_cast<std::ptrdiff_t>(i));
      EXPECT_EQ(score(table, flags, some), ZOLT_E_VAR_NOT_GRANTED) << table << ' ' << i;
    }
  }
}

// A client that may read part of a table appends no more than this part.
TEST_F(SignatureTest, LimitsAppendedTables) {
  Serve(kKey);
  RowLayout layout;
  layout.AddNumVar(U"salary");
  layout.AddNumVar(U"age");
  const auto append = [&](TextView columns) {
    TableUpload(address, "MINE", *layout.Columns(), {.recordLength = 16}).Finish();
    Connection connection(address);
    Begin(connection, action::settables, "MINE",
          {.action = action::fetchRows,
           .tableName = "STAFF",
           .rowFilter = U"salary < 100",
           .columns = columns});
    const Status status = connection.ReadStatus().status;
    const std::int64_t rows = AskNumRows(address, {"MINE"});
    AskDrop(address, "MINE");
    return std::pair(status, rows);
  };
  EXPECT_EQ(append(TextView(U"id\0age\0", 7)), std::pair(Status(ZOLT_E_VAR_NOT_GRANTED), std::int64_t{0}));
  EXPECT_EQ(append({}), std::pair(Status(), std::int64_t{9}));
}

// Groups that a table lists are values of its columns.
TEST_F(SignatureTest, LimitsGroupSelection) {
  Serve(kKey);
  RowLayout groups;
  groups.AddNumVar(U"age");
  groups.AddChrVar(U"age_f", 8);
  TableUpload upload(address, "AGES", *groups.Columns(), {.recordLength = 16, .flags = upload::ofGroups});
  upload.Send(RowWriter(groups).Add(30).Add("30").Take());
  upload.Finish();
  const auto ask = [&](TextView columns) {
    const GroupBySpec all{};
    Connection connection(address);
    Begin(connection, action::summary, "STAFF",
          {.action = action::fetchRows, .tableName = "AGES", .columns = columns}, 0, {}, &all);
    connection.Write(QJPLIM_SUMMARY_PARMS{});
    return connection.ReadStatus().status;
  };
  EXPECT_EQ(ask({}), Status());
  EXPECT_EQ(ask(TextView(U"age_f\0", 6)), ZOLT_E_VAR_NOT_GRANTED);
}

// A client that sees part of a table can't change the whole table, nor read results about it.
TEST_F(SignatureTest, ProtectsHiddenRowsFromChanges) {
  Serve(kKey);
  const auto ask = [&](std::int32_t action, std::int32_t subAction, const GrantTerms& limits) {
    QJPLIM_ACTION header = MakeHeader(action, "STAFF");
    header.flags |= flag::isSigned;
    header.subAction = subAction;
    GrantTerms terms = limits;
    terms.action = action;
    Connection connection(address);
    return Begin(connection, header, MakeToken(kKey, terms), {});
  };
  const GrantTerms someRows{.rowFilter = U"age > 2"}, someColumns{.columns = {U"id\0age\0", 7}};
  const struct {
    std::int32_t action, subAction;
    bool needsColumns;
  } cases[] = {
      {action::partitionInfo, 0, false},
      {action::distributionInfo, 0, false},
      {action::computedColumn, 0, false},  // The program would be `retain m 0; before = m; m = salary;`.
      {action::removeTable, action::computedColumn, false},
      {action::settables, append::replaceRows, true},
      {action::settables, append::dropPartitioning, true},
      {action::setTableLifetime, 0, true},
      {action::promote, 0, true},
      {action::removeTable, action::addTable, true},
      {action::dropTable, 0, true},
  };
  for (const auto& [action, subAction, needsColumns] : cases) {
    SCOPED_TRACE("action " + std::to_string(action));
    EXPECT_EQ(ask(action, subAction, someRows), ZOLT_E_NOT_AUTHORIZED);
    EXPECT_EQ(ask(action, subAction, someColumns) == ZOLT_E_NOT_AUTHORIZED, needsColumns);
  }
  EXPECT_EQ(AskTables(address).size(), 1u);

  Upload(address, "MINE", TestRows({{U"age", {1, 2, 3}}}));
  Connection connection(address);
  Begin(connection, action::settables, "MINE", {.action = action::fetchRows, .tableName = "STAFF"},
        append::replaceRows);
  EXPECT_EQ(connection.ReadStatus().status, Status());
  EXPECT_EQ(ask(action::dropTable, 0, {}), Status());
}

// The grant is valid for any temporary table, whose name can't be guessed, and the request adds permanent
// keys.
TEST_F(SignatureTest, RenamesNoPermanentTable) {
  Serve(kKey);
  QJPLIM_ACTION header = MakeHeader(action::promote, "STAFF");
  std::ranges::copy(std::string_view("MINE"), header.tableName + std::strlen("STAFF") + 1);
  header.flags |= flag::isSigned;
  header.subAction = kRenameLasting;
  for (const std::string_view name : {"", "MINE", "STAFF"}) {
    Connection connection(address);
    (void)Begin(connection, header, MakeToken(kKey, {.action = action::promote, .tableName = name}), {});
    EXPECT_EQ(StatusOfRequest([&] { connection.Authenticate(); }), ZOLT_E_TABLE_NOT_TEMPORARY);
  }
  EXPECT_TRUE(HasTable(address, "STAFF"));
}

// A client that may read part of a saved network can't get its weights by training it further.
TEST_F(SignatureTest, LimitsModels) {
  Serve(kKey);
  const TestRows savedNetwork({{U"_StdData_", {2, kMissing}},
                               {U"_NodeType_", {1, 3}},
                               {U"_VarName_", {}, {"id", "age"}},
                               {U"_VarMin_", {1, 1}},
                               {U"_VarMax_", {4, 5}},
                               {U"_VarMean_", {2, 2}},
                               {U"_VarStd_", {1, 1}},
                               {U"_NodeID_", {0, 1}},
                               {U"_LayerID_", {0, 1}},
                               {U"_Activation_", {1, 1}},
                               {U"_Combination_", {1, 2}},
                               {U"_Bias0_", {0, 0}},
                               {U"_ConnTo_", {1, kMissing}},
                               {U"_Weight0_", {1, kMissing}}});
  Upload(address, "KEPT", savedNetwork);
  const auto score = [&](TextView columns) {
    Connection connection(address);
    Begin(connection, action::neural, "STAFF",
          {.action = action::fetchRows, .tableName = "KEPT", .columns = columns});
    connection.Write(ANNParms{.neuralFlags = ANNParms::kScore});
    return connection.ReadStatus().status;
  };
  EXPECT_EQ(score({}), Status());
  EXPECT_EQ(score(TextView(U"_NodeID_\0", 9)), ZOLT_E_MODEL_TABLE_LAYOUT);
}

// A client may use a word list if it may read the columns that this use needs.
TEST_F(SignatureTest, LimitsWordLists) {
  Serve(kKey);
  Upload(address, "TEXTS", TestRows({{U"body", {}, {"a cat", "a dog"}}}));
  Upload(address, "WORDS",
         TestRows({{U"Term", {}, {"a"}}, {U"Role", {}, {""}}, {U"Parent", {}, {"secret"}}}));
  const auto parse = [&](std::uint32_t list, TextView columns) {
    Connection connection(address);
    Begin(connection, action::txtParse, "TEXTS",
          {.action = action::fetchRows, .tableName = "WORDS", .columns = columns});
    connection.Write(TxtParseParms{
        .parseFlags = list, .textVarName = U"body", .documentVarName = U"body", .reduceFreq = 1});
    return connection.ReadStatus().status;
  };
  const TextView some(U"Term\0Role\0", 10), term(U"Term\0", 5);
  EXPECT_EQ(parse(TxtParseParms::kStopList, some), Status());
  EXPECT_EQ(parse(TxtParseParms::kStopList, term), ZOLT_E_VAR_NOT_GRANTED);
  EXPECT_EQ(parse(TxtParseParms::kSynonyms, some), ZOLT_E_VAR_NOT_GRANTED);
}

}  // namespace
}  // namespace zolt
