#include "exports/numbers.h"

#include <gtest/gtest.h>

#include <limits>

#include "host/api/missing.h"

namespace zolt {
namespace {

TEST(Numbers, ReadsLeadingIntegers) {
  const struct {
    TextView text;
    std::uint32_t status;
    std::int64_t used;
    std::int32_t value;
  } cases[] = {
      {U"12A", 0, 2, 12},
      {U"-2147483648", 0, 11, std::numeric_limits<std::int32_t>::min()},
      {U"+0007", 0, 5, 7},
      {U"2147483648", 0x803FE810, 0, 0},
      {U"99999999999", 0x803FE810, 0, 0},
      {U"-", 0x803FE810, 0, 0},
      {U" 1", 0x803FE810, 0, 0},
      {U"", 0x803FE810, 0, 0},
  };
  for (const auto& [text, status, used, value] : cases) {
    std::int64_t usedNow = 0;
    std::int32_t valueNow = 0;
    EXPECT_EQ(qjzs2i(text.data(), static_cast<std::int64_t>(text.size()), 1, &usedNow, &valueNow), status);
    EXPECT_EQ(usedNow, used);
    EXPECT_EQ(valueNow, value);
  }
  std::int64_t used = 0;
  std::int32_t value = 0;
  EXPECT_EQ(qjzh2i(U"fFfFfFfEx", 9, &used, &value), 0u);
  EXPECT_EQ(used, 8);
  EXPECT_EQ(value, -2);
  EXPECT_EQ(qjzh2i(U"100000000", 9, &used, &value), 0x803FE810);
}

TEST(Numbers, WritesIntoBuffersOfTheCaller) {
  QJChar buffer[12];
  std::int64_t length = 99;
  const auto written = [&] { return TextView(buffer, static_cast<std::size_t>(length)); };
  EXPECT_EQ(qjzi2s(-2147483647 - 1, buffer, 11, &length), 0u);
  EXPECT_EQ(written(), U"-2147483648");
  EXPECT_NE(qjzi2s(1234, buffer, 3, &length), 0u);
  EXPECT_EQ(length, 0);
  EXPECT_EQ(qjzi2h(-17, buffer, 12, &length), 0u);
  EXPECT_EQ(written(), U"FFFFFFEF");
  EXPECT_EQ(qjzl2s(123456789012, buffer, 12, nullptr), 0u);

  const struct {
    int width;
    double value;
    TextView text;
  } cases[] = {
      {12, 0.1 + 0.2, U"0.3"},      {5, -1.7e308, U"-1E308"},
      {5, 1e100, U"1E100"},         {0, 12, U"12"},
      {12, MissingOfRank(3), U"."}, {2, std::numeric_limits<double>::infinity(), U"inf"},
  };
  for (const auto& [width, value, text] : cases) {
    EXPECT_EQ(qjzd2s(width, buffer, 12, &length, value), 0u);
    EXPECT_EQ(written(), text);
  }
}

}  // namespace
}  // namespace zolt
