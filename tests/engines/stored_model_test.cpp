/*
 * Fits a small regression with a known solution, stores it, and reads the bytes back one by one to
 * pin down the stored layout. The stored form is a sequence of named items, each with its length
 * in bytes, and items may contain further items. ItemReader consumes them from the front, so the
 * expectations must follow the order in which the values were written. A nested reader sees just
 * the content of its item, which lets the test check that nothing follows the expected values.
 */
#include "engines/models/stored_model.h"

#include <gtest/gtest.h>

#include <cstring>

#include "groups/serialization.h"
#include "tables/columns/row_layout.h"

namespace zolt {
namespace {

// Reads stored models as external programs would.
class ItemReader {
 public:
  explicit ItemReader(std::span<const std::byte> all) : bytes(all) {}

  template <typename Value>
  Value Take() {
    Value value{};
    EXPECT_TRUE(TakeValue(bytes, value));
    return value;
  }
  // A text is stored as a 32-bit count of characters, not bytes, followed by the characters
  // without a terminator.
  Text TakeText() {
    const auto length = static_cast<std::size_t>(Take<std::int32_t>());
    Text text(length, U' ');
    std::memcpy(text.data(), TakeBytes(bytes, length * sizeof(QJChar)).data(), length * sizeof(QJChar));
    return text;
  }
  // An item is its name, a 64-bit length in bytes and the content. The returned reader covers the
  // content, while this one continues behind it, so an item can be skipped by ignoring the result.
  ItemReader TakeItem(TextView name) {
    EXPECT_TRUE(TakeText() == name);
    return ItemReader(TakeBytes(bytes, static_cast<std::size_t>(Take<std::int64_t>())));
  }
  bool IsAtEnd() const { return bytes.empty(); }

 private:
  std::span<const std::byte> bytes;
};

TEST(StoredModel, ContainsWhatPredictionNeeds) {
  ModelDesign design;
  qjVar x = NumericColumn(U"x"), y = NumericColumn(U"y");
  y.role = 1;
  // The address is kept while the response is added to the same list, so adding a variable must
  // not move the earlier ones.
  const qjVar* const effect = &design.effects.vars.AddVar(x);
  design.response = &design.effects.vars.AddVar(y);
  // An effect without variables is the intercept. It is added first and therefore owns column 0.
  design.effects.AddEffect({}, {}, 0);
  design.effects.AddEffect(U"x", {&effect, 1}, 0);
  ASSERT_TRUE(design.effects.Finalize());

  // y = 1 + 2 x at 0, 1, 2.
  FittedModels fitted(design);
  fitted.models.resize(1);
  FittedModel& model = fitted.models[0];
  // The products are the packed lower triangle for intercept, x and y. With x = 0, 1, 2 and y = 1,
  // 3, 5 these are n = 3, sums 3 and 5 for x and its squares, then 9, 13 and 35 for y, xy and the
  // squares of y.
  model.fit = FitLeastSquares({.columns = 2, .products = {3, 3, 5, 9, 13, 35}, .hasIntercept = true});
  // First column and number of columns of each effect. The same pairs are expected again at the
  // end of LocSizes.
  model.ranges = {{0, 1}, {1, 1}};
  model.isIn = {true, true};

  const std::vector<std::byte> stored = StoredModels(design, fitted, 300).Write(0);
  ItemReader all(stored);
  ItemReader sizes = all.TakeItem(U"ModSizes");
  EXPECT_EQ((sizes.Take<std::array<std::int32_t, 8>>()), (std::array{0, 1, 0, 0, 1, 0, 300, 2}));

  ItemReader variables = all.TakeItem(U"ModVars");
  EXPECT_EQ(variables.Take<std::int32_t>(), qjVar::kNumeric);
  EXPECT_TRUE(variables.TakeText() == U"y");
  for (int absent = 0; absent < 4; ++absent) EXPECT_TRUE(variables.TakeText().empty());
  EXPECT_TRUE(variables.IsAtEnd());

  ItemReader effects = all.TakeItem(U"ModEffects");
  (void)effects.TakeItem(U"Intercept");
  ItemReader slope = effects.TakeItem(U"x");
  EXPECT_TRUE(effects.IsAtEnd());
  EXPECT_TRUE(slope.TakeText() == U"x");
  EXPECT_EQ((slope.Take<std::array<std::int32_t, 4>>()), (std::array{1, 1, 0, 0}));
  EXPECT_TRUE(slope.TakeText() == U"x");

  ItemReader columns = all.TakeItem(U"LocSizes");
  // Two columns give a packed triangle of 2 * 3 / 2 = 3 values, which is why the estimates start
  // at offset 3.
  EXPECT_EQ(columns.Take<std::int32_t>(), 2);
  EXPECT_EQ(columns.Take<std::int64_t>(), 3);  // offset of the estimates in a packed matrix
  EXPECT_EQ(columns.Take<std::int64_t>(), 0);
  EXPECT_EQ((columns.Take<std::array<char, 2>>()), (std::array{'1', '1'}));
  EXPECT_EQ((columns.Take<std::array<std::int32_t, 4>>()), (std::array{0, 1, 1, 1}));

  ItemReader parameters = all.TakeItem(U"Parameters");
  EXPECT_EQ((parameters.Take<std::array<char, 2>>()), (std::array{'1', '1'}));
  // Intercept and slope of the line. The tolerance allows for rounding in the fit.
  EXPECT_NEAR(parameters.Take<double>(), 1, 1e-14);
  EXPECT_NEAR(parameters.Take<double>(), 2, 1e-14);
  EXPECT_TRUE(all.IsAtEnd());
}

}  // namespace
}  // namespace zolt
