// Names that are proposed instead of unknown ones.
#include "row_language/checks/nearest_name.h"

#include <gtest/gtest.h>

#include <vector>

namespace zolt {
namespace {

TEST(NearestName, FindsTheOnlyNameThatCanBeMeant) {
  const std::vector<Text> names{U"id",    U"late",    U"order date", U"unit price", U"list price",
                                U"units", U"[Größe]", U"sales 2024", U"--region"};
  const std::pair<TextView, TextView> cases[] = {
      {U"ORDER_DATE", U"order date"},
      {U"orderdate", U"order date"},
      {U"größe", U"[Größe]"},
      // A whole word of one name
      {U"date", U"order date"},
      {U"sales", U"sales 2024"},
      {U"price", U""},
      {U"ate", U"late"},
      // One letter of six
      {U"untis", U"units"},
      {U"uunits", U"units"},
      {U"regoin", U"--region"},
      {U"ragion", U"--region"},
      {U"lane", U""},
      {U"raigon", U""},
      {U"sales 2023", U""},
      // Too short, or without letters
      {U"di", U""},
      {U"", U""},
      {U"-", U""},
  };
  for (const auto& [typed, meant] : cases) EXPECT_EQ(NearestName(typed, names), meant) << ToUtf8(typed);
}

}  // namespace
}  // namespace zolt
