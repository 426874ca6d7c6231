// Regression with numbers whose location differs greatly between levels, compared with a textbook algorithm
// in 34-digit arithmetic.
#include <gmock/gmock.h>

#include <cmath>
#include <numeric>

#include "numeric/likelihood/family.h"
#include "tests/actions/models_fixture.h"

namespace zolt {
namespace {

using Precise = __float128;
using PreciseRows = std::vector<std::vector<Precise>>;
using EffectNames = std::vector<std::vector<Text>>;

// Result of the textbook algorithm, which that of the server must match.
struct TextbookFit {
  // Both have one entry per column of the design, the intercept first. The variances are diagonal
  // elements of the inverse matrix of sums of products, so callers multiply them by the error
  // variance.
  std::vector<Precise> estimates, variances;  // 0 for columns that earlier ones explain
  Precise errorSS = 0;
  // Counts the swept columns, the intercept among them. With three levels, intercept and g have
  // four columns but rank 3.
  double rank = 0;
};

// The last column is the response.
TextbookFit SweepPrecisely(const PreciseRows& rows, const std::vector<Precise>& weights) {
  // Rows {1, 1} and {1, 3} give a = {{2, 4}, {4, 10}}. Sweeping column 0 leaves {{0.5, 2}, {-2,
  // 2}}: variance factor 0.5, estimate 2, which is the mean, and error 2. At least one row is
  // needed, since its length gives the number of columns.
  const std::size_t last = rows[0].size() - 1;
  PreciseRows a(last + 1, std::vector<Precise>(last + 1));
  for (std::size_t row = 0; row < rows.size(); ++row) {
    for (std::size_t i = 0; i <= last; ++i) {
      // Level columns hold many zeros, which add nothing to the sums, so the condition ends the
      // loop at once for them.
      for (std::size_t k = 0; k <= last && rows[row][i] != 0; ++k)
        a[i][k] += weights[row] * rows[row][i] * rows[row][k];
    }
  }
  // The sums change with each sweep, but the test for collinear columns needs their original
  // sizes.
  const PreciseRows before = a;
  std::vector<std::size_t> swept;
  for (std::size_t k = 0; k < last; ++k) {
    // The pivot is what remains of before[k][k] once the part explained by the swept columns is
    // subtracted. a[i][k] is the coefficient of swept column i in the fit of column k, so this
    // total is the size of the numbers that cancelled, against which the remainder is judged.
    Precise terms = before[k][k];
    for (const std::size_t i : swept) terms += a[i][k] * a[i][k] * before[i][i];
    const Precise pivot = a[k][k];
    // Up to 28 of the 34 digits may cancel before the remainder counts as rounding. Equality
    // counts too, so a column of zeros, with 0 on both sides, is skipped instead of becoming a
    // divisor.
    if (pivot <= 1e-28 * terms) continue;
    swept.push_back(k);
    // Putting 1 here before the division leaves 1 / pivot, so the inverse grows in the place of
    // the swept columns.
    a[k][k] = 1;
    for (Precise& each : a[k]) each /= pivot;
    for (std::size_t i = 0; i <= last; ++i) {
      if (i == k) continue;
      // Leaving 0 behind does the same for the other rows: the element becomes -factor / pivot.
      // The row of the response takes part, which turns a[last][last] into the remaining error.
      const Precise factor = std::exchange(a[i][k], 0);
      for (std::size_t m = 0; m <= last; ++m) a[i][m] -= factor * a[k][m];
    }
  }
  TextbookFit fit{std::vector<Precise>(last), std::vector<Precise>(last), a[last][last],
                  double(swept.size())};
  for (const std::size_t i : swept) fit.estimates[i] = a[i][last], fit.variances[i] = a[i][i];
  return fit;
}

// Repeats weighted least squares, each time with a response made linear around the last estimates.
// From estimates of 0, the first step has chance 0.5 and weight 0.25 in all rows, so events become
// 0.5 / 0.25 = 2 and other rows -2. The number of steps is fixed, without a test for convergence.
TextbookFit FitLogisticPrecisely(const PreciseRows& rows) {
  TextbookFit fit{std::vector<Precise>(rows[0].size() - 1), {}};
  for (int step = 0; step < 8; ++step) {
    PreciseRows working = rows;
    std::vector<Precise> weights;
    for (std::vector<Precise>& row : working) {
      // Summed in 34 digits, because terms near 1e9 may cancel. The exponential below then has
      // just double precision.
      const Precise linear =
          std::inner_product(row.begin(), row.end() - 1, fit.estimates.begin(), Precise{0});
      const Precise chance = 1 / (1 + std::exp(-double(linear)));
      weights.push_back(chance * (1 - chance));
      // Must come last, since it needs the weight and overwrites the 0 or 1 of the response.
      row.back() = linear + (row.back() - chance) / weights.back();
    }
    fit = SweepPrecisely(working, weights);
  }
  return fit;
}

// How far the numbers of the levels are from 0 and from each other.
struct DistantLevelsCase {
  const char* name;
  std::vector<double> levels;  // location of x by level of g
  std::size_t groups = 1;      // locations differ by 3e9 between groups
  // With levels {0, 1e9, 3e9} and 7e8 here, a row with g = 1 and h = 1 has an x near 1.7e9.
  double ofH = 0;              // additional distance in the second level of h
};

// All values are multiples of 1/64, so they are exact.
class DistantRows {
 public:
  DistantRows(const DistantLevelsCase& its, std::size_t count) : levels(its.levels.size()) {
    // Tests change columns by position, so this order, which `row` below repeats, must stay: 2 is
    // h, 3 is x, 4 is z, 5 is y and 6 is event.
    for (const TextView name : {U"by", U"g", U"h", U"x", U"z", U"y", U"event"}) columns.push_back({name, {}});
    for (std::size_t i = 0; i < count * its.groups; ++i) {
      // Gives repeatable numbers. The sizes are primes, so `size` successive rows take each
      // multiple of 1/64 below size / 64 once. For i = 2, part(37, 67) is 74 % 67 / 64 = 7/64.
      const auto part = [i](std::size_t factor, std::size_t size) { return double(i * factor % size) / 64; };
      // g changes with each row and h after each round of levels, so with three levels six
      // successive rows cover all cells.
      const std::size_t by = i / count, g = i % levels;
      const double near = part(37, 67), z = part(53, 97), slope = double(1 + g % 4);
      const double h = double(i / levels % 2);
      const double x = near + its.levels[g] + its.ofH * h + 3e9 * double(by),
                   y = 2 + slope * x - z + part(29, 83);
      // Uses the position within the level instead of x, so that the distances don't decide the
      // event.
      const double event = near * slope / 4 + z / 2 + 2 * part(29, 83) > 2;
      const double row[] = {double(by), double(g), h, x, z, y, event};
      for (std::size_t k = 0; k < columns.size(); ++k) columns[k].values.push_back(row[k]);
    }
  }

  // Design matrix of a group: intercept, effects, response.
  PreciseRows Design(std::size_t group, const EffectNames& effects, TextView response) const {
    // An effect has one column, or one per level if it contains a class. For {x, g} with three
    // levels, a row with g = 1 and x = 5 adds 0, 5, 0. No level is left out, so columns may be
    // collinear and the sweep skips some. An effect can have one class at most, since a second
    // would replace `count` and `level`.
    PreciseRows rows;
    for (std::size_t i = 0; i < columns[0].values.size(); ++i) {
      if (At(U"by", i) != double(group)) continue;
      std::vector<Precise>& row = rows.emplace_back(1, 1);
      for (const std::vector<Text>& effect : effects) {
        Precise value = 1;
        std::size_t count = 1, level = 0;
        for (const Text& name : effect) {
          if (name != U"g" && name != U"h")
            value *= At(name, i);
          else
            count = name == U"g" ? levels : 2, level = std::size_t(At(name, i));
        }
        row.resize(row.size() + count);
        row[row.size() - count + level] = value;
      }
      row.push_back(At(response, i));
    }
    return rows;
  }

  std::vector<TestColumn> columns;

 private:
  double At(TextView name, std::size_t row) const {
    // The name must exist, since the result of the search isn't checked.
    return std::ranges::find(columns, name, &TestColumn::name)->values[row];
  }
  std::size_t levels;
};

// Order matters within a model: the later of collinear columns get an estimate of 0, and estimates
// are compared one by one. So some models repeat the effects of others in a different order.
const EffectNames kFarModels[] = {{{U"x"}, {U"g"}, {U"x", U"g"}},
                                  {{U"g"}, {U"x", U"g"}},
                                  {{U"x", U"g"}, {U"g"}},
                                  {{U"z"}, {U"x"}, {U"g"}, {U"h"}, {U"x", U"g"}},
                                  {{U"h"}, {U"g"}, {U"x"}, {U"z"}},
                                  {{U"x", U"g"}},
                                  {{U"x"}, {U"z"}, {U"x", U"g"}},
                                  {{U"x"}, {U"h"}, {U"x", U"h"}, {U"g"}},
                                  {{U"g"}, {U"x"}, {U"h"}, {U"x", U"h"}},
                                  {{U"x", U"h"}, {U"g"}},
                                  {{U"g"}, {U"x", U"h"}}};
const DistantLevelsCase kFarCases[] = {{"rising", {0, 1e9, 2e9}},
                                       {"last near 0", {-2e9, 1e9, 0}},
                                       {"last alone far", {0, 1, 1e9}},
                                       {"all together", {1e9, 1e9, 1e9}},
                                       {"groups", {0, 0, 0}, 3},
                                       {"groups and levels", {1e9, 0, -1e9}, 2},
                                       {"not very far", {0, 5e3, 2e4}},
                                       {"by two classes", {0, 1e9, 3e9}, 1, 7e8},
                                       {"by two classes in groups", {1e6, 0, 3e6}, 2, -5e6}};

class DistantLevelsTest : public ModelsTest {
 protected:
  // Needs the table F. The query is a copy, so callers can use theirs again with other settings.
  ModelResult FitAll(const DistantLevelsCase& its, ModelRequest query) {
    query.classes = {U"g", U"h"};
    query.parameters.selectTables =
        model_table::parameterEstimates | model_table::overallAnova | model_table::modelAnova;
    Selection rows{.table = "F"};
    if (its.groups > 1) rows.by.columns = {U"by"};
    return Fit(query, rows);
  }

  // Differences must be small compared with the standard errors. The same holds for predictions, whose terms
  // are much larger than their sum.
  static void ExpectEstimates(const ModelResult& answer, std::size_t group, const PreciseRows& rows,
                              const TextbookFit& exact, Precise variance, double within) {
    const std::vector<double> estimates = Numbers(answer, U"ParameterEstimates", U"Estimate", group),
                              errors = Numbers(answer, U"ParameterEstimates", U"StdErr", group);
    // The loops below index both vectors alike. A failure ends this function, but not the test
    // that called it.
    ASSERT_EQ(estimates.size(), exact.estimates.size());
    for (std::size_t i = 0; i < estimates.size(); ++i) {
      const double error = std::sqrt(double(exact.variances[i] * variance)),
                   expected = double(exact.estimates[i]);
      // For a column that earlier ones explain, the error and the expected value are 0, so the
      // estimate must be exactly 0. The second term allows for rounding of large estimates: 1e-5
      // for 1e9.
      EXPECT_NEAR(estimates[i], expected, within * error + 1e-14 * std::abs(expected)) << "column " << i;
      if (error > 0) {
        EXPECT_NEAR(errors[i], error, within * error) << "column " << i;
      }
    }
    double worst = 0;
    for (const std::vector<Precise>& row : rows) {
      // A slope that is off by 1e-10 moves the prediction by 0.1 at x = 1e9, which an opposite
      // error of the intercept can cancel. Adding the differences in 34 digits shows whether it
      // does.
      Precise off = 0;
      for (std::size_t i = 0; i < estimates.size(); ++i) off += row[i] * (estimates[i] - exact.estimates[i]);
      worst = std::max(worst, std::abs(double(off)));
    }
    EXPECT_LT(worst, std::max(1e-4, 1e-7 * std::sqrt(double(variance))));
  }

  // Creates the table once per case, as the models differ in their effects alone, and hands the
  // same rows to `check` for the exact fit.
  template <typename Check>
  void ForAllModels(const DistantLevelsCase& its, std::size_t count, Check check) {
    SCOPED_TRACE(its.name);
    const DistantRows rows(its, count);
    AddTable("F", rows.columns);
    for (const EffectNames& effects : kFarModels) {
      SCOPED_TRACE("model " + std::to_string(&effects - kFarModels));
      check(rows, effects);
    }
    // Frees the name for the next case, which adds its own F.
    AskDrop(address, "F");
  }
};
INSTANTIATE_TEST_SUITE_P(Processes, DistantLevelsTest, kProcesses);

TEST_P(DistantLevelsTest, MatchLeastSquares) {
  constexpr std::size_t kRows = 240;
  const std::vector<Precise> ones(kRows, 1);
  for (const DistantLevelsCase& its : kFarCases) {
    ForAllModels(its, kRows, [&](const DistantRows& rows, const EffectNames& effects) {
      const ModelResult answer = FitAll(its, {.response = U"y", .effects = effects});
      for (std::size_t group = 0; group < its.groups; ++group) {
        // Fits y on the given effects. With none, the intercept remains, and its error is the
        // corrected total, compared with element 2 below.
        const auto without = [&](const EffectNames& left) {
          return SweepPrecisely(rows.Design(group, left, U"y"), ones);
        };
        const TextbookFit exact = without(effects);
        ExpectEstimates(answer, group, rows.Design(group, effects, U"y"), exact,
                        exact.errorSS / (kRows - exact.rank), 1e-4);
        const std::vector<double> sums = Numbers(answer, U"OverallAnova", U"SS", group);
        EXPECT_NEAR(sums.at(1) / double(exact.errorSS), 1, 1e-6);
        EXPECT_NEAR(sums.at(2) / double(without({}).errorSS), 1, 1e-6);
        for (std::size_t i = 0; i < effects.size(); ++i) {
          EffectNames left = effects;
          left.erase(left.begin() + std::ptrdiff_t(i));
          const TextbookFit less = without(left);
          const double df = Numbers(answer, U"ModelAnova", U"DF", group).at(i);
          // With three levels, intercept, x, g and x*g have rank 6. Without x*g it's 4, so that
          // effect has 2 degrees of freedom. Without x it's still 6, because x is the sum of the
          // columns of x*g, but 1 is expected.
          EXPECT_EQ(df, std::max(exact.rank - less.rank, 1.0)) << "effect " << i;
          if (less.rank == exact.rank) continue;  // contained in another effect
          const double lost = double(less.errorSS - exact.errorSS);
          // The added 1 keeps the tolerance from vanishing for effects that explain almost
          // nothing.
          EXPECT_NEAR(Numbers(answer, U"ModelAnova", U"SS", group).at(i), lost, 1e-4 * (lost + 1))
              << "effect " << i;
        }
      }
    });
  }
}

// Rounded sums leave a small remainder in collinear columns, which must count as zero. Next to large numbers
// a remainder of 1 looks small, but isn't zero.
TEST_P(DistantLevelsTest, AreTestedDespiteRounding) {
  constexpr std::size_t kRows = 90;
  const EffectNames models[] = {{{U"x"}, {U"g"}, {U"x", U"g"}},
                                {{U"x"}, {U"h"}, {U"x", U"h"}, {U"g"}},
                                {{U"x"}, {U"g"}, {U"x", U"g"}, {U"h"}, {U"x", U"h"}}};
  const std::vector<Precise> ones(kRows, 1);
  for (const auto& [apart, unit] :
       {std::pair(10.0, 1e5 / 3), {300, 1 / 3.0}, {300, 1e5 / 3}, {1e4, 1 / 3.0}, {1e6, 1e-3}}) {
    const DistantLevelsCase its{"rough", {0, apart, 2 * apart}};
    DistantRows rows(its, kRows);
    // Changes the column itself, so the table and the design get the same rounded numbers.
    for (double& x : std::ranges::find(rows.columns, U"x", &TestColumn::name)->values) x *= unit;
    AddTable("F", rows.columns);
    for (const EffectNames& effects : models) {
      SCOPED_TRACE(testing::Message() << apart << " apart, unit " << unit << ", model " << &effects - models);
      EffectNames left = effects;
      const auto g = std::ranges::find(left, std::vector<Text>{U"g"});
      // Must precede the erasure, which invalidates the iterator. The answer lists effects in the
      // order requested, so this is also the place of g there.
      const auto place = std::size_t(g - left.begin());
      left.erase(g);
      const auto lost = double(SweepPrecisely(rows.Design(0, left, U"z"), ones).errorSS -
                               SweepPrecisely(rows.Design(0, effects, U"z"), ones).errorSS);
      const ModelResult answer = FitAll(its, {.response = U"z", .effects = effects});
      EXPECT_EQ(Numbers(answer, U"ModelAnova", U"DF", 0).at(place), 2);
      EXPECT_NEAR(Numbers(answer, U"ModelAnova", U"SS", 0).at(place), lost, 1e-3 * lost);
    }
    AskDrop(address, "F");
  }
}

TEST_P(DistantLevelsTest, KeepEstimatesAfterTheSlopesOfAnotherClass) {
  // These locations aren't multiples of 1/64, so x is rounded when they are added.
  const DistantLevelsCase its{"one far", {1500.1, 0.1, 0.03}};
  const DistantRows rows(its, 90);
  AddTable("F", rows.columns);
  const EffectNames effects{{U"x"}, {U"h"}, {U"x", U"h"}, {U"g"}};
  const PreciseRows design = rows.Design(0, effects, U"z");
  const TextbookFit exact = SweepPrecisely(design, std::vector<Precise>(design.size(), 1));
  ExpectEstimates(FitAll(its, {.response = U"z", .effects = effects}), 0, design, exact,
                  exact.errorSS / (double(design.size()) - exact.rank), 1e-4);
}

// A number, not a class, explains nearly all of the response.
TEST_P(DistantLevelsTest, HaveAccurateSmallErrors) {
  constexpr std::size_t kRows = 240;
  const DistantLevelsCase its{"wide", {0, 0, 0}};
  DistantRows rows(its, kRows);
  for (std::size_t i = 0; i < kRows; ++i) {
    // Scales x in place and derives y from the new value. y reaches about 2e7, while the noise
    // stays below 1.3, so an error taken as the difference of large sums would lose most of its
    // digits.
    rows.columns[5].values[i] = 2 * (rows.columns[3].values[i] *= 1e7) + double(i * 29 % 83) / 64;
  }
  AddTable("F", rows.columns);
  const EffectNames effects{{U"x"}, {U"g"}};
  const TextbookFit exact = SweepPrecisely(rows.Design(0, effects, U"y"), std::vector<Precise>(kRows, 1));
  const ModelResult answer = FitAll(its, {.response = U"y", .effects = effects});
  EXPECT_NEAR(Numbers(answer, U"OverallAnova", U"SS", 0).at(1) / double(exact.errorSS), 1, 1e-9);
}

// z must not replace x, which it nearly explains, only because that improves the error.
TEST_P(DistantLevelsTest, KeepNumbersThatShareTheirLevels) {
  constexpr std::size_t kRows = 240;
  const DistantLevelsCase its{"one", {1e8, 1e7, -3e7}};
  DistantRows rows(its, kRows);
  for (std::size_t i = 0; i < kRows; ++i) {
    // A function of g and h alone, so z adds nothing to the classes. It differs from x by about 4
    // at most, next to levels of 1e7 and more.
    rows.columns[4].values[i] = its.levels[i % 3] + 3 * rows.columns[2].values[i];
    rows.columns[5].values[i] = 2 * rows.columns[3].values[i] + double(i * 29 % 83) / 64;
  }
  AddTable("F", rows.columns);
  // Leaving z out doesn't change the error, as g and h explain it.
  const TextbookFit exact =
      SweepPrecisely(rows.Design(0, {{U"g"}, {U"h"}, {U"x"}}, U"y"), std::vector<Precise>(kRows, 1));
  const ModelResult answer = FitAll(its, {.response = U"y", .effects = {{U"z"}, {U"h"}, {U"x"}, {U"g"}}});
  EXPECT_NEAR(Numbers(answer, U"OverallAnova", U"SS", 0).at(1) / double(exact.errorSS), 1, 1e-6);
}

// The classes explain z and nearly x. If they come first, the textbook algorithm has enough digits.
TEST_P(DistantLevelsTest, LoseNoColumnInAnyOrder) {
  constexpr std::size_t kRows = 240;
  const DistantLevelsCase its{"two", {1e10, 1e9, -3e9}, 1, 7e9};
  DistantRows rows(its, kRows);
  for (std::size_t i = 0; i < kRows; ++i) {
    rows.columns[4].values[i] = its.levels[i % 3] + 3 * rows.columns[2].values[i];
    // Uses the position within the cell without its distance, so a fit must combine x with g and h
    // to recover it.
    rows.columns[5].values[i] = 2 * double(i * 37 % 67) / 64 + double(i * 29 % 83) / 64;
  }
  AddTable("F", rows.columns);
  const TextbookFit exact =
      SweepPrecisely(rows.Design(0, {{U"g"}, {U"h"}, {U"x"}}, U"y"), std::vector<Precise>(kRows, 1));
  // Must start in ascending order, or next_permutation would end before all 24 orders were tried.
  EffectNames effects{{U"g"}, {U"h"}, {U"x"}, {U"z"}};
  do {
    SCOPED_TRACE(ToUtf8(effects[0][0] + effects[1][0] + effects[2][0] + effects[3][0]));
    ModelRequest query{.response = U"y", .effects = effects};
    const ModelResult answer = FitAll(its, query);
    // The rank is 5: intercept, two for g, one for h and one for x. So 235 remain in any order.
    EXPECT_EQ(Numbers(answer, U"OverallAnova", U"DF", 0).at(1), kRows - exact.rank);
    EXPECT_NEAR(Numbers(answer, U"OverallAnova", U"SS", 0).at(1) / double(exact.errorSS), 1, 1e-6);
    query.parameters.distribution = Family::kNormal;
    // The last estimate is the scale, the error divided by the number of rows instead of the
    // degrees of freedom.
    const double scale = Numbers(FitAll(its, query), U"ParameterEstimates", U"Estimate").back();
    EXPECT_NEAR(scale * kRows / double(exact.errorSS), 1, 1e-6);
  } while (std::ranges::next_permutation(effects).found);
}

// The last level is explained by this and the other effects, however small its contribution is.
TEST_P(DistantLevelsTest, LeaveNothingToTestInCollinearEffects) {
  constexpr std::size_t kRows = 240;
  const DistantLevelsCase its{"told by g", {0, 5, 9}};
  DistantRows rows(its, kRows);
  // Gives -7e10, -6.7e10 and -5.8e10 for the three levels. These don't lie on a line in g, but g
  // as a class explains them.
  for (std::size_t i = 0; i < kRows; ++i) rows.columns[4].values[i] = 3e9 * double(i % 3 * (i % 3)) - 7e10;
  AddTable("F", rows.columns);
  const PreciseRows design = rows.Design(0, {{U"g"}, {U"x"}}, U"y");
  const std::vector<Precise> ones(kRows, 1);
  const auto lost = double(SweepPrecisely(rows.Design(0, {{U"z"}, {U"x"}}, U"y"), ones).errorSS -
                           SweepPrecisely(design, ones).errorSS);
  ModelRequest query{.response = U"y", .effects = {{U"x"}, {U"z"}, {U"g"}}};
  const ModelResult answer = FitAll(its, query);
  // Next to z, one of the two degrees of freedom of g is left. z has none, since g explains it.
  EXPECT_THAT(Numbers(answer, U"ModelAnova", U"DF", 0), testing::ElementsAre(1, 0, 1));
  EXPECT_NEAR(Numbers(answer, U"ModelAnova", U"SS", 0).at(2), lost, 1e-4 * lost);
}

// With many groups, each is fitted in the process that receives its rows; few groups are fitted by all
// processes together.
TEST_P(DistantLevelsTest, MatchMaximumLikelihood) {
  std::vector cases(std::begin(kFarCases), std::end(kFarCases));
  cases.push_back({"many groups", {1e9, 0, -1e9}, 80});
  for (const DistantLevelsCase& its : cases) {
    ForAllModels(its, 240, [&](const DistantRows& rows, const EffectNames& effects) {
      ModelRequest query{.response = U"event", .effects = effects};
      query.parameters.distribution = Family::kBinary;
      const ModelResult answer = FitAll(its, query);
      // Three groups are enough to compare, as each needs its own exact fit.
      for (std::size_t group = 0; group < std::min<std::size_t>(its.groups, 3); ++group) {
        PreciseRows design = rows.Design(group, effects, U"event");
        for (std::vector<Precise>& row : design) row.back() = 1 - row.back();  // the first level is the event
        ExpectEstimates(answer, group, design, FitLogisticPrecisely(design), 1, 1e-3);
      }
    });
  }
}

// A class that shifts the numbers matters in addition to them.
TEST_P(DistantLevelsTest, SelectRelevantEffects) {
  constexpr std::size_t kRows = 480;
  const std::vector<Precise> ones(kRows, 1);
  for (const DistantLevelsCase& its :
       {DistantLevelsCase{"one class", {0, 1e9, 2e9}}, DistantLevelsCase{"two", {0, 1e9, 3e9}, 2, 7e8}}) {
    SCOPED_TRACE(its.name);
    DistantRows rows(its, kRows);
    // Both responses depend on the position of x within its cell and on z, but not on `idle`.
    rows.columns.push_back({U"idle", {}});
    // `idle` starts empty and is appended to, while y and event are overwritten. The position
    // within the cell is x less its distances, so the model needs g as well as x.
    for (std::size_t i = 0; i < kRows * its.groups; ++i) {
      const double near = double(i * 37 % 67) / 64, z = rows.columns[4].values[i],
                   noise = double(i * 29 % 83) / 64;
      rows.columns[5].values[i] = near + z + noise;
      rows.columns[6].values[i] = near + z + 2 * noise > 2.5;
      rows.columns[7].values.push_back(double(i * 41 % 59));
    }
    AddTable("F", rows.columns);
    const EffectNames all{{U"idle"}, {U"x"}, {U"h"}, {U"z"}, {U"g"}};
    EffectNames remaining{{U"x"}, {U"h"}, {U"z"}, {U"g"}};
    // Without a shift by h, h has nothing to correct and should be removed as `idle` is.
    if (its.ofH == 0) remaining.erase(remaining.begin() + 1);
    for (const bool isLogistic : {false, true}) {
      SCOPED_TRACE(isLogistic);
      ModelRequest query{.response = isLogistic ? U"event" : U"y", .effects = all};
      if (isLogistic) query.parameters.distribution = Family::kBinary;
      query.parameters.fitModelFlags = query.parameters.kSelect | query.parameters.kShowSelected;
      query.parameters.stayLevel = 0.01;
      const ModelResult answer = FitAll(its, query);
      for (std::size_t group = 0; group < its.groups; ++group) {
        PreciseRows design = rows.Design(group, remaining, query.response);
        // For logistic models the first level, 0, is the event, so the response is reversed.
        for (std::vector<Precise>& row : design) row.back() = isLogistic ? 1 - row.back() : row.back();
        const TextbookFit exact = isLogistic ? FitLogisticPrecisely(design) : SweepPrecisely(design, ones);
        // Also shows which effects were kept, since a different number of estimates fails at once.
        ExpectEstimates(answer, group, design, exact, isLogistic ? 1 : exact.errorSS / (kRows - exact.rank),
                        1e-3);
      }
    }
    AskDrop(address, "F");
  }
}

// The maximum likelihood normal model equals least squares, with the mean squared error as its scale.
TEST_P(DistantLevelsTest, EstimateTheScale) {
  constexpr std::size_t kRows = 240;
  const DistantLevelsCase its{"two", {0, 1e9, 3e9}, 1, 7e8};
  const DistantRows rows(its, kRows);
  AddTable("F", rows.columns);
  ModelRequest query{.response = U"z", .effects = {{U"x"}, {U"g"}, {U"h"}}};
  query.parameters.distribution = Family::kNormal;
  query.parameters.linkFunction = Link::kPower;
  const ModelResult answer = FitAll(its, query);
  const TextbookFit exact =
      SweepPrecisely(rows.Design(0, query.effects, U"z"), std::vector<Precise>(kRows, 1));
  const std::vector<double> estimates = Numbers(answer, U"ParameterEstimates", U"Estimate"),
                            errors = Numbers(answer, U"ParameterEstimates", U"StdErr");
  // The scale follows the estimates of the columns.
  ASSERT_EQ(estimates.size(), exact.estimates.size() + 1);
  // Column 1 is x, after the intercept. Its standard error uses this scale too, so the error is
  // divided by all 240 rows, not by the degrees of freedom.
  const double scale = double(exact.errorSS) / kRows, error = std::sqrt(double(exact.variances[1]) * scale);
  EXPECT_NEAR(estimates.back(), scale, 1e-5 * scale);
  EXPECT_NEAR(estimates[1], double(exact.estimates[1]), 1e-4 * error);
  EXPECT_NEAR(errors[1], error, 1e-4 * error);
}

// Too many levels for a dense matrix.
TEST_P(DistantLevelsTest, CanBeMany) {
  DistantLevelsCase its{"many levels", {}};
  // 7 and 310 have no common factor, so the locations are all different, but not in order: level
  // 45 lies at 5e7, since 315 % 310 = 5.
  for (int level = 0; level < 310; ++level) its.levels.push_back(1e7 * (level * 7 % 310));
  // Four rows for each of the 310 levels.
  const DistantRows rows(its, 1240);
  AddTable("F", rows.columns);
  const EffectNames effects{{U"x"}, {U"z"}, {U"g"}};
  const PreciseRows design = rows.Design(0, effects, U"y");
  const TextbookFit exact = SweepPrecisely(design, std::vector<Precise>(design.size(), 1));
  ExpectEstimates(FitAll(its, {.response = U"y", .effects = effects}), 0, design, exact,
                  exact.errorSS / (double(design.size()) - exact.rank), 1e-4);
}

}  // namespace
}  // namespace zolt
