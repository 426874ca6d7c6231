// Small designs with exactly or nearly collinear columns, compared with results in exact rational arithmetic.
#include "tests/actions/models_fixture.h"

namespace zolt {
namespace {

// The seed of a design, and its expected results.
struct Design {
  std::uint64_t seed;
  double rank, errorSS;
  std::vector<std::pair<double, double>> tests;  // degrees of freedom and sum of squares of each effect
};

// Generates the same designs as contrived_designs.py.
class ContrivedDesign {
 public:
  explicit ContrivedDesign(std::uint64_t seed) : state(seed) {
    const std::int64_t levels[] = {2 + Below(3), 2 + Below(2)};
    const std::int64_t apart =
                           std::array<std::int64_t, 6>{
                               0, 16, 80, 16'000, 16'000'000, 16'000'000'000}[IndexBelow(6)],
                       origin =
                           std::array<std::int64_t, 4>{0, 1'600, 16'000'000, 16'000'000'000}[IndexBelow(4)];
    const std::int64_t slope = Below(4);
    const bool isFree = Below(4) == 0;
    std::int64_t places[2][2][4];  // of x and z, by level of g and h
    for (auto& ofNumber : places) {
      for (auto& ofClass : ofNumber) {
        for (std::int64_t& each : ofClass) each = (Below(19) - 9) * apart;
      }
    }
    bool isGone[12];
    for (bool& each : isGone) each = Below(6) == 0;
    for (std::int64_t left = 16 + Below(25); left > 0; --left) {
      const std::int64_t g = Below(levels[0]), h = Below(levels[1]);
      const std::int64_t x = Below(128) + places[0][0][g] + places[0][1][h] + origin;
      const std::int64_t z = places[1][0][g] + places[1][1][h] + slope * x + (isFree ? Below(128) : 0);
      const std::int64_t y = Below(256) + 16 * g;
      if (isGone[3 * g + h]) continue;
      const double row[] = {double(g), double(h), double(x) / 16, double(z) / 16, double(y) / 16};
      for (std::size_t i = 0; i < columns.size(); ++i) columns[i].values.push_back(row[i]);
    }
    const EffectNames all{{U"g"},       {U"h"},       {U"x"},       {U"z"},       {U"g", U"h"},
                          {U"x", U"g"}, {U"x", U"h"}, {U"z", U"g"}, {U"z", U"h"}, {U"x", U"g", U"h"}};
    for (std::int64_t left = 2 + Below(5); left > 0; --left) {
      const std::vector<Text>& effect = all[IndexBelow(10)];
      if (std::ranges::find(effects, effect) == effects.end()) effects.push_back(effect);
    }
  }

  using EffectNames = std::vector<std::vector<Text>>;
  EffectNames effects;
  std::vector<TestColumn> columns{{U"g", {}}, {U"h", {}}, {U"x", {}}, {U"z", {}}, {U"y", {}}};

 private:
  // Returns a pseudo-random number below `count`, by the same generator as the script.
  std::int64_t Below(std::int64_t count) {
    state = state * 6364136223846793005 + 1442695040888963407;
    return std::int64_t(state >> 33) % count;
  }
  std::size_t IndexBelow(std::int64_t count) { return std::size_t(Below(count)); }

  std::uint64_t state;
};

class ContrivedDesigns : public ModelsTest {};
INSTANTIATE_TEST_SUITE_P(Processes, ContrivedDesigns, kProcesses);

// The first designs, and others in which small contributions matter. Some possible designs are left out:
// those with numbers that two classes shift by 1e9 each would need even more digits.
TEST_P(ContrivedDesigns, MatchExactArithmetic) {
  const std::vector<Design> designs = {
#include "contrived_designs.inc"
  };
  std::size_t givenUp = 0;
  for (const Design& exact : designs) {
    SCOPED_TRACE(exact.seed);
    const ContrivedDesign design(exact.seed);
    AddTable("C", design.columns);
    ModelRequest query{.response = U"y", .effects = design.effects, .classes = {U"g", U"h"}};
    query.parameters.selectTables = model_table::overallAnova | model_table::modelAnova;
    const ModelResult answer = Fit(query, {"C"});
    AskDrop(address, "C");
    if (Numbers(answer, U"OverallAnova", U"DF").at(0) != exact.rank - 1) {
      ++givenUp;  // dropped a nearly collinear number
      continue;
    }
    EXPECT_NEAR(Numbers(answer, U"OverallAnova", U"SS").at(1), exact.errorSS, 1e-4 * exact.errorSS);
    const std::vector<double> df = Numbers(answer, U"ModelAnova", U"DF"),
                              ss = Numbers(answer, U"ModelAnova", U"SS");
    ASSERT_EQ(df.size(), exact.tests.size());
    for (std::size_t i = 0; i < df.size(); ++i) {
      const auto& [exactDf, exactSS] = exact.tests[i];
      EXPECT_EQ(df[i], exactDf) << "effect " << i;
      if (exactDf > 0) {
        EXPECT_NEAR(ss[i], exactSS, 1e-3 * exactSS + 1e-5 * exact.errorSS) << "effect " << i;
      }
    }
  }
  EXPECT_LE(givenUp, designs.size() / 20);
}

}  // namespace
}  // namespace zolt
