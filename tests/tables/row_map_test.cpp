/*
 * Checks when a row map can copy rows as a whole instead of column by column.
 */
#include "tables/columns/row_map.h"

#include <gtest/gtest.h>

#include "tables/columns/row_layout.h"

namespace zolt {
namespace {

TEST(RowMap, ReusesRowsWhenAllColumnsAreRequested) {
  RowLayout layout;
  for (const TextView name : {U"a", U"b"}) layout.AddNumVar(name);
  const auto keepsRows = [&](std::vector<RowMap::Move> moves) {
    return RowMap(*layout.Columns(), layout.RowLength(), std::move(moves))
        .CopiesWholeRows(layout.RowLength());
  };
  const RowMap::Move a{false, 0, 0, 8}, b{false, 8, 8, 8};
  EXPECT_TRUE(keepsRows({a, b}));
  EXPECT_TRUE(keepsRows({a, b, a}));
  // Repeating a move does no harm, but here the second column is missing; below, a value would
  // change its offset.
  EXPECT_FALSE(keepsRows({a, a}));
  EXPECT_FALSE(keepsRows({{false, 8, 0, 8}, b}));
}

}  // namespace
}  // namespace zolt
