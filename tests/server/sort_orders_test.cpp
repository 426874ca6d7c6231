// Lifetime of the sort orders that tables cache for clients that read page by page.
#include <gmock/gmock.h>

#include "client/changes.h"
#include "client/rows.h"
#include "client/tables.h"
#include "request/tables.h"
#include "runtime/process/clock.h"
#include "tables/columns/row_layout.h"
#include "tests/await.h"
#include "tests/failure.h"
#include "tests/row_lines.h"
#include "tests/server/grid_fixture.h"
#include "tests/upload.h"

namespace zolt {
namespace {

using testing::ElementsAre;

TEST_F(GridTest, KeepsSortOrdersWhenMemoryIsRefused) {
  Start();
  Upload(address, "T", TestRows({{U"a", {3, 1, 2}}}));
  const std::int32_t number = AskSortOrder(address, {"T"}, {{U"a"}});
  for (std::size_t rank = 0; rank <= captains.size(); ++rank) {
    Process(rank).memoryPercent = 1e-6;
    EXPECT_EQ(Process(rank).Data<LoadedTables>().Limit().CheckMemLimit(1), ZOLT_E_MEMORY_LIMIT);
    Process(rank).memoryPercent = 100;
  }
  EXPECT_THAT(RowLines(AskRows(address, {.rows = {"T"}, .columns = {U"a"}, .storedOrder = number})),
              ElementsAre("1", "2", "3"));
  EXPECT_EQ(AskSortOrder(address, {"T"}, {{U"a"}}), number);
}

// A sort that begins before a purge may end after it.
TEST_F(GridTest, DiscardsSortOrdersOfPurgedRows) {
  Start();
  Upload(address, "T", TestRows({{U"a", {3, 1, 2}}}));
  const std::int32_t number = AskSortOrder(address, {"T"}, {{U"a"}});
  const auto lifeAt = [&](std::size_t rank) {
    SharedTable table;
    EXPECT_TRUE(Process(rank).Data<LoadedTables>().list.Find("T", table).Ok());
    return table->identity;
  };
  std::vector<SortOrders::Order> orders;
  for (std::size_t rank = 0; rank <= captains.size(); ++rank) {
    orders.push_back(lifeAt(rank)->orders.All().at(0));
  }
  AskDeleteRows(address, {"T", U"a = 2"}, DeleteMode::Purge);
  for (std::size_t rank = 0; rank < orders.size(); ++rank) {
    Await([&] { return lifeAt(rank)->orders.All().empty(); });
    lifeAt(rank)->orders.Add(orders[rank]);
  }
  EXPECT_EQ(StatusOfRequest(
                [&] { (void)AskRows(address, {.rows = {"T"}, .columns = {U"a"}, .storedOrder = number}); }),
            ZOLT_E_SORT_ORDER_NOT_FOUND);
}

}  // namespace
}  // namespace zolt
