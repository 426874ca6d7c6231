// Column transformations: imputation, outlier treatment, functions and binning.
#include <gmock/gmock.h>

#include "client/groups.h"
#include "client/rows.h"
#include "client/transform.h"
#include "engines/transform/transformation.h"
#include "host/api/missing.h"
#include "request/action_codes.h"
#include "tests/relay.h"
#include "tests/service_fixture.h"
#include "tests/test_rows.h"

namespace zolt {
namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;

constexpr double _ = kMissing;

MATCHER_P(Near, value, "") {
  const auto wanted = static_cast<double>(value);
  return IsMissing(wanted) ? IsMissing(arg)
                           : std::abs(arg - wanted) <= 1e-6 * std::max(1.0, std::abs(wanted));
}

class TransformTest : public ServiceTest {
 protected:
  static TransformRequest WithTable(std::vector<ColumnTransformation> phases) {
    TransformRequest request{std::move(phases), {U"row"}};
    request.parameters.scoreTable = request.parameters.wantBinDetails = request.parameters.wantScoreCode = 1;
    request.parameters.formatWidth = 32;
    return request;
  }

  // Returns a column sorted by `row`, which numbers the rows.
  std::vector<double> Column(const std::string& table, const Text& name) const {
    const QJTable rows = AskRows(address, {.rows = {table}, .columns = {name}, .order = {{U"row"}}});
    return {rows.Columns()[0].Numbers().begin(), rows.Columns()[0].Numbers().end()};
  }

  // Returns the result of the reply's program for the same rows.
  std::vector<double> Scored(const std::string& table, const TransformReply& reply, const Text& name) const {
    const std::string_view text = reply.Table(U"CodeGen").Columns()[0].Texts();
    const Text program = FromUtf8(text);
    const std::string made = AskScoredTable(address, {{table}, program, {U"row"}, {name}});
    return Column(made, name);
  }

  // Compares the table with the program's output. Each result must have values, and supervised binning more
  // than one bin.
  void ExpectSame(const TransformReply& reply, const std::vector<Text>& results) const {
    const std::string_view text = reply.Table(U"CodeGen").Columns()[0].Texts();
    const std::string scored = AskScoredTable(address, {{"T"}, FromUtf8(text), {U"row"}, results});
    const QJTable table = AskRows(address, {.rows = {reply.made}, .columns = results, .order = {{U"row"}}});
    const QJTable program = AskRows(address, {.rows = {scored}, .columns = results, .order = {{U"row"}}});
    const auto isSame = [](const auto& pair) {
      const auto& [a, b] = pair;
      return IsMissing(a) ? IsMissing(b) : std::abs(a - b) <= 1e-12 * std::abs(b);
    };
    for (std::size_t i = 0; i < results.size(); ++i) {
      SCOPED_TRACE(ToUtf8(results[i]));
      std::vector<double> numbers(table.Columns()[i].Numbers().begin(), table.Columns()[i].Numbers().end());
      EXPECT_THAT(program.Columns()[i].Numbers(), testing::Pointwise(testing::Truly(isSame), numbers));
      std::erase_if(numbers, IsMissing);
      ASSERT_FALSE(numbers.empty());
      EXPECT_LT(std::ranges::min(numbers), std::ranges::max(numbers));
    }
  }

  static std::vector<double> Numbers(const QJTable& table, TextView name) {
    const auto column = std::ranges::find(table.Columns(), name, &QJTabColumn::Name);
    EXPECT_NE(column, table.Columns().end());
    return {column->Numbers().begin(), column->Numbers().end()};
  }
};

std::vector<testing::Matcher<double>> AllNear(const std::vector<double>& values) {
  std::vector<testing::Matcher<double>> matchers;
  for (const double value : values) matchers.push_back(Near(value));
  return matchers;
}

TEST_P(TransformTest, TreatsOutliersBeforeComputingMeans) {
  AddTable("T", {{U"row", {0, 1, 2, 3, 4, 5}}, {U"x", {2, 4, 4, 5, 100, _}}});
  ColumnTransformation trim{U"trim", {U"x"}}, winsor{U"winsor", {U"x"}};
  for (ColumnTransformation* const phases : {&trim, &winsor}) {
    phases->options.imputeMethod = static_cast<int>(Imputation::Mean);
    phases->options.outlierMethod = static_cast<int>(OutlierBounds::Iqr);
    phases->options.funcMethod = static_cast<int>(FunctionType::Standardize);
  }
  winsor.options.outlierTreat = static_cast<int>(OutlierTreatment::Winsor);
  const TransformReply reply = AskTransform(address, {"T"}, WithTable({winsor, trim}));
  const std::vector<double> trimmed{_, -0.57735027, -0.57735027, 1.15470054, _, _};
  const std::vector<double> winsorized{-1.288321, -0.271225, -0.271225, 0.406838, 1.423933, 1.423933};
  EXPECT_THAT(Column(reply.made, U"trim_x"), ElementsAreArray(AllNear(trimmed)));
  EXPECT_THAT(Column(reply.made, U"winsor_x"), ElementsAreArray(AllNear(winsorized)));
  EXPECT_THAT(Scored("T", reply, U"trim_x"), ElementsAreArray(AllNear(trimmed)));
  EXPECT_THAT(Scored("T", reply, U"winsor_x"), ElementsAreArray(AllNear(winsorized)));
  const QJTable& info = reply.Table(U"VarTransInfo");
  EXPECT_THAT(Numbers(info, U"OutlierLowThreshold"), ElementsAre(2.5, 2.5));
  EXPECT_THAT(Numbers(info, U"FuncScale"), ElementsAre(Near(0.57735027), Near(1.474788)));
}

TEST_P(TransformTest, IgnoresClassesWithOnlyMissingValues) {
  AddTable("T", {{U"row", {0, 1, 2, 3, 4, 5, 6, 7, 8}},
                 {U"y", {1, 2, 3, 4, 6, 8, 9, 10, kMissing}},
                 {U"buys", {}, {"no", "no", "yes", "no", "yes", "no", "yes", "yes", "maybe"}}});
  ColumnTransformation equal{U"equal", {U"y"}, {U"buys"}};
  equal.options.binningMethod = static_cast<int>(Binning::Bucket);
  equal.options.nBinsRequested = 3;
  TransformRequest request = WithTable({equal});
  request.parameters.hasStatistics = request.parameters.statistics[3] = 1;
  const QJTable info = AskTransform(address, {"T"}, request).Table(U"VarTransInfo");
  EXPECT_EQ(Numbers(info, U"ChiSqDF")[0], 2);
  EXPECT_THAT(Numbers(info, U"ProbChiSq")[0], Near(0.716531));  // R: chisq.test
}

TEST_P(TransformTest, MeasuresTheAssociationOfBinsAndTarget) {
  AddTable("T", {{U"row", {0, 1, 2, 3, 4, 5, 6, 7}},
                 {U"y", {1, 2, 3, 4, 6, 8, 9, 10}},
                 {U"buys", {}, {"no", "no", "yes", "no", "yes", "no", "yes", "yes"}}});
  ColumnTransformation equal{U"equal", {U"y"}, {U"buys"}, {"yes"}},
      quantiles{U"quantiles", {U"y"}, {U"buys"}, {"yes"}};
  equal.options.binningMethod = static_cast<int>(Binning::Bucket);
  equal.options.nBinsRequested = 3;
  quantiles.options.binningMethod = static_cast<int>(Binning::Quantile);
  quantiles.options.nBinsRequested = 4;
  TransformRequest request = WithTable({equal, quantiles});
  request.parameters.hasStatistics = 1;
  std::ranges::fill(request.parameters.statistics, 1);
  request.parameters.statistics[5] = 0;
  request.parameters.woeAdjust = 0.5;
  const TransformReply reply = AskTransform(address, {"T"}, request);
  const std::vector<double> inThree{1, 1, 1, 2, 2, 3, 3, 3}, inFour{1, 1, 2, 2, 3, 3, 4, 4};
  EXPECT_EQ(Column(reply.made, U"equal_y"), inThree);
  EXPECT_EQ(Column(reply.made, U"quantiles_y"), inFour);
  EXPECT_EQ(Scored("T", reply, U"equal_y"), inThree);
  EXPECT_EQ(Scored("T", reply, U"quantiles_y"), inFour);
  const QJTable& info = reply.Table(U"VarTransInfo");
  const auto first = [&](TextView name) { return Numbers(info, name)[0]; };
  EXPECT_THAT(first(U"IV"), Near(0.510826));
  EXPECT_THAT(first(U"Gini"), Near(-0.3125));
  EXPECT_THAT(first(U"ChiSqValue"), Near(0.666667));
  EXPECT_EQ(first(U"ChiSqDF"), 2);
  EXPECT_THAT(first(U"ProbChiSq"), Near(0.716531));
  const QJTable& bins = reply.Table(U"BinDetails");
  EXPECT_THAT(Numbers(bins, U"NInBin"), ElementsAre(3, 2, 3, 2, 2, 2, 2));
  const std::vector<double> evidence = Numbers(bins, U"WOE");
  EXPECT_THAT(std::span(evidence).first(3), ElementsAreArray(AllNear({-0.510826, 0, 0.510826})));
  EXPECT_EQ(bins.Columns()[3].TextAt(4), "2.5000 - 5.0000");
}

// Expected values are from SciPy's f_oneway and chi2_contingency.
TEST_P(TransformTest, MatchesReferenceTestsOfBins) {
  TestColumn x{U"x", {}}, number{U"number", {}}, kind{U"class", {}};
  for (int i = 0; i < 60; ++i) {
    const int place = i * 37 % 60;
    x.values.push_back(place / 6.0);
    number.values.push_back(i * i * 17 % 23 + place / 8);
    kind.values.push_back((i * i * 3 + i) % 11 < 3 + place / 15 ? 0 : i % 3 > 0 ? 1 : 2);
  }
  AddTable("T", {x, number, kind});
  const auto ask = [&](Text target, std::initializer_list<int> statistics) {
    ColumnTransformation phases{U"a", {U"x"}, {std::move(target)}};
    phases.options.binningMethod = static_cast<int>(Binning::Bucket);
    phases.options.nBinsRequested = 4;
    TransformRequest request{{phases}};
    request.parameters.hasStatistics = 1;
    for (const int statistic : statistics) request.parameters.statistics[statistic] = 1;
    return AskTransform(address, {"T"}, request);
  };
  const TransformReply numbers = ask(U"number", {5}), classes = ask(U"class", {3, 4});
  const auto expect = [](const TransformReply& reply, TextView name, double value) {
    EXPECT_THAT(Numbers(reply.Table(U"VarTransInfo"), name), ElementsAre(Near(value)));
  };
  expect(numbers, U"FNumDF", 3);
  expect(numbers, U"FDenDF", 56);
  expect(numbers, U"FValue", 5.22923474);
  expect(numbers, U"ProbF", 0.00297370488);
  expect(classes, U"ChiSqDF", 6);
  expect(classes, U"ChiSqValue", 6.86868687);
  expect(classes, U"ProbChiSq", 0.333161969);
  expect(classes, U"G2Value", 7.14247574);
  expect(classes, U"ProbG2", 0.30787198);
}

TEST_P(TransformTest, ComputesRobustLocationsAndScales) {
  TestColumn row{U"row", {}}, x{U"x", {}}, y{U"y", {}};
  for (int i = 1; i <= 20; ++i) {
    row.values.push_back(i);
    x.values.push_back(i < 20 ? i : 100);
    y.values.push_back(i <= 10 ? i : _);
  }
  AddTable("T", {row, x, y});
  const auto standardize = [](Text name, Text column, LocationType location, ScaleType scale) {
    ColumnTransformation phases{std::move(name), {std::move(column)}};
    phases.options.funcMethod = static_cast<int>(FunctionType::Standardize);
    phases.options.funcLocType = static_cast<int>(location);
    phases.options.funcScaleType = static_cast<int>(scale);
    phases.options.funcScaleFactor = 1;
    return phases;
  };
  const TransformReply reply =
      AskTransform(address, {"T"},
                   {{standardize(U"a", U"x", LocationType::WinsorizedMean, ScaleType::Deviation),
                     standardize(U"b", U"x", LocationType::TrimmedMean, ScaleType::Iqr),
                     standardize(U"c", U"y", LocationType::Median, ScaleType::GiniDifference),
                     standardize(U"d", U"y", LocationType::Mean, ScaleType::Mad)}});
  const QJTable& info = reply.Table(U"VarTransInfo");
  EXPECT_THAT(Numbers(info, U"FuncLoc"), ElementsAre(Near(12.5), Near(10.5), Near(5.5), Near(5.5)));
  EXPECT_THAT(Numbers(info, U"FuncScale"), ElementsAre(Near(20.856654), Near(10), Near(3.666667), Near(2.5)));
  EXPECT_EQ(reply.Table(U"NumVarSummary").Columns()[9].TextAt(0), "(5% - 95%, 12.5)");
}

// The client can set the factor, but the default of another scale must not be used.
TEST_P(TransformTest, UsesTheDefaultFactorOfEachScale) {
  AddTable("T", {{U"x", {1, 2, 3, 4, 5, 6, 7, 8, 9, 10}}});
  const auto scaleOf = [&](ScaleType ofScores, double given) {
    ColumnTransformation phases{U"a", {U"x"}};
    phases.options.outlierMethod = static_cast<int>(OutlierBounds::ZScore);
    phases.options.outlierScaleType = static_cast<int>(ofScores);
    phases.options.outlierScaleConst = given;
    phases.options.funcMethod = static_cast<int>(FunctionType::Standardize);
    phases.options.funcScaleType = static_cast<int>(ScaleType::Mad);
    return Numbers(AskTransform(address, {"T"}, {{phases}}).Table(U"VarTransInfo"), U"FuncScale").at(0);
  };
  EXPECT_THAT(scaleOf(ScaleType::Deviation, _), Near(2.5 * 1.4826));
  EXPECT_THAT(scaleOf(ScaleType::Iqr, _), Near(2.5 * 1.4826));
  EXPECT_THAT(scaleOf(ScaleType::Iqr, 2), Near(2.5 * 2));
}

// One mean is used to find outliers, the other is that of the remaining values.
TEST_P(TransformTest, ReportsBothMeansOfATransformation) {
  TestColumn x{U"x", {}};
  for (int i = 1; i < 20; ++i) x.values.push_back(i);
  x.values.push_back(100);
  AddTable("T", {x});
  ColumnTransformation phases{U"a", {U"x"}};
  TransSpecRequest& options = phases.options;
  options.outlierMethod = static_cast<int>(OutlierBounds::ZScore);
  options.funcMethod = static_cast<int>(FunctionType::Center);
  options.outlierLocType = options.funcLocType = static_cast<int>(LocationType::WinsorizedMean);
  options.outlierLowPerc = options.funcLocLowPerc = 5;
  options.outlierUppPerc = options.funcLocUppPerc = 95;
  ColumnTransformation again = phases;
  again.name = U"b";
  const TransformReply reply = AskTransform(address, {"T"}, {{phases, again}});
  EXPECT_EQ(reply.Table(U"NumVarSummary").Columns()[9].TextAt(0), "(5% - 95%, 12.5), (5% - 95%, 10)");
}

// Includes names that aren't plain words, and several kinds of missing values.
TEST_P(TransformTest, WritesProgramsThatDoTheSame) {
  TestColumn row{U"row", {}}, price{U"unit price", {}}, share{U"share", {}}, kind{U"class", {}, {}};
  for (int i = 0; i < 300; ++i) {
    const double wild = std::sin(i * 12.9898) * 43758.5453, random = wild - std::floor(wild);
    row.values.push_back(i);
    price.values.push_back(i % 17 == 3 ? skMissVal('A' + i % 5) : std::exp(6 * random) - 3);
    share.values.push_back(i % 11 == 5 ? _ : random);
    kind.texts.emplace_back(random > 0.6 || i % 7 == 0 ? "high" : "low");
  }
  AddTable("T", {row, price, share, kind});
  std::vector<ColumnTransformation> all;
  const auto add = [&](auto change) {
    const std::string name = "t" + std::to_string(all.size());
    ColumnTransformation& phases =
        all.emplace_back(Text(name.begin(), name.end()), std::vector<Text>{U"unit price", U"share"});
    change(phases);
  };
  for (int function = 1; function <= 14; ++function) {
    add([&](ColumnTransformation& phases) {
      phases.options.funcMethod = function;
      phases.options.imputeMethod = function % 7;
      if (phases.options.imputeMethod == 4) phases.options.imputeMethod = 0;
      phases.options.imputeValue = 0.25;
      phases.options.outlierTreat = function % 3;
    });
  }
  for (const Binning binning :
       {Binning::Bucket, Binning::BinLog, Binning::Quantile, Binning::Pkid, Binning::Mdlp, Binning::ChiSplit,
        Binning::Tree, Binning::ChiMerge, Binning::EChi2, Binning::Khiops, Binning::MonotoneEvidence}) {
    add([&](ColumnTransformation& phases) {
      phases.targets = {U"class"};
      phases.events = {"high"};
      phases.options.binningMethod = static_cast<int>(binning);
      phases.options.nBinsRequested = 7;
    });
  }
  add([](ColumnTransformation& phases) {
    phases.options.imputeMethod = static_cast<int>(Imputation::Median);
    phases.options.outlierTreat = static_cast<int>(OutlierTreatment::Winsor);
    phases.options.funcMethod = static_cast<int>(FunctionType::Standardize);
    phases.options.binningMethod = static_cast<int>(Binning::Quantile);
    phases.options.nBinsRequested = 10;
  });
  std::vector<Text> results;
  for (const ColumnTransformation& phases : all) {
    for (const Text& column : phases.columns) results.push_back(phases.name + U'_' + column);
  }
  TransformRequest request = WithTable(all);
  for (const FirstBins first : {FirstBins::Bucket, FirstBins::Quantile, FirstBins::Exact}) {
    request.parameters.defaultBinningInit = static_cast<int>(first);
    ExpectSame(AskTransform(address, {"T"}, request), results);
  }
}

TEST_P(TransformTest, ReportsInvalidSteps) {
  AddTable("T", {{U"row", {0, 1, 2, 3}}, {U"x", {1, 2, 3, 4}}, {U"text", {}, {"a", "b", "a", "b"}}});
  const auto reasonOf = [&](ColumnTransformation phases, Text weight = {}) {
    ColumnTransformation usual{U"usual", {U"x"}};
    TransformRequest request{{std::move(phases), usual}, {}, std::move(weight)};
    const QJTable info = AskTransform(address, {"T"}, request).Table(U"TransInfo");
    const auto column = std::ranges::find(info.Columns(), U"DeactivationReason", &QJTabColumn::Name);
    return column == info.Columns().end() ? "" : std::string(column->TextAt(0));
  };
  const auto with = [](auto change) {
    ColumnTransformation phases{U"a", {U"x"}};
    change(phases);
    return phases;
  };
  EXPECT_EQ(reasonOf(with([](ColumnTransformation&) {})), "");
  EXPECT_EQ(reasonOf(with([](ColumnTransformation& p) { p.columns = {U"text"}; })),
            "There are no numeric columns to transform.");
  EXPECT_EQ(reasonOf(with([](ColumnTransformation& p) { p.options.binningMethod = 7; })),
            "The binning method requires a target.");
  EXPECT_EQ(reasonOf(with([](ColumnTransformation& p) { p.options.binningMethod = 7, p.targets = {U"x"}; })),
            "The target cannot be transformed itself.");
  EXPECT_EQ(
      reasonOf(with([](ColumnTransformation& p) { p.options.binningMethod = 6, p.targets = {U"text"}; })),
      "This binning method is not supported.");
  EXPECT_EQ(
      reasonOf(with([](ColumnTransformation& p) { p.options.binningMethod = 13, p.targets = {U"text"}; })),
      "The binning method requires the value of the target that is the event.");
  EXPECT_EQ(reasonOf(with([](ColumnTransformation& p) { p.options.imputeMethod = 2; }), U"row"),
            "Quantiles cannot be computed with a weight column.");
  EXPECT_EQ(
      reasonOf(with([](ColumnTransformation& p) { p.options.imputeMethod = 4; })),
      "Mode imputation is not supported, nor is binning by distinct values together with imputation, outlier "
      "treatment or a function.");
}

TEST_P(TransformTest, ChoosesUniqueNames) {
  AddTable("T", {{U"row", {0, 1}}, {U"C", {1, 2}}, {U"B_C", {3, 4}}, {U"_numval_", {5, 6}}});
  const auto center = [](Text name, Text column) {
    ColumnTransformation phases{std::move(name), {std::move(column)}};
    phases.options.funcMethod = static_cast<int>(FunctionType::Center);
    return phases;
  };
  const auto resultsOf = [](const TransformReply& reply) {
    const QJTabColumn& names = reply.Table(U"VarTransInfo").Columns()[2];
    std::vector<std::string> results;
    for (std::size_t i = 0; i < reply.Table(U"VarTransInfo").Rows(); ++i)
      results.emplace_back(names.TextAt(i));
    return results;
  };
  TransformRequest request =
      WithTable({center(U"A", U"B_C"), center(U"A_B", U"C"), center(U"a", U"_numval_")});
  const TransformReply first = AskTransform(address, {"T"}, request);
  EXPECT_THAT(resultsOf(first), testing::UnorderedElementsAre("_TRAN1__numval_", "A_B_C", "A_B_v1"));
  EXPECT_THAT(Scored("T", first, U"_TRAN1__numval_"), ElementsAre(-0.5, 0.5));
  EXPECT_THAT(Scored("T", first, U"A_B_v1"), ElementsAre(-0.5, 0.5));
  request.phases = {center(U"A", U"B_C")};
  const TransformReply again = AskTransform(address, {first.made}, request);
  EXPECT_THAT(resultsOf(again), ElementsAre("A_v1"));
  EXPECT_THAT(Scored(first.made, again, U"A_v1"), ElementsAre(-0.5, 0.5));
}

TEST_P(TransformTest, DistinguishesValuesWithoutBin) {
  AddTable("T", {{U"row", {0, 1, 2, 3, 4, 5}}, {U"x", {2, 4, 4, 5, 100, _}}});
  ColumnTransformation phases{U"a", {U"x"}};
  phases.options.outlierTreat = static_cast<int>(OutlierTreatment::Trim);
  phases.options.binningMethod = static_cast<int>(Binning::Bucket);
  phases.options.nBinsRequested = 2;
  TransformRequest request = WithTable({phases});
  for (const bool areInBinZero : {false, true}) {
    request.parameters.binMissing = areInBinZero;
    const TransformReply reply = AskTransform(address, {"T"}, request);
    const double none = areInBinZero ? 0 : _;
    EXPECT_THAT(Column(reply.made, U"a_x"), ElementsAreArray(AllNear({none, 1, 1, 2, none, none})));
    EXPECT_THAT(Scored("T", reply, U"a_x"), ElementsAreArray(AllNear({none, 1, 1, 2, none, none})));
    const std::vector<double> rows = Numbers(reply.Table(U"BinDetails"), U"NInBin");
    EXPECT_THAT(rows, areInBinZero ? ElementsAreArray({3, 2, 1}) : ElementsAreArray({2, 1}));
  }
  // For our client, bins contain the rows with imputed values.
  request.phases[0].options.imputeMethod = static_cast<int>(Imputation::Median);
  for (const bool areOurs : {false, true}) {
    const TransformReply reply = AskTransform(address, {.table = "T", .asOtherClient = !areOurs}, request);
    EXPECT_THAT(Numbers(reply.Table(U"BinDetails"), U"NInBin"),
                areOurs ? ElementsAreArray({2, 3, 1}) : ElementsAreArray({3, 2, 1}));
  }
}

TEST_P(TransformTest, UsesWeights) {
  AddTable("T", {{U"row", {0, 1, 2, 3, 4}}, {U"x", {1, 2, 6, 1e20, _}}, {U"w", {1, 2, 1, 0, 3}}});
  ColumnTransformation phases{U"a", {U"x"}};
  phases.options.imputeMethod = static_cast<int>(Imputation::Mean);
  phases.options.funcMethod = static_cast<int>(FunctionType::Standardize);
  TransformRequest request = WithTable({phases});
  request.weight = U"w";
  const TransformReply reply = AskTransform(address, {"T"}, request);
  const QJTable& summary = reply.Table(U"NumVarSummary");
  EXPECT_THAT(Numbers(summary, U"N"), ElementsAre(4));
  EXPECT_THAT(Numbers(summary, U"NMiss"), ElementsAre(3));
  EXPECT_THAT(Numbers(summary, U"Mean"), ElementsAre(2.75));
  EXPECT_THAT(Numbers(summary, U"StdDev"), ElementsAre(Near(2.217356)));
  EXPECT_THAT(Column(reply.made, U"a_x"),
              ElementsAreArray(AllNear({-0.789228, -0.338241, 1.465709, 1e20 / 2.217356, 0})));
  const QJTable rows = AskRows(address, {.rows = {reply.made}});
  EXPECT_EQ(rows.Columns()[0].Name(), U"w");
  EXPECT_EQ(rows.Columns()[1].Name(), U"row");
}

// The new table has all rows.
TEST_P(TransformTest, LearnsOnlyFromSelectedGroups) {
  AddTable("T", {{U"row", {0, 1, 2, 3, 4, 5}}, {U"g", {1, 1, 2, 2, 3, _}}, {U"x", {1, 2, 10, 30, _, 5}}});
  const std::string groups =
      AskGroupTable(address, {.table = "T", .by = {{U"g"}}}, {.by = Ranking::Statistic, .score = U"x"});
  ColumnTransformation phases{U"a", {U"x"}};
  phases.options.imputeMethod = static_cast<int>(Imputation::Mean);
  const auto imputed = [&](const Grouping& by) {
    return Column(AskTransform(address, {.table = "T", .by = by}, WithTable({phases})).made, U"a_x");
  };
  EXPECT_THAT(imputed({}), ElementsAre(1, 2, 10, 30, 9.6, 5));
  EXPECT_THAT(imputed({.chosen = {groups, 1}}), ElementsAre(1, 2, 10, 30, 20, 5));
  EXPECT_THAT(imputed({.chosen = {groups, 2}}), ElementsAre(1, 2, 10, 30, 10.75, 5));
  const StatusReply reply = Failure([&] { imputed({.columns = {U"g"}}); });
  EXPECT_EQ(reply.status, ZOLT_E_INVALID_OPTION);
  EXPECT_THAT(ToUtf8(reply.message), testing::HasSubstr("by group"));
}

TEST_P(TransformTest, RefusesInvalidParameters) {
  AddTable("T", {{U"row", {0, 1}}, {U"x", {1, 2}}, {U"kind", {}, {"a", "b"}}});
  const auto expectRefusal = [&](auto change) {
    TransformRequest request{{{U"a", {U"x"}}}};
    change(request);
    EXPECT_THROW(AskTransform(address, {"T"}, request), RequestFailed);
  };
  expectRefusal([](TransformRequest& request) { request.phases[0].columns = {U"y"}; });
  const TransformRequest byText{{{U"a", {U"x"}}}, {}, U"kind"};
  EXPECT_EQ(StatusOfRequest([&] { AskTransform(address, {"T"}, byText); }), ZOLT_E_SCORE_VAR_NOT_NUMERIC);
  expectRefusal([](TransformRequest& request) { request.phases[0].options.nFuncParms = 11; });
  expectRefusal([](TransformRequest& request) { request.phases[0].options.funcMethod = 15; });
  expectRefusal([](TransformRequest& request) { request.phases[0].options.nBinsRequested = 2'000'000'000; });
  expectRefusal([](TransformRequest& request) {
    request.phases[0].options.binningMethod = 7;
  });  // no partial result is left
  EXPECT_THROW(AskTransform(address, {.table = "T", .by = {.columns = {U"row"}}}, {{{U"a", {U"x"}}}}),
               RequestFailed);
  // Lists shorter than their announced lengths.
  Connection connection(address);
  zolt::Ask(connection, action::transform, {"T"});
  TransRequestParms parameters{};
  parameters.nTrans = 1;
  TransSpecRequest spec{};
  spec.transVarNamesLength = 1'000'000;
  connection.Write(parameters);
  connection.Write(spec);
  connection.Write(std::int32_t{0});
  EXPECT_THROW(connection.Expect(), RequestFailed);
  ExpectService();
}

// Blank and missing targets don't count, so two levels remain.
TEST_P(TransformTest, CountsOnlyExistingTargetLevels) {
  AddTable("T", {{U"row", {0, 1, 2, 3, 4, 5}},
                 {U"x", {1, 2, 3, 4, 5, 6}},
                 {U"text", {}, {"no", "yes", "", "no", "yes", "yes"}},
                 {U"number", {0, 1, _, 0, 1, 1}}});
  const auto ask = [&](Text target, std::string event) {
    ColumnTransformation phases{U"a", {U"x"}, {std::move(target)}, {std::move(event)}};
    phases.options.nBinsRequested = 2;
    TransformRequest request{{phases}};
    request.parameters.hasStatistics = 1;
    std::fill_n(request.parameters.statistics, 5, 1);
    request.parameters.woeAdjust = 0.5;
    return AskTransform(address, {"T"}, request);
  };
  for (const TransformReply& reply : {ask(U"text", "yes"), ask(U"text", "y"), ask(U"number", "1")}) {
    const QJTable& info = reply.Table(U"VarTransInfo");
    EXPECT_THAT(Numbers(info, U"IV"), ElementsAre(Near(0.220293)));
    EXPECT_THAT(Numbers(info, U"ChiSqDF"), ElementsAre(1));
  }
}

TEST_P(TransformTest, DistinguishesTargetsWithACommonPrefix) {
  AddTable("T", {{U"x", {1, 2, 3, 4, 5, 6, 7, 8}},
                 {U"answer", {}, {"k0", "k0", "k0", "k0", "k1", "k1", "k1", "k1"}}});
  ColumnTransformation phases{U"a", {U"x"}, {U"answer"}, {"k1"}};
  phases.options.binningMethod = static_cast<int>(Binning::ChiMerge);
  TransformRequest request{{phases}};
  request.parameters.hasStatistics = request.parameters.statistics[3] = 1;
  const TransformReply reply = AskTransform(address, {"T"}, request);
  EXPECT_THAT(Numbers(reply.Table(U"VarTransInfo"), U"NBins"), ElementsAre(2));
  EXPECT_THAT(Numbers(reply.Table(U"VarTransInfo"), U"ChiSqValue"), ElementsAre(Near(8)));
}

TEST_P(TransformTest, HandlesEmptyTables) {
  AddTable("T",
           {{U"row", {0, 1, 2}}, {U"x", {1, 2, 3}}, {U"text", {}, {"a", "b", "a"}}, {U"none", {_, _, _}}});
  for (const char32_t* const clause : {U"row > 5", U"row = 1", U"row >= 0"}) {
    for (int first = 1; first <= 3; ++first) {
      std::vector<ColumnTransformation> all;
      for (int binning = 1; binning <= 13; ++binning) {
        const std::string name = "b" + std::to_string(binning);
        ColumnTransformation& phases =
            all.emplace_back(Text(name.begin(), name.end()), std::vector<Text>{U"x", U"none"},
                             std::vector<Text>{U"text"}, std::vector<std::string>{"a"});
        phases.options.binningMethod = binning;
      }
      for (int function = 1; function <= 14; ++function) {
        const std::string name = "f" + std::to_string(function);
        ColumnTransformation& phases =
            all.emplace_back(Text(name.begin(), name.end()), std::vector<Text>{U"x", U"none"},
                             std::vector<Text>{U"text"}, std::vector<std::string>{"a"});
        phases.options.funcMethod = function;
        phases.options.outlierMethod = function % 4;
        phases.options.outlierTreat = 1 + function % 2;
        phases.options.funcLocType = phases.options.outlierLocType = 1 + function % 4;
        phases.options.funcScaleType = phases.options.outlierScaleType = 1 + function / 2 % 4;
        phases.options.outlierUppPerc = 90;
        phases.options.binningMethod = function % 4;
      }
      TransformRequest request = WithTable(all);
      request.parameters.defaultBinningInit = first;
      request.parameters.hasStatistics = 1;
      std::fill_n(request.parameters.statistics, 5, 1);
      const TransformReply reply = AskTransform(address, {.table = "T", .where = clause}, request);
      const std::string_view text = reply.Table(U"CodeGen").Columns()[0].Texts();
      const std::string made = AskScoredTable(address, {{"T"}, FromUtf8(text), {U"row"}, {U"b1_x", U"f2_x"}});
      EXPECT_EQ(Column(made, U"b1_x").size(), 3);
    }
  }
}

TEST_P(TransformTest, AvoidsClashesWithProgramVariables) {
  AddTable("T", {{U"row", {0, 1}}, {U"ntrans_", {1, 2}}, {U"vnames_", {4, 8}}});
  ColumnTransformation phases{U"_tnn", {U"ntrans_", U"vnames_"}};
  phases.options.funcMethod = static_cast<int>(FunctionType::Center);
  const TransformReply reply = AskTransform(address, {"T"}, WithTable({phases}));
  EXPECT_THAT(Scored("T", reply, U"_tnn_ntrans_"), ElementsAre(-0.5, 0.5));
  EXPECT_THAT(Scored("T", reply, U"_tnn_vnames_"), ElementsAre(-2, 2));
}

TEST_P(TransformTest, FindsOutliersAmongSmallNumbers) {
  AddTable("T", {{U"row", {0, 1, 2, 3, 4, 5}}, {U"x", {2e-8, 4e-8, 4e-8, 5e-8, 100e-8, _}}});
  for (const OutlierTreatment treatment : {OutlierTreatment::Trim, OutlierTreatment::Winsor}) {
    ColumnTransformation phases{U"a", {U"x"}};
    phases.options.outlierTreat = static_cast<int>(treatment);
    phases.options.funcMethod = static_cast<int>(FunctionType::Standardize);
    ExpectSame(AskTransform(address, {"T"}, WithTable({phases})), {U"a_x"});
  }
}

// Other clients get missing values for them.
TEST_P(TransformTest, TransformsTinyValues) {
  AddTable("T", {{U"row", {0, 1, 2, 3}},
                 {U"p", {1e-17, 3e-20, 2e-19, 4e-18}},
                 {U"same", {0.3, 0.1 + 0.2, 0.3, 0.3}},
                 {U"least", {1e-312, 2e-312, 3e-312, 4e-312}}});
  const Relay others = ForOtherClients(address);
  for (const FunctionType function :
       {FunctionType::Log, FunctionType::Inverse, FunctionType::Standardize, FunctionType::Range}) {
    SCOPED_TRACE(static_cast<int>(function));
    ColumnTransformation phases{U"a", {U"p", U"same", U"least"}};
    phases.options.funcMethod = static_cast<int>(function);
    const TransformReply reply = AskTransform(address, {"T"}, WithTable({phases}));
    ExpectSame(reply, {U"a_p"});
    EXPECT_THAT(Column(reply.made, U"a_p"), testing::Each(testing::Not(Near(_))));
    const bool needsUnit = function == FunctionType::Standardize || function == FunctionType::Range;
    EXPECT_EQ(IsMissing(Column(reply.made, U"a_same")[0]), needsUnit);
    EXPECT_EQ(IsMissing(Column(reply.made, U"a_least")[0]), function != FunctionType::Log);
    const std::string made = AskTransform(others.address, {"T"}, WithTable({phases})).made;
    EXPECT_THAT(Column(made, U"a_p"), testing::Contains(Near(_)));
  }
}

TEST_P(TransformTest, FindsBinsOfSmallNumbers) {
  AddTable("T", {{U"row", {0, 1, 2, 3, 4, 5, 6, 7}},
                 {U"x", {1e-8, 2e-8, 3e-8, 4e-8, 5e-8, 6e-8, 7e-8, 8e-8}},
                 {U"answer", {}, {"no", "no", "no", "no", "no", "yes", "yes", "yes"}}});
  ColumnTransformation phases{U"a", {U"x"}, {U"answer"}};
  const auto binsOf = [&](Binning binning, int width) {
    phases.options.binningMethod = static_cast<int>(binning);
    phases.options.nBinsRequested = 4;
    TransformRequest request = WithTable({phases});
    request.parameters.formatWidth = width;
    const TransformReply reply = AskTransform(address, {"T"}, request);
    const std::vector<double> bins = Column(reply.made, U"a_x");
    EXPECT_THAT(Scored("T", reply, U"a_x"), ElementsAreArray(bins));
    EXPECT_EQ(reply.Table(U"BinDetails").Columns()[3].TextAt(0).substr(0, 7), "1E-8 - ");
    return bins;
  };
  for (const int width : {12, 32}) {
    EXPECT_THAT(binsOf(Binning::Quantile, width), ElementsAre(1, 1, 2, 2, 3, 3, 4, 4));
    EXPECT_THAT(binsOf(Binning::Tree, width), ElementsAre(1, 1, 1, 1, 1, 2, 2, 2));
  }
}

TEST_P(TransformTest, KeepsKindsOfMissingValues) {
  const std::vector<double> x{1, 2, skMissVal('A'), skMissVal('Z'), _, 6};
  AddTable("T", {{U"row", {0, 1, 2, 3, 4, 5}}, {U"x", x}});
  ColumnTransformation phases{U"a", {U"x"}};
  phases.options.outlierTreat = 2;
  phases.options.funcMethod = static_cast<int>(FunctionType::Center);
  const TransformReply reply = AskTransform(address, {"T"}, WithTable({phases}));
  for (const std::vector<double>& found : {Column(reply.made, U"a_x"), Scored("T", reply, U"a_x")}) {
    for (std::size_t i = 2; i < 5; ++i)
      EXPECT_EQ(std::bit_cast<std::uint64_t>(found[i]), std::bit_cast<std::uint64_t>(x[i])) << i;
  }
}

// Ranges are divided however narrow they are, unless their ends differ only by rounding.
TEST_P(TransformTest, DividesNarrowRanges) {
  AddTable("T", {{U"row", {0, 1, 2}}, {U"x", {1e9, 2e9, 4e9}}, {U"same", {0.3, 0.1 + 0.2, 0.3}}});
  ColumnTransformation phases{U"a", {U"x"}};
  phases.options.funcMethod = static_cast<int>(FunctionType::Power);
  phases.options.nFuncParms = 1;
  phases.options.funcParms[0] = -2;
  phases.options.binningMethod = static_cast<int>(Binning::Bucket);
  phases.options.nBinsRequested = 4;
  ColumnTransformation plain{U"b", {U"same"}};
  plain.options.binningMethod = phases.options.binningMethod;
  plain.options.nBinsRequested = 4;
  const TransformReply reply = AskTransform(address, {"T"}, WithTable({phases, plain}));
  EXPECT_THAT(Column(reply.made, U"a_x"), ElementsAre(4, 1, 1));
  EXPECT_THAT(Scored("T", reply, U"a_x"), ElementsAre(4, 1, 1));
  EXPECT_THAT(Column(reply.made, U"b_same"), ElementsAre(1, 1, 1));
  EXPECT_THAT(Scored("T", reply, U"b_same"), ElementsAre(1, 1, 1));
}

// Only our own client expects bins to include new values outside the original range.
TEST_P(TransformTest, KeepsBinsClosedForOtherClients) {
  AddTable("T", {{U"row", {0, 1, 2, 3}}, {U"x", {2, 4, 6, _}}});
  AddTable("NEW", {{U"row", {0, 1, 2, 3}}, {U"x", {1, 4, 7, _}}});
  const Relay others = ForOtherClients(address);
  for (const Binning binning : {Binning::Bucket, Binning::Quantile}) {
    ColumnTransformation phases{U"a", {U"x"}};
    phases.options.binningMethod = static_cast<int>(binning);
    phases.options.nBinsRequested = 2;
    phases.options.imputeMethod = static_cast<int>(Imputation::Value);
    phases.options.imputeValue = 9;
    const auto binsOf = [&](const ServerAddress& server) {
      const TransformReply reply = AskTransform(server, {"T"}, WithTable({phases}));
      std::vector<double> bins = Scored("NEW", reply, U"a_x");
      bins.push_back(Column(reply.made, U"a_x").back());
      return bins;
    };
    EXPECT_THAT(binsOf(address), ElementsAre(1, 2, 2, 2, 2));
    EXPECT_THAT(binsOf(others.address), ElementsAreArray(AllNear({_, 2, _, _, _})));
  }
}

// Few digits may move values to the neighbouring bin, but not out of all bins or among the outliers.
TEST_P(TransformTest, KeepsExtremeValuesDespiteRounding) {
  TestColumn row{U"row", {}}, large{U"large", {}}, negative{U"negative", {}};
  for (int i = 0; i < 21; ++i) {
    row.values.push_back(i);
    large.values.push_back(1.23456789123456789e22 * (i + 1));
    negative.values.push_back(-1.23456789123456789e22 * (i + 1));
  }
  AddTable("T", {row, large, negative});
  std::vector<ColumnTransformation> all(3, {{}, {U"large", U"negative"}});
  all[0].name = U"equal", all[0].options.binningMethod = static_cast<int>(Binning::Bucket);
  all[1].name = U"quantile", all[1].options.binningMethod = static_cast<int>(Binning::Quantile);
  all[2].name = U"trim", all[2].options.outlierMethod = static_cast<int>(OutlierBounds::Percentile);
  all[2].options.outlierLowPerc = 10, all[2].options.outlierUppPerc = 90;
  for (const int width : {0, 12}) {
    TransformRequest request = WithTable(all);
    request.parameters.formatWidth = width;
    const TransformReply reply = AskTransform(address, {"T"}, request);
    for (const ColumnTransformation& phases : all) {
      for (const Text& column : phases.columns) {
        const Text result = phases.name + U'_' + column;
        const auto areMissing = [](std::vector<double> values) {
          std::vector<bool> missing;
          for (const double value : values) missing.push_back(IsMissing(value));
          return missing;
        };
        EXPECT_EQ(areMissing(Scored("T", reply, result)), areMissing(Column(reply.made, result)))
            << width << ' ' << ToUtf8(result);
      }
    }
  }
}

// An integer weight is equivalent to repeated rows.
TEST_P(TransformTest, WeightsDistancesBetweenValues) {
  AddTable("T", {{U"x", {1, 2, 4, 9}}, {U"w", {2, 1, 3, 1}}});
  AddTable("R", {{U"x", {1, 1, 2, 4, 4, 4, 9}}});
  ColumnTransformation phases{U"a", {U"x"}};
  phases.options.funcMethod = static_cast<int>(FunctionType::Standardize);
  phases.options.funcScaleType = static_cast<int>(ScaleType::GiniDifference);
  const auto scaleOf = [&](const std::string& table, const Text& weight) {
    const TransformReply reply = AskTransform(address, {table}, {{phases}, {}, weight});
    return Numbers(reply.Table(U"VarTransInfo"), U"FuncScale").at(0);
  };
  EXPECT_THAT(scaleOf("T", U"w"), Near(scaleOf("R", {})));
}

// A short request can need much memory. Sanitizers need more address space than any limit allows.
TEST(TransformLimitSlow, RefusesMoreBinsThanFitIntoMemory) {
  const ServerProgram server(1, {"--threads", "2", "--addresses", "100000"});
  std::vector<Text> names;
  for (char32_t i = 0; i < 200; ++i) names.push_back({U'x', U'a' + i / 20, U'a' + i % 20});
  std::vector<TestColumn> columns;
  for (const Text& name : names) columns.push_back({name, {1, 2}});
  const TestRows rows(columns);
  const auto length = static_cast<std::int32_t>(rows.Layout().RowLength());
  TableUpload upload(server.Address(), "T", *rows.Layout().Columns(), {.recordLength = length});
  upload.Send(rows.Bytes(0, 2));
  upload.Finish();
  ColumnTransformation phases;
  phases.options.binningMethod = static_cast<int>(Binning::Quantile);
  phases.options.nBinsRequested = 100'000;
  const TransformRequest request{std::vector<ColumnTransformation>(2000, phases)};
  EXPECT_THROW(AskTransform(server.Address(), {"T"}, request), RequestFailed);
}

INSTANTIATE_TEST_SUITE_P(Processes, TransformTest, kProcesses);

}  // namespace
}  // namespace zolt
