// Names that are proposed instead of unknown ones.
#include "row_language/checks/nearest_name.h"

#include <gtest/gtest.h>

#include <tuple>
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

TEST(NearestName, KnowsWhatPeopleWriteInSeveralWays) {
  const std::tuple<TextView, TextView, bool> cases[] = {
      {U"type-1", U"Type 1", true},
      {U"NewYork", U"new york", true},
      {U"7", U"0007", true},
      {U"yes", U"TRUE", true},
      {U"no", U"False", true},
      {U"Ea%", U"East", true},
      {U"Ea%", U"West", false},
      {U"yes", U"no", false},
      {U"10.05", U"10.5", false},
      {U"1.5.0", U"1.5", false},
      {U"paid", U"paid late", false},
      {U"New", U"New York", false},
      {U"closed", U"close", false},
      {U"Team A", U"Team B", false},
      {U"12A", U"12", false},
      {U"A+", U"A", false},
      {U"AB-", U"AB+", false},
      {U"0-", U"0+", false},
      {U"<5", U">5", false},
      {U"0.5 mg", U"5 mg", false},
      {U"10.0.1.12", U"10.0.11.2", false},
      {U"XXL", U"XL", false},
      {U"-", U"--", false},
      {U"00%", U"0020", true},
      {U"0%", U"10%", false},
      {U"5%", U"5%", true},
      {U"B.*", U"Bonn", true},
      {U"12", U"#12", true},
      {U"65", U"65+", false},
      {U"%sale%", U"50% sale", true},
      {U"0", U"N", false},
      {U"y", U"1", true},
      {U"0%", U"none", false},
      {U"*", U"a", false},
      {U"3%", U"9:30", false},
      {U"%as%", U"Last", true},
      {U"%ST", U"East", true},
      {U"%ast", U"Astra", false},
      {U"0", U"no", true},
      {U"0", U"00", true},
      {U"2024-01-01", U"2024-01-02", false},
      {U"2024-03-01", U"2024-03-11", false},
  };
  for (const auto& [typed, name, isSame] : cases)
    EXPECT_EQ(MeansSame(typed, name), isSame) << ToUtf8(typed) << ' ' << ToUtf8(name);
}

}  // namespace
}  // namespace zolt
