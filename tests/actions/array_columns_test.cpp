// Array columns, as created by cubes and uploads, in derived tables.
#include <gmock/gmock.h>

#include <unistd.h>

#include <cstdio>
#include <cstring>

#include "client/changes.h"
#include "client/derived.h"
#include "client/files.h"
#include "client/results.h"
#include "client/rows.h"
#include "client/tables.h"
#include "tests/actions/actions_fixture.h"

namespace zolt {
namespace {

class ArrayColumns : public ActionsTest {
 protected:
  static constexpr std::int32_t kLength = 40;

  // Returns rows 0, 1, 2, ... with three values each, the first of which is ten times the row number.
  static std::vector<std::byte> Rows() {
    std::vector<double> rows;
    for (int i = 0; i < 9; ++i) {
      double kind;
      std::memcpy(&kind, i % 2 == 0 ? "even    " : "odd     ", sizeof kind);
      for (const double value : {i + 0.0, 10.0 * i, 10.0 * i + 1, 10.0 * i + 2, kind}) rows.push_back(value);
    }
    const auto bytes = std::as_bytes(std::span(rows));
    return {bytes.begin(), bytes.end()};
  }

  void Upload(const std::string& name) {
    qjVarList columns;
    std::int32_t offset = 0;
    for (qjVar column : {NumericColumn(U"x"), NumericColumn(U"many"), CharacterColumn(U"kind", 8)}) {
      column.offset = offset;
      offset += column.name == U"many" ? 24 : 8;
      columns.AddVar(std::move(column));
    }
    TableUpload upload(address, name, columns, {.recordLength = kLength});
    upload.Send(Rows());
    upload.Finish();
  }

  // Appends the same rows from a client.
  void Append(const std::string& name) {
    TableAppend target(address, name, {kLength});
    target.Send(Rows());
    target.Finish();
  }

  void ExpectAll(const std::string& name, std::int64_t rows, TextView many = U"many") {
    SharedTable table;
    ASSERT_TRUE(instance->Data<LoadedTables>().list.Find(name, table).Ok());
    const qjVar *const x = table->columns->FindName(U"x"), *const values = table->columns->FindName(many);
    ASSERT_TRUE(x && values);
    ASSERT_EQ(CountValues(*table->columns, *values, table->file->RowLength()), 3);
    BlockReader reader;
    for (const TableFile::Place& place : table->file->Blocks()) {
      const std::byte* row = reader.ResolveView(*place.block);
      for (std::int64_t i = 0; i < place.block->rows; ++i, row += table->file->RowLength(), --rows) {
        double number, its[3];
        std::memcpy(&number, row + x->offset, sizeof number);
        std::memcpy(its, row + values->offset, sizeof its);
        EXPECT_THAT(its, testing::ElementsAre(10 * number, 10 * number + 1, 10 * number + 2));
      }
    }
    EXPECT_EQ(rows, 0);
  }
};

TEST_F(ArrayColumns, AreCopiedCompletely) {
  Upload("T");
  Upload("U");
  Selection byKind{"T"};
  byKind.by.columns = {U"kind"};
  const std::pair<const char*, std::string> made[] = {
      {"partition", AskPartition(address, byKind)},
      {"partition evenly", AskPartition(address, {"T"}, {U"many", U"x"})},
      {"partition and compress", AskPartition(address, {"T"}, {}, true)},
      {"derive", AskDerive(address, {.rows = {"T"}})},
      {"derive with a program", AskDerive(address, {{"T"}, {U"many", U"x"}, U"twice = 2 * x;"})},
      {"compress", AskCompression(address, {"T"}, CompressionMode::Compress).copy},
      {"score", AskScoredTable(address, {{"T"}, U"twice = 2 * x;", {U"x", U"many"}})},
      {"join", AskJoin(address, {"T"}, {{.table = "U", .factKey = U"x"}})}};
  for (const auto& [command, name] : made) {
    SCOPED_TRACE(command);
    ExpectAll(name, 9);
  }
  ExpectAll(std::end(made)[-1].second, 9, U"Dim1_many");
  const std::string file = testing::TempDir() + "many_values_" + std::to_string(getpid());
  ExportTable(address, "T", {}, file);
  ImportTable(address, file, "IMPORTED");
  std::remove(file.c_str());
  ExpectAll("IMPORTED", 9);
  const std::string some = AskDerive(address, {.rows = {"T", U"x < 5"}});
  AskAppendTables(address, {some}, std::array{std::string("U")});
  ExpectAll(some, 14);
  Append("T");
  ExpectAll("T", 18);
}

}  // namespace
}  // namespace zolt
