/*
 * Adds columns to a RowLayout under wanted names and checks what it makes of them. A name that is
 * taken gets a number, and one that is too long is cut. The label then holds the whole wanted
 * name, and IsShortenedFrom must recognize such a pair.
 */
#include "tables/columns/column_name.h"

#include <gtest/gtest.h>

#include "tables/columns/row_layout.h"

namespace zolt {
namespace {

TEST(ColumnNames, AreUniqueAndDescriptive) {
  const Text whole = U"average_household_income_2024", longer = whole + U"_and_later";
  const struct {
    ColumnName wanted;
    const char32_t *first, *second, *third;
  } cases[] = {
      {U"price", U"price", U"price_2", U"price_3"},
      {U"_PRED_", U"_PRED_", U"_PRED1_", U"_PRED2_"},
      {{U"_", U"price", U"_Mean_"}, U"_price_Mean_", U"_price_2_Mean_", U"_price_3_Mean_"},
      {{U"_", whole, U"_Mean_"},
       U"_average_household_income__Mean_",
       U"_average_household_incom_2_Mean_",
       U"_average_household_incom_3_Mean_"},
      {longer, U"average_household_income_2024_an", U"average_household_income_2024__2",
       U"average_household_income_2024__3"},
      {{{}, whole, U"_Mean_Predict_", 31},
       U"average_household_Mean_Predict_",
       U"average_househo_2_Mean_Predict_",
       U"average_househo_3_Mean_Predict_"},
  };
  for (const auto& [wanted, first, second, third] : cases) {
    RowLayout layout;
    // The same name is wanted three times in one layout, so the second and third column need a
    // number: price, price_2, price_3.
    for (const TextView expected : {first, second, third}) {
      const qjVar& column = layout.AddNumVar(wanted);
      EXPECT_EQ(column.name, expected);
      const bool isWhole = column.name == wanted.Whole();
      EXPECT_EQ(column.label, isWhole ? Text() : wanted.Whole());
      EXPECT_EQ(IsShortenedFrom(column.name, column.label), !isWhole);
    }
  }
}

TEST(ColumnNames, AreFoundAmongThousands) {
  RowLayout layout;
  for (int i = 0; i < 5000; ++i) layout.AddNumVar(Text(40, U'x'));
  // 27 letters and the five characters of _5000 fill the 32 that a name may have.
  EXPECT_EQ((*layout.Columns())[4999].name, Text(27, U'x') + U"_5000");
}

TEST(ColumnNames, AbbreviateNoUnrelatedLabels) {
  for (const TextView label : {U"", U"price", U"price in euro", U"What it costs", U"Price"}) {
    EXPECT_FALSE(IsShortenedFrom(U"price", label));
  }
  EXPECT_FALSE(IsShortenedFrom(U"2015", U""));
}

}  // namespace
}  // namespace zolt
