// How long tables keep the orders in which clients turn their pages.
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

TEST(KeptOrders, GoWhenNobodyHasUsedThemForLong) {
  KeptOrders orders;
  const auto make = [] {  // what it says doesn't matter
    const auto memory = std::make_shared<int>();
    return KeptOrders::Order(memory, reinterpret_cast<const KeptOrder*>(memory.get()));
  };
  const KeptOrders::Order first = make(), second = make();
  const auto wait = [] {
    const double begin = SteadyTime();
    while (SteadyTime() <= begin) continue;
    return SteadyTime();
  };
  orders.Add(first);
  const double before = wait();
  orders.Add(second);
  EXPECT_TRUE(orders.HasUnused(before));
  orders.Use(first);
  EXPECT_FALSE(orders.HasUnused(before));
  EXPECT_FALSE(orders.ForgetUnused(before));
  const double later = wait();
  orders.Use(first);
  EXPECT_TRUE(orders.ForgetUnused(later));
  EXPECT_THAT(orders.All(), ElementsAre(first));
}

TEST_F(GridTest, ForgetsOrdersBeforeItRefusesMemory) {
  Start();
  const auto add = [&](const std::string& name) {
    RowLayout layout;
    layout.AddNumVar(U"a");
    TableUpload upload(address, name, *layout.Columns(), {.recordLength = 8});
    for (const double a : {3, 1, 2}) upload.Send(RowWriter(layout).Add(a).Take());
    upload.Finish();
  };
  const auto ask = [&](std::int32_t order) {
    return RowLines(AskRows(address, {.rows = {"T"}, .columns = {U"a"}, .keptOrder = order}));
  };
  add("T");
  // Of one process alone, and of all.
  for (const std::size_t full : {std::size_t{1}, captains.size() + 1}) {
    const std::int32_t number = AskSortOrder(address, {"T"}, {U"a"});
    EXPECT_EQ(AskSortOrder(address, {"T"}, {U"a"}), number);
    EXPECT_THAT(ask(number), ElementsAre("1", "2", "3"));
    for (std::size_t rank = 0; rank < full; ++rank) {
      Process(rank).memoryPercent = 1e-6;
      EXPECT_EQ(Process(rank).Kept<LoadedTables>().Limit().CheckMemLimit(1), ZOLT_E_MEMORY_LIMIT);
      Process(rank).memoryPercent = 100;
    }
    EXPECT_EQ(FailureOf([&] { ask(number); }), ZOLT_E_SORT_ORDER_NOT_FOUND);
    const std::int32_t next = AskSortOrder(address, {"T"}, {U"a"});
    EXPECT_NE(next, number);
    EXPECT_THAT(ask(next), ElementsAre("1", "2", "3"));
  }
}

// Who began to sort before a purge may have done it afterwards.
TEST_F(GridTest, ShowsNoOrderOfRowsThatArePurged) {
  Start();
  Upload(address, "T", TestRows({{U"a", {3, 1, 2}}}));
  const std::int32_t number = AskSortOrder(address, {"T"}, {U"a"});
  const auto lifeAt = [&](std::size_t rank) {
    SharedTable table;
    EXPECT_TRUE(Process(rank).Kept<LoadedTables>().list.Find("T", table).Ok());
    return table->life;
  };
  std::vector<KeptOrders::Order> orders;
  for (std::size_t rank = 0; rank <= captains.size(); ++rank) {
    orders.push_back(lifeAt(rank)->orders.All().at(0));
  }
  AskDeleteRows(address, {"T", U"a = 2"}, DeleteMode::Purge);
  for (std::size_t rank = 0; rank < orders.size(); ++rank) {
    Await([&] { return lifeAt(rank)->orders.All().empty(); });
    lifeAt(rank)->orders.Add(orders[rank]);
  }
  EXPECT_EQ(
      FailureOf([&] { (void)AskRows(address, {.rows = {"T"}, .columns = {U"a"}, .keptOrder = number}); }),
      ZOLT_E_SORT_ORDER_NOT_FOUND);
}

}  // namespace
}  // namespace zolt
