#include "runtime/text/literals.h"

#include <gmock/gmock.h>

#include <array>
#include <limits>

#include "runtime/util/number_order.h"

namespace zolt {
namespace {

TEST(Literals, QuoteOnlyNamesThatNeedIt) {
  for (const auto& [name, literal] : std::initializer_list<std::pair<TextView, TextView>>{
           {U"Net_sales2", U"Net_sales2"},
           {U"2nd", U"'2nd'n"},
           {U"net sales", U"'net sales'n"},
           {U"it's", U"'it''s'n"},
           {U"größe", U"'größe'n"},
           {U"", U""},
       }) {
    EXPECT_EQ(GenerateNLiteral(name), literal);
  }
}

TEST(Order, ToleratesRoundingErrors) {
  constexpr double kInfinity = std::numeric_limits<double>::infinity();
  EXPECT_EQ(CompareDoubleFuzzy(1, 1 + 1e-14), 0);
  EXPECT_EQ(CompareDoubleFuzzy(1, 1 + 1e-12), -1);
  EXPECT_EQ(CompareDoubleFuzzy(0, -1e-300), 1);
  EXPECT_EQ(CompareDoubleFuzzy(kInfinity, 5), 1);
  EXPECT_EQ(CompareDoubleFuzzy(kInfinity, kInfinity), 0);
  EXPECT_EQ(CompareDoubleFuzzy(kMissing, -kInfinity), -1);
  EXPECT_EQ(CompareDoubleFuzzy(MissingOfRank(0), kMissing), -1);
}

TEST(Order, FindsPositions) {
  const std::array<double, 5> values = {3, kMissing, -1, 3, 0};
  EXPECT_THAT(IndexVec(values), testing::ElementsAre(1, 2, 4, 0, 3));
}

}  // namespace
}  // namespace zolt
