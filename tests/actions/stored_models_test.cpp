// Models stored on the server, and rows with missing values.
#include "client/columns.h"
#include "client/tables.h"
#include "request/flags.h"
#include "tests/actions/models_fixture.h"

namespace zolt {
namespace {

// Fits models on the server and checks the answers, including the scores, results and models that
// stay there as tables. A test uploads the measures, fills a request, sends it through Fit and
// compares cells, found by table, row and column name, with fixed reference numbers. Requests are
// changed and sent again, so flags, effects and groups set earlier still hold until a later line
// replaces them. Tables kept on the server are read back by their names in temporaryTables, where
// the scores come before the models.
class StoredModelsTest : public ModelsTest {};
INSTANTIATE_TEST_SUITE_P(Processes, StoredModelsTest, kProcesses);

// The group counts from zero: with groups for `type` 0 and 1, group 1 holds the estimates for type
// = 1. Requests without groups use the default.
double EstimateOf(const ModelResult& answer, std::string_view name, std::size_t group = 0) {
  return Cell(answer, U"ParameterEstimates", name, U"Estimate", group);
}

// Missing classes form a level of their own. Missing numbers are replaced by the mean, with an indicator
// effect.
TEST_P(StoredModelsTest, UsesRowsWithMissingValues) {
  AddMeasures(true);
  ModelRequest query{.response = U"y", .effects = {{U"x"}, {U"size"}}, .classes = {U"size"}};
  query.parameters.selectTables =
      model_table::parameterEstimates | model_table::overallAnova | model_table::dimensions;
  ModelResult answer = Fit(query);
  // By default a row with a missing value in a variable of the model is left out, so 37 of the 50
  // rows remain. With kUseMissing below, the same request uses all 50.
  EXPECT_EQ(Cell(answer, U"Dimensions", "Number of observations used", U"Value"), 37);
  ExpectNear(Cell(answer, U"OverallAnova", "Error", U"SS"), 19.7478024937828);

  query.parameters.fitModelFlags = QJPLIM_FITMODEL_PARMS::kUseMissing;
  answer = Fit(query);
  EXPECT_EQ(Cell(answer, U"Dimensions", "Number of observations used", U"Value"), 50);
  ExpectNear(Cell(answer, U"OverallAnova", "Error", U"SS"), 39.9284109866169);
  ExpectNear(EstimateOf(answer, "x"), 0.469820917302537);
  ExpectNear(EstimateOf(answer, "x_miss"), -0.478565749375988);
  // Estimates of class levels depend on the level chosen as reference, but differences between two
  // levels do not. The level named "." holds the rows where `size` is missing.
  ExpectNear(EstimateOf(answer, "size      .") - EstimateOf(answer, "size      0"), 1.849885691582613);
  ExpectNear(EstimateOf(answer, "size      2") - EstimateOf(answer, "size      0"), 3.190123002732293);

  // Tests include the additional levels.
  query.effects = {{U"x"}, {U"size"}, {U"type"}};
  query.classes = {U"size", U"type"};
  query.parameters.selectTables = model_table::modelAnova;
  answer = Fit(query);
  ExpectNear(Cell(answer, U"ModelAnova", "x", U"SS"), 23.15043678041);
  ExpectNear(Cell(answer, U"ModelAnova", "size", U"SS"), 62.53266358375);
  // Levels 0, 1 and 2 and the level of missing values are four, which leaves 4 - 1 = 3 degrees of
  // freedom.
  EXPECT_EQ(Cell(answer, U"ModelAnova", "size", U"DF"), 3);
  // The reference has eleven decimals, so an absolute tolerance of 1e-10 is about as strict as its
  // precision permits.
  EXPECT_NEAR(Cell(answer, U"ModelAnova", "type", U"SS"), 4.10322727032, 1e-10);
  EXPECT_NEAR(Cell(answer, U"ModelAnova", "x_miss", U"SS"), 0.87740012061, 1e-10);

  // Class-specific slopes use class-specific means.
  query.effects = {{U"x"}, {U"size"}, {U"x", U"size"}};
  query.classes = {U"size"};
  query.parameters.selectTables = model_table::overallAnova;
  ExpectNear(Cell(Fit(query), U"OverallAnova", "Error", U"SS"), 30.4025376330984);
}

TEST_P(StoredModelsTest, UsesWeightedMeansOfGroupsForScoring) {
  AddMeasures(true);
  ModelRequest query{.response = U"y", .effects = {{U"x"}, {U"z"}}, .weight = U"w", .frequency = U"f"};
  query.parameters.selectTables = model_table::parameterEstimates | model_table::overallAnova;
  query.parameters.fitModelFlags = QJPLIM_FITMODEL_PARMS::kUseMissing;
  ModelResult answer = Fit(query);
  ExpectNear(EstimateOf(answer, "Intercept"), 5.2568516204018598);
  ExpectNear(EstimateOf(answer, "x"), 0.3083049859760424);
  ExpectNear(EstimateOf(answer, "x_miss"), -0.9147455175579496);
  ExpectNear(Cell(answer, U"OverallAnova", "Error", U"SS"), 431.74159635864);

  // Weights and frequencies end here, but kUseMissing stays set, so the groups below still have an
  // `x_miss` effect.
  query.weight = query.frequency = {};
  query.parameters.scoreVarFlags = 0x3;
  Selection rows{.table = "M"};
  rows.by.columns = {U"type"};
  answer = Fit(query, rows);
  // This must stop the test on failure, because the next lines read groups 0 to 2.
  ASSERT_EQ(answer.groups.size(), 3u);  // missing values of `type` are a group
  ExpectNear(EstimateOf(answer, "Intercept", 0), 4.98333333333333);
  ExpectNear(EstimateOf(answer, "x", 1), 0.2107389059239655);
  ExpectNear(EstimateOf(answer, "x_miss", 2), -0.7940806956499480);
  double squares = 0;
  const auto scores = ReadNumbers(address, answer.temporaryTables.at(0));
  // The score table is summed as a whole, without regard to groups. The expected total is given as
  // two partial sums, together about 90.3795.
  for (const double residual : scores.at(U"_RESID_")) squares += residual * residual;
  ExpectNear(squares, 52.6096302076034 + 37.7698532750135);
}

// Results that the client would get otherwise, as a table for further requests.
TEST_P(StoredModelsTest, StoresResultsInATable) {
  AddMeasures();
  ModelRequest query{.response = U"y", .effects = {{U"x"}, {U"size"}}, .classes = {U"size"}};
  query.parameters.selectTables =
      model_table::classLevels | model_table::overallAnova | model_table::parameterEstimates;
  query.parameters.classLevelTableLevels = -1;
  Selection rows{.table = "M"};
  rows.by.columns = {U"type"};
  // The same request is sent twice, first for an answer to the client and then with resultAsTable.
  // The first answer supplies the numbers that the stored table must repeat.
  const ModelResult direct = Fit(query, rows);
  rows.by.flags2 = flag2::resultAsTable;
  const ModelResult answer = Fit(query, rows);
  EXPECT_TRUE(answer.tables.empty() && answer.groups.empty());
  ASSERT_EQ(answer.temporaryTables.size(), 1u);
  const std::string& resultTable = answer.temporaryTables[0];

  std::vector<Text> names;
  for (const ColumnInfo& column : AskColumnInfo(address, resultTable)) {
    names.emplace_back(column.record.name);
  }
  EXPECT_EQ(names,
            (std::vector<Text>{U"type", U"Table", U"_TableName_", U"Descr", U"Value", U"Levels", U"NumDF",
                               U"SS", U"MS", U"TestStatistic", U"Prob", U"Estimate", U"StdErr"}));
  // Per group: one row of class levels, three of the analysis of variance, and five parameters.
  EXPECT_EQ(AskNumRows(address, {resultTable}), 18);
  // The condition must match a single row. It selects type = 1, which is group 1 of the direct
  // answer.
  const QJTable found =
      AskRows(address, {{resultTable, U"type = 1 and _TableName_ = 'ParameterEstimates' and Descr = 'x'"},
                        {U"Estimate", U"StdErr", U"SS"}});
  ASSERT_EQ(found.Rows(), 1u);
  ExpectNear(found.Columns()[0].Numbers()[0], EstimateOf(direct, "x", 1));
  ExpectNear(found.Columns()[1].Numbers()[0], Cell(direct, U"ParameterEstimates", "x", U"StdErr", 1));
  // The rows of several result tables share one set of columns, so a column that does not apply to
  // a row is missing there. Parameters have no sum of squares.
  EXPECT_TRUE(IsMissing(found.Columns()[2].Numbers()[0]));
  const QJTable levels = AskRows(address, {{resultTable, U"type = 0 and Levels = 3"}, {U"Descr", U"Value"}});
  ASSERT_EQ(levels.Rows(), 1u);
  EXPECT_EQ(levels.Columns()[1].TextAt(0), "0 1 2");
  // The length of 5 includes the null character after the name. Without an explicit length the
  // text would end before it.
  EXPECT_EQ(TextView(AskTable(address, resultTable).partitionBy), TextView(U"type\0", 5));

  // Without groups the rows have their original order.
  rows.by.columns.clear();
  // Clearing the columns removes the groups but keeps resultAsTable in flags2, so the result is a
  // table again. Its nine rows are one of class levels (row 0), three of the analysis of variance
  // (1 to 3) and five parameters (4 to 8).
  const ModelResult whole = Fit(query, rows);
  const QJTable all = AskRows(address, {{whole.temporaryTables.at(0)}, {U"_TableName_"}});
  ASSERT_EQ(all.Rows(), 9u);
  EXPECT_EQ(all.Columns()[0].TextAt(0), "ClassLevels");
  EXPECT_EQ(all.Columns()[0].TextAt(1), "OverallAnova");
  EXPECT_EQ(all.Columns()[0].TextAt(8), "ParameterEstimates");
}

TEST_P(StoredModelsTest, StoresModels) {
  AddMeasures();
  ModelRequest query{.response = U"y", .effects = {{U"x"}, {U"size"}}, .classes = {U"size"}};
  query.parameters.fitModelFlags = QJPLIM_FITMODEL_PARMS::kStore | QJPLIM_FITMODEL_PARMS::kScore;
  Selection rows{.table = "M"};
  rows.by.columns = {U"type"};
  const ModelResult answer = Fit(query, rows);
  ASSERT_EQ(answer.temporaryTables.size(), 2u);  // listed after the scores
  // Storing models does not replace the usual answer, unlike resultAsTable: the result tables
  // still reach the client.
  EXPECT_FALSE(answer.tables.empty());
  const QJTable models = AskRows(address, {{answer.temporaryTables[1]}});
  // Each of the two groups has its own model, stored as one row.
  ASSERT_EQ(models.Rows(), 2u);
  EXPECT_EQ(models.Columns()[1].TextAt(0), "Model");
  // Serialized size of three effects, a variable with three levels, five parameters, and their names.
  EXPECT_EQ(models.Columns()[2].Numbers()[0], 588 + 362);
  // Column 3 has to tell the models of the two groups apart.
  EXPECT_NE(models.Columns()[3].TextAt(0), models.Columns()[3].TextAt(1));
  EXPECT_EQ(models.Columns()[3].TextAt(0).size(), 18u);
}

}  // namespace
}  // namespace zolt
