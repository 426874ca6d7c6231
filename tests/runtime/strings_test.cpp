#include "runtime/text/strings.h"

#include <gtest/gtest.h>

namespace zolt {
namespace {

TEST(Names, AreComparedByCharactersThenByCase) {
  const struct {
    TextView a, b;
    int order;
  } cases[] = {{U"abc", U"ABC  ", 1},
               {U"ABC", U"abc", -1},
               {U"abc", U"abd", -2},
               {U"ab", U"abc", -2},
               {U"", U"   ", 0},
               {U"B", U"a", 2},
               {U"a", U"A", 1},
               {U"a b", U"ab", -2},
               {U"\u00C4", U"\u00E4", -1},
               {U"\U00010400", U"\U00010428", -2},
               {U"aB", U"Ab", 1}};
  for (const auto& [a, b, order] : cases) {
    EXPECT_EQ(qjzsncmp(a, b), order);
    EXPECT_EQ(qjzsncmp(b, a), -order);
    EXPECT_EQ(HashName(a) == HashName(b), std::abs(order) < 2);
  }
}

}  // namespace
}  // namespace zolt
