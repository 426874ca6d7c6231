// Tables on their way into the server, in it and out of it.
#include <gmock/gmock.h>

#include <cstring>
#include <random>

#include "client/tables.h"
#include "tables/columns/row_layout.h"
#include "tests/server/server_fixture.h"
#include "threads/tables.h"

namespace zolt {
namespace {

class TablesTest : public ServerTest {
 protected:
  TablesTest() {
    layout.AddNumVar(U"id");
    layout.AddChrVar(U"name", 5);
  }

  TableUpload Begin(std::string_view name) {
    return {
        address, name, *layout.Columns(), {.recordLength = static_cast<std::int32_t>(layout.RowLength())}};
  }
  void Load(std::string_view name) {
    TableUpload upload = Begin(name);
    upload.Send(std::vector<std::byte>(10 * layout.RowLength()));
    upload.Finish();
  }

  std::vector<std::string> Names() const {
    std::vector<std::string> names;
    for (const TableDescription& table : AskTables(address)) names.push_back(table.name);
    return names;
  }

  RowLayout layout;
};

TEST_F(TablesTest, DescribesWhatItHolds) {
  Start();
  EXPECT_TRUE(AskTables(address).empty());
  Load("sales");
  Load("stock");
  EXPECT_THAT(Names(), testing::ElementsAre("SALES", "STOCK"));
  const TableDescription table = AskTable(address, "Stock");
  EXPECT_EQ(table.info.rows, 10);
  EXPECT_EQ(table.info.columns, 2);

  AskDrop(address, "sales");
  EXPECT_THAT(Names(), testing::ElementsAre("STOCK"));
  AskDrop(address, "stock");
}

}  // namespace
}  // namespace zolt
