/*
 * Checks how format texts and the formats of columns become the format that is used, and whether a
 * format suits the type of its column. RequestedFormat reads one text, BuildFormatList a list of
 * them. CheckFormatCompat reports unknown names and mixed-up types as different errors.
 */
#include "tables/columns/formats.h"

#include <gtest/gtest.h>

namespace zolt {
namespace {

const ColumnFormat kPrice{.name = U"COMMA", .width = 10, .w = 10, .d = 2, .formatted = true};

TEST(ColumnFormats, OnlyBestInItsDefaultWidthLeavesNumbersUnchanged) {
  EXPECT_TRUE(RequestedFormat(U"BEST12.", kPrice).raw);
  EXPECT_TRUE(RequestedFormat(U"best.", kPrice).raw);
  EXPECT_FALSE(RequestedFormat(U"BEST10.", kPrice).raw);
  ColumnFormat name;
  name.numeric = false;
  EXPECT_FALSE(RequestedFormat(U"BEST12.", name).raw);
  EXPECT_FALSE(OwnFormat(kPrice).raw);
}

TEST(ColumnFormats, ListsApplyToColumnsInOrder) {
  using namespace std::string_view_literals;
  const ColumnFormat columns[] = {kPrice, kPrice, kPrice, kPrice};
  // Each text ends with a null character, so the list holds 8.1, an empty text and F8.x, and the
  // fourth column has none.
  const auto plain = BuildFormatList(U"8.1\0\0F8.x\0"sv, columns, false);
  ASSERT_EQ(plain.size(), 4u);
  EXPECT_EQ(plain[0].name, U"F");
  EXPECT_EQ(plain[0].width, 8);
  EXPECT_EQ(plain[0].d, 1);
  EXPECT_EQ(plain[1].name, U"");
  EXPECT_EQ(plain[2].name, U"COMMA");  // a malformed text has no effect
  EXPECT_EQ(plain[3].name, U"");

  const auto forced = BuildFormatList(U"DATE.\0"sv, columns, true);
  EXPECT_EQ(forced[0].name, U"DATE");
  EXPECT_EQ(forced[0].width, 10);  // the width of the column
  EXPECT_EQ(forced[0].w, 0);
  // Where the list has no text, the last argument decides: true keeps the format of the column,
  // false leaves the name empty.
  EXPECT_EQ(forced[3].name, U"COMMA");
}

TEST(ColumnFormats, MustMatchTheTypesOfTheirColumns) {
  const Formatter formatter(*CreateTranscoder(kUtf8));
  const auto number = formatter.GetFormat(U"F"), text = formatter.GetFormat(U"$");
  EXPECT_TRUE(CheckFormatCompat(nullptr, number.get(), U"F", true, U"x").Ok());
  EXPECT_TRUE(CheckFormatCompat(nullptr, nullptr, U"", true, U"x").Ok());
  EXPECT_EQ(CheckFormatCompat(nullptr, nullptr, U"Q", true, U"x"), ZOLT_E_UNKNOWN_FORMAT);
  EXPECT_EQ(CheckFormatCompat(nullptr, number.get(), U"F", false, U"x"), ZOLT_E_NUMERIC_FORMAT);
  EXPECT_EQ(CheckFormatCompat(nullptr, text.get(), U"$", true, U"x"), ZOLT_E_TEXT_FORMAT);
}

}  // namespace
}  // namespace zolt
