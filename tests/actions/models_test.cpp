// Least squares models. Expected values were computed with R: lm, summary and car::Anova(type = 3) with
// sum-to-zero contrasts.
#include "client/derived.h"
#include "client/groups.h"
#include "tests/actions/models_fixture.h"

namespace zolt {
namespace {

// Runs each ModelsTest case once per element of `kProcesses`. GoogleTest reports a parameterized
// suite that is never instantiated as a failure, so the TEST_P cases below depend on this line.
INSTANTIATE_TEST_SUITE_P(Processes, ModelsTest, kProcesses);

// A row of the analysis of variance.
struct Source {
  std::string_view name;
  // Both the braced lists in the tests and the structured binding in ExpectSources go by position,
  // so the order of these fields must stay SS, DF, F value, p-value.
  double ss, df, f, p;
};

// Looks up each source by its label and compares the four statistics of its row. Rows of the table
// that aren't listed go unchecked, so a test that cares about the set of effects must check that
// itself. `group` picks the result table of one BY group.
void ExpectSources(const ModelResult& answer, const std::vector<Source>& sources, std::size_t group = 0) {
  for (const auto& [name, ss, df, f, p] : sources) {
    SCOPED_TRACE(name);
    // The absolute part of the tolerance is for tiny sums such as 0.0011322780, which are written
    // with only ten decimals; a purely relative bound of about 1e-12 would reject the rounding of
    // the expected number.
    EXPECT_NEAR(Cell(answer, U"ModelAnova", name, U"SS", group), ss, ss * 1e-9 + 1e-9);
    EXPECT_EQ(Cell(answer, U"ModelAnova", name, U"DF", group), df);
    EXPECT_NEAR(Cell(answer, U"ModelAnova", name, U"FValue", group), f, 1e-5 + f * 1e-7);
    // The tolerance is relative only, so that a p-value of 1e-13 is still checked to about four
    // digits. An expected p of 0 leaves no tolerance at all: the result must then be exactly 0.
    EXPECT_NEAR(Cell(answer, U"ModelAnova", name, U"ProbF", group), p, p * 1e-4);
  }
}

// The formula for `y` in AddMeasures adds up terms of x, size and type without a product of
// classes, hence the interaction with F near 0.001 beside the strong main effects.
TEST_P(ModelsTest, TestsEffectsOfClasses) {
  AddMeasures();
  ModelRequest query{.response = U"y",
                     .effects = {{U"x"}, {U"size"}, {U"type"}, {U"size", U"type"}},
                     .classes = {U"size", U"type"}};
  query.parameters.classLevelTableLevels = -1;
  const ModelResult answer = Fit(query);
  ExpectSources(answer, {{"x", 20.9976725555, 1, 37.18217, 2.6357e-07},
                         {"size", 64.3625750273, 2, 56.98585, 8.1173e-13},
                         {"type", 4.3451679468, 1, 7.69432, 0.0081615},
                         {"size*type", 0.0011322780, 2, 0.00100, 0.9989980}});
  ExpectNear(Cell(answer, U"OverallAnova", "Model", U"RSquare"), 0.80308615656814);
  // Both figures describe the same split of the total: with 6 model and 43 error degrees of
  // freedom, F = (0.803086 / 6) / (0.196914 / 43) = 29.228.
  ExpectNear(Cell(answer, U"OverallAnova", "Model", U"FValue"), 29.228269015683);
  // AddMeasures skips 10 of its 60 rows, which leaves 50; less the rank of 7 that makes 43.
  EXPECT_EQ(Cell(answer, U"OverallAnova", "Error", U"DF"), 43);
  // Parameters count every level, also the redundant ones: 1 intercept + 1 for x + 3 sizes + 2
  // types + 6 combinations = 13. The rank counts independent columns only: 1 + 1 + 2 + 1 + 2 = 7.
  EXPECT_EQ(Cell(answer, U"Dimensions", "Number of parameters", U"Value"), 13);
  EXPECT_EQ(Cell(answer, U"Dimensions", "Rank of the design", U"Value"), 7);
  // One cell lists all levels of a class, separated by spaces. Row 0 belongs to `size`, the first
  // class of the request.
  EXPECT_EQ(answer.Find(U"ClassLevels")->Columns()[3].TextAt(0), "0 1 2");
}

TEST_P(ModelsTest, TestsClassesOfManyLevels) {
  std::vector<double> a, b, x, y;
  for (int i = 0; i < 3000; ++i) {
    a.push_back(i % 100);
    // The shift by i / 100 keeps the two classes from overlapping. Without it, `a` would fix i %
    // 20 and so would `b`, because 20 divides both 100 and 80; 19 degrees of freedom could then
    // not be attributed to either class.
    b.push_back((i * 7 + i / 100) % 80);
    x.push_back(i * 13 % 17);
    y.push_back(i * 31 % 101 + x.back() + a.back());
  }
  AddTable("L", {{U"a", a}, {U"b", b}, {U"x", x}, {U"y", y}});
  const ModelRequest query{.response = U"y", .effects = {{U"a"}, {U"b"}, {U"x"}}, .classes = {U"a", U"b"}};
  const ModelResult answer = Fit(query, {.table = "L"});
  // The p-value of `a` is too small for a double, so exactly 0 is expected. `b` has no part in the
  // formula for `y`, hence its p-value near 1.
  ExpectSources(answer, {{"a", 2511948.6402133, 99, 28.502156550, 0},
                         {"b", 27097.475424154, 79, 0.38530433928, 0.99999981},
                         {"x", 72742.511519833, 1, 81.712867605, 2.85292e-19}});
  ExpectNear(Cell(answer, U"OverallAnova", "Model", U"RSquare"), 0.51032614396653);
}

// The F statistic is 0 / 0; R returns NaN.
TEST_P(ModelsTest, TestsNothingWhereAllResponsesAreTheSame) {
  // 0.1 has no exact binary form, so sums over it may round. Such noise must not turn 0 / 0 into a
  // seemingly valid F value.
  AddTable("C", {{U"x", {1, 2, 3, 5, 8, 13}}, {U"y", std::vector<double>(6, 0.1)}});
  ModelRequest query{.response = U"y", .effects = {{U"x"}}};
  query.parameters.selectTables = model_table::overallAnova | model_table::modelAnova;
  const ModelResult answer = Fit(query, {.table = "C"});
  for (const TextView column : {U"FValue", U"ProbF"}) {
    EXPECT_TRUE(IsMissing(Cell(answer, U"OverallAnova", "Model", column)));
    EXPECT_TRUE(IsMissing(Cell(answer, U"ModelAnova", "x", column)));
  }
  // The table must also carry exactly one note besides the missing values.
  EXPECT_EQ(answer.Find(U"OverallAnova")->notes.size(), 1u);
}

TEST_P(ModelsTest, ReportsFitsWithoutRows) {
  AddMeasures();
  // A gamma model is fitted by maximum likelihood, which usually iterates, so an empty selection
  // is tried with it as well as without a distribution.
  for (const std::int32_t distribution : {Family::kNone, Family::kGamma}) {
    ModelRequest query{.response = U"y", .effects = {{U"x"}}};
    query.parameters.selectTables = model_table::parameterEstimates;
    query.parameters.distribution = distribution;
    // `x` is at most 22 / 4 = 5.5 in this table, so the clause selects no row. The request must
    // still succeed, with missing estimates and one note.
    const ModelResult answer = Fit(query, {"M", U"x > 1000"});
    for (const double estimate : Numbers(answer, U"ParameterEstimates", U"Estimate")) {
      EXPECT_TRUE(IsMissing(estimate));
    }
    EXPECT_EQ(answer.Find(U"ParameterEstimates")->notes.size(), 1u);
  }
}

// Frequencies count in the degrees of freedom as in the sums: two halves are one observation.
TEST_P(ModelsTest, AddsFractionalFrequencies) {
  const std::vector<double> x{1, 2, 3, 5, 8, 13}, y{3, 5, 4, 9, 11, 20};
  // Every observation occurs twice, with shares of 0.3 and 0.7 that add up to 1. The 12 rows thus
  // equal the 6 plain ones, whose slope is 140.667 / 101.333 = 1.388158.
  std::vector<double> twiceX = x, twiceY = y, share(6, 0.3);
  twiceX.insert(twiceX.end(), x.begin(), x.end());
  twiceY.insert(twiceY.end(), y.begin(), y.end());
  share.insert(share.end(), 6, 0.7);
  AddTable("C", {{U"x", twiceX}, {U"y", twiceY}, {U"share", share}});
  ModelRequest query{.response = U"y", .effects = {{U"x"}}, .frequency = U"share"};
  query.parameters.selectTables = model_table::overallAnova | model_table::parameterEstimates;
  const ModelResult answer = Fit(query, {"C"});
  // The frequencies sum to 6, less 2 parameters makes 4; counting rows would give 10. The check
  // allows for rounding because 0.3 and 0.7 aren't exact in binary.
  ExpectNear(Cell(answer, U"OverallAnova", "Error", U"DF"), 4);
  ExpectNear(Cell(answer, U"ParameterEstimates", "x", U"Estimate"), 1.388157894737);
  ExpectNear(Cell(answer, U"ParameterEstimates", "x", U"StdErr"), 0.122331276196);
}

TEST_P(ModelsTest, TestsSlopesThatDependOnClasses) {
  AddMeasures();
  // The data have the same slope in all sizes, so `x*size` explains next to nothing. It has 2
  // degrees of freedom: three slopes less the common one that `x` already covers.
  const ModelResult answer =
      Fit({.response = U"y", .effects = {{U"x"}, {U"size"}, {U"x", U"size"}}, .classes = {U"size"}});
  ExpectSources(answer, {{"x", 22.0490175818, 1, 33.92507, 6.1076e-07},
                         {"size", 22.9557818557, 2, 17.66012, 2.3416e-06},
                         {"x*size", 0.1891931053, 2, 0.14555, 0.86496}});
}

// If x is 0 or 1 in one class and 0 or 2 in the other, class-specific slopes explain all that its square
// does.
TEST_P(ModelsTest, DistinguishesSquaresFromSlopes) {
  AddTable("M", {{U"class", {0, 0, 0, 0, 1, 1, 1, 1}},
                 {U"x", {0, 1, 0, 1, 0, 2, 0, 2}},
                 {U"y", {1, 4, 2, 3, 1, 9, 0, 7}}});
  // In class 0, x * x equals x; in class 1 it equals 2 * x. The square is therefore the first
  // class-specific slope column plus twice the second, and nothing is left for it to test. A check
  // that looked at each class slope alone would miss this combination.
  const ModelRequest query{
      .response = U"y", .effects = {{U"x", U"x"}, {U"class", U"x"}}, .classes = {U"class"}};
  EXPECT_EQ(Cell(Fit(query), U"ModelAnova", "x*x", U"DF"), 0);
}

TEST_P(ModelsTest, WeightsRows) {
  AddMeasures();
  ModelRequest query{.response = U"y",
                     .effects = {{U"x"}, {U"z"}, {U"size"}, {U"type"}},
                     .classes = {U"size", U"type"},
                     .weight = U"w"};
  // Weights scale the squares of a row but don't add observations, in contrast to the frequencies
  // tested below.
  ExpectSources(Fit(query), {{"x", 50.730720827, 1, 51.88739, 5.7626e-09},
                             {"z", 25.369327017, 1, 25.94775, 7.0668e-06},
                             {"size", 179.454790672, 2, 91.77320, 1.99719029213e-16},
                             {"type", 14.201655436, 1, 14.52546, 0.00042623}});
  // Frequencies count as that many rows.
  query.weight.clear();
  // The weight has to be cleared first, or both would apply. `query` keeps `type` among its
  // classes although the effect is removed next.
  query.frequency = U"f";
  query.effects.pop_back();
  const ModelResult answer = Fit(query);
  ExpectSources(answer,
                {{"x", 42.890781857, 1, 97.04072, 5.2302e-16}, {"z", 11.811473229, 1, 26.72355, 1.3824e-06}});
  // `f` is 1, 2 and 3 for the sizes 0, 1 and 2, which have 18, 18 and 14 rows: 18 + 36 + 42 = 96
  // observations. Intercept, x, z and two contrasts of size take 5, which leaves 91.
  EXPECT_EQ(Cell(answer, U"OverallAnova", "Error", U"DF"), 91);
}

TEST_P(ModelsTest, FitsGroupsSelectedByATable) {
  AddMeasures();
  const ModelRequest query{.response = U"y", .effects = {{U"x"}, {U"type"}}, .classes = {U"type"}};
  Selection rows{.table = "M", .by = {{U"size"}}};
  const ModelResult all = Fit(query, rows);
  // Ranks the groups by the value of `size` itself and stores the ranking as a table, which the
  // next request names instead of BY columns.
  const std::string groups = AskGroupTable(address, rows, {.by = Ranking::Statistic, .score = U"size"});
  // This assignment replaces the whole BY part, so the columns set above no longer apply; the
  // groups come from the first two of the ranking.
  rows.by = {.chosen = {groups, 2}};
  const ModelResult chosen = Fit(query, rows);
  ASSERT_EQ(all.groups.size(), 3u);
  ASSERT_EQ(chosen.groups.size(), 2u);
  for (std::size_t group = 0; group < 2; ++group) {
    // The chosen groups are the last two of the full fit and come in the same order as there, so
    // chosen group 0 is group 1 of `all`, and 1 is 2.
    EXPECT_EQ(chosen.groups[group].key, all.groups[group + 1].key);
    for (const std::string_view effect : {"x", "type"}) {
      ExpectNear(Cell(chosen, U"ModelAnova", effect, U"SS", group),
                 Cell(all, U"ModelAnova", effect, U"SS", group + 1));
    }
  }
  // `x` is never negative here, so the group table is empty. A model without any group is an
  // error, unlike a model without rows, which returns missing values.
  rows = {.table = "M", .where = U"x < -1", .by = {{U"size"}}};
  const std::string nothing = AskGroupTable(address, rows, {});
  EXPECT_EQ(StatusOfRequest([&] { Fit(query, {.table = "M", .by = {.chosen = {nothing}}}); }),
            ZOLT_E_MODEL_NO_GROUPS);
}

// A row of the parameter estimates.
struct Estimate {
  std::string_view name;
  // The order must match the binding in ExpectEstimates: Estimate, StdErr, tValue, Probt.
  double estimate, error, t, p;
};

// Like ExpectSources, but for ParameterEstimates and with tighter bounds: the first three numbers
// must agree to a relative 1e-10. Parameters that aren't listed, often the intercept, go
// unchecked.
void ExpectEstimates(const ModelResult& answer, const std::vector<Estimate>& estimates,
                     std::size_t group = 0) {
  for (const auto& [name, estimate, error, t, p] : estimates) {
    SCOPED_TRACE(name);
    ExpectNear(Cell(answer, U"ParameterEstimates", name, U"Estimate", group), estimate);
    ExpectNear(Cell(answer, U"ParameterEstimates", name, U"StdErr", group), error);
    ExpectNear(Cell(answer, U"ParameterEstimates", name, U"tValue", group), t);
    EXPECT_NEAR(Cell(answer, U"ParameterEstimates", name, U"Probt", group), p, p * 1e-8);
  }
}

TEST_P(ModelsTest, EstimatesParameters) {
  AddMeasures();
  ModelRequest query{.response = U"y", .effects = {{U"x"}, {U"z"}}};
  query.parameters.selectTables = model_table::parameterEstimates | model_table::fitStatistics;
  query.parameters.fitModelFlags = QJPLIM_FITMODEL_PARMS::kLimits | QJPLIM_FITMODEL_PARMS::kVarianceInflation;
  ModelResult answer = Fit(query);
  ExpectEstimates(answer,
                  {{"Intercept", 4.499688696860419, 0.415471144835178, 10.8303278164973, 2.2926291266496e-14},
                   {"x", 0.362829213915851, 0.125430495031446, 2.8926714657778, 5.7711704395205e-03},
                   {"z", -0.036901243298774, 0.042357759391188, -0.8711802472359, 3.8808406647960e-01}});
  // The limits are half a width of 0.25233 from the estimate. Divided by the standard error
  // 0.12543 that is 2.0117, the 97.5% point of t with 50 - 3 = 47 degrees of freedom: 95% limits,
  // though the request sets no alpha.
  ExpectNear(Cell(answer, U"ParameterEstimates", "x", U"Lower"), 0.11049560540391);
  ExpectNear(Cell(answer, U"ParameterEstimates", "x", U"Upper"), 0.615162822427792);
  // With two regressors the factor is 1 / (1 - r * r), so 1.00133 means that x and z are almost
  // uncorrelated, with r * r near 0.00133.
  ExpectNear(Cell(answer, U"ParameterEstimates", "x", U"VIF"), 1.0013320897652);
  EXPECT_EQ(Cell(answer, U"ParameterEstimates", "Intercept", U"VIF"), 0);  // it is constant
  EXPECT_TRUE(IsMissing(Cell(answer, U"ParameterEstimates", "Intercept", U"Tol")));
  ExpectNear(Cell(answer, U"FitStatistics", "R-square", U"Value"), 0.16003310775154);
  // Follows from R-square by the degrees of freedom: 1 - 0.839967 * 49 / 47 = 0.12429.
  ExpectNear(Cell(answer, U"FitStatistics", "Adjusted R-square", U"Value"), 0.12428983574097);
  ExpectNear(Cell(answer, U"FitStatistics", "Root mean squared error", U"Value"), 1.48455560032464);

  // An assignment rather than an addition: limits and inflation factors are no longer requested.
  query.parameters.fitModelFlags = QJPLIM_FITMODEL_PARMS::kNoIntercept;
  answer = Fit(query);
  ExpectEstimates(answer,
                  {{"x", 1.534751484728889, 0.117359813435348, 13.07731701170740, 1.9441512486586e-17},
                   {"z", -0.041994353996393, 0.078360841172817, -0.53590994389376, 5.9449558571987e-01}});
  ExpectNear(Cell(answer, U"FitStatistics", "F value", U"Value"), 85.52088308366748);
  // Higher than with an intercept, although the fit is more restricted, since the total is now
  // taken about 0 and not about the mean. The F value above agrees: (0.780864 / 2) / (0.219136 /
  // 48) = 85.52.
  ExpectNear(Cell(answer, U"FitStatistics", "R-square", U"Value"), 0.78086370996785);
}

// Of collinear columns the first ones are estimated, and of class levels all but the last.
TEST_P(ModelsTest, DropsCollinearParameters) {
  AddMeasures();
  ModelRequest query{.response = U"y",
                     .effects = {{U"x"}, {U"size"}, {U"type"}, {U"size", U"type"}},
                     .classes = {U"size", U"type"}};
  query.parameters.selectTables = model_table::parameterEstimates;
  const ModelResult answer = Fit(query);
  const auto estimate = [&](std::string_view name) {
    return Cell(answer, U"ParameterEstimates", name, U"Estimate");
  };
  ExpectNear(estimate("Intercept"), 5.640454702329593);
  // Names are padded so that the levels start in the same place as in `size*type 0 0`; the spaces
  // are part of the label that Cell looks for. The estimate is the difference from the last level,
  // near the -3 that the term size * 1.5 makes between sizes 0 and 2.
  ExpectNear(estimate("size      0"), -2.997535662927810);
  ExpectNear(estimate("size      1"), -1.469287029048030);
  ExpectNear(estimate("type      0"), 0.633916192119643);
  EXPECT_NEAR(estimate("size*type 0 0"), -0.025063244176014, 1e-12);
  // A dropped class level is reported as exactly 0 without a standard error, so that the other
  // levels can be read as differences from it.
  EXPECT_EQ(estimate("size      2"), 0);
  EXPECT_TRUE(IsMissing(Cell(answer, U"ParameterEstimates", "size      2", U"StdErr")));
}

TEST_P(ModelsTest, FitsEachGroup) {
  AddMeasures();
  ModelRequest query{.response = U"y", .effects = {{U"x"}, {U"z"}}};
  Selection rows{.table = "M"};
  rows.by.columns = {U"type"};
  ModelResult answer = Fit(query, rows);
  ASSERT_EQ(answer.groups.size(), 2u);
  // The character at index 21 of the key is the digit of the group's type, so the second group
  // must be type 1.
  EXPECT_EQ(std::string_view(answer.groups[1].key).substr(0, 22).back(), '1');
  ExpectEstimates(answer,
                  {{"x", 0.237955325564403, 0.154643482566555, 1.53873491216801, 1.3550751832845e-01},
                   {"z", -0.043789463137768, 0.051847334092286, -0.84458466195821, 4.0576459139367e-01}},
                  0);
  ExpectEstimates(answer,
                  {{"x", 0.503925210044624, 0.19581223137605, 2.57351242311750, 1.9730528089318e-02},
                   {"z", -0.041747383686324, 0.06677642637104, -0.62518145931255, 5.4015404855773e-01}},
                  1);

  // As if there were no other rows or levels.
  query.effects = {{U"x"}, {U"size"}};
  query.classes = {U"size"};
  answer = Fit(query, rows);
  // Selects the rows of group 1 by a clause instead of BY, which gives an independent fit to
  // compare with.
  const ModelResult alone = Fit(query, {.table = "M", .where = U"type = 1"});
  for (const char* source : {"x", "size"}) {
    ExpectNear(Cell(answer, U"ModelAnova", source, U"SS", 1), Cell(alone, U"ModelAnova", source, U"SS"));
  }
}

// Grouping by the partition columns uses the partitions of the table.
TEST_P(ModelsTest, UsesPartitionsAsGroups) {
  AddMeasures();
  // Stores a copy of the data partitioned by `type`; the fits below read that table and not "M".
  const std::string table = AskPartition(address, {.table = "M", .by = {.columns = {U"type"}}});
  const ModelRequest query{.response = U"y", .effects = {{U"x"}}};
  for (const TextView column : {U"type", U"size"}) {
    const ModelResult answer = Fit(query, {.table = table, .by = {.columns = {Text(column)}}});
    const QJTable& estimates = *answer.Find(U"ParameterEstimates", 1);
    // The second column is called Partition exactly if the stored partitions served as groups.
    // Grouping by `size`, which isn't the partition column, must not show it.
    EXPECT_EQ(estimates.Columns()[1].Name() == U"Partition", column == U"type");
  }
}

TEST_P(ModelsTest, ScoresRows) {
  AddMeasures();
  // The ID columns are copied to the score table, which lets the test check below that scores and
  // inputs stay in the same row.
  ModelRequest query{.response = U"y", .effects = {{U"x"}, {U"z"}}, .ids = {U"w", U"f"}};
  // Requests the statistics of the 18 low bits except bit 7.
  query.parameters.scoreVarFlags = 0x3FFFF & ~0x80;
  query.parameters.alpha = 0.05;
  const ModelResult answer = Fit(query);
  ASSERT_EQ(answer.temporaryTables.size(), 1u);
  auto scores = ReadNumbers(address, answer.temporaryTables[0]);
  ASSERT_EQ(scores[U"_PRED_"].size(), 50u);
  double sum = 0;
  // Residuals of a least squares fit with an intercept sum to 0 up to rounding.
  for (const double residual : scores[U"_RESID_"]) sum += residual;
  EXPECT_NEAR(sum, 0, 1e-12);

  // Processes store rows in their own order.
  const struct {
    double x, z, w, f;
    // Only the statistics listed for a row are compared, so a row may name just a few.
    std::map<Text, double> scores;
  } rows[] = {
      {0,
       -8,
       1,
       1,
       {{U"_PRED_", 4.7948986432506},
        {U"_RESID_", -1.99489864325062},
        {U"_STUDENT_", -1.43984870966077},
        {U"_RSTUDENT_", -1.45694400827998},
        {U"_LEVERAGE_", 0.129006304331112},
        {U"_COOKD_", 0.1023548416825478},
        {U"_DFFITS_", -0.56071325535748},
        {U"_COVRATIO_", 1.0696187002845},
        {U"_LCLM_", 3.7222094711462},
        {U"_UCLM_", 5.8675878153551},
        {U"_LCL_", 1.6215585904823},
        {U"_UCL_", 7.9682386960189}}},
      {3.5,
       -6,
       2,
       2,
       {{U"_PRED_", 5.9909984053585}, {U"_RSTUDENT_", 0.24625248867537}, {U"_LCLM_", 5.2911312827658}}}};
  // The expected numbers fit together. For the first row, DFFITS = -1.456944 * sqrt(0.129006 /
  // 0.870994) = -0.56071, and Cook's distance = 1.439849 squared * 0.129006 / (3 * 0.870994) =
  // 0.10235.
  for (const auto& [x, z, w, f, expected] : rows) {
    std::size_t row = 0;
    while (row < 50 && (scores[U"x"][row] != x || scores[U"z"][row] != z)) ++row;
    // The pair of x and z identifies a row: x repeats after 23 steps of i and z after 17, so the
    // pair only after 391. Comparing with != is exact because x is a multiple of 1/4 and z an
    // integer. Without a match `row` ends at 50, and this stops the test before it is used as an
    // index.
    ASSERT_LT(row, 50u);
    EXPECT_EQ(scores[U"w"][row], w);
    EXPECT_EQ(scores[U"f"][row], f);
    for (const auto& [name, value] : expected) {
      EXPECT_NEAR(scores[name][row], value, 1e-11) << ToUtf8(name);
    }
  }
}

// Times within minutes are far from 0, and currents of 1e-7 A near it.
TEST_P(ModelsTest, FindsInfluenceInAnyUnits) {
  std::vector<double> second, time, volt, microvolt;
  std::vector<std::string> type;
  for (int i = 0; i < 40; ++i) {
    second.push_back(i * i % 97);
    // Whole numbers near 2e9 are exact in a double, but their squares near 4e18 exceed 2^53, so
    // sums of squares that aren't centred would lose the differences of at most 96 between rows.
    time.push_back(2e9 + second.back());
    // Row 7 gets an outlier of 9 so that there is a strongly influential row to compare.
    volt.push_back(3 + 0.1 * second.back() + i * 29 % 13 / 6.0 + (i == 7 ? 9 : 0));
    microvolt.push_back(volt.back() * 1e-7);
    type.push_back(i % 3 == 0 ? "a" : "b");
  }
  AddTable("M",
           {{U"second", second}, {U"time", time}, {U"v", volt}, {U"small", microvolt}, {U"type", {}, type}});
  // Fits one pair of response and regressor and returns its scores. `hasSlopes` adds a separate
  // intercept and slope for each type, so that centring is also tested within classes.
  const auto scores = [&](const Text& response, const Text& x, bool hasSlopes) {
    ModelRequest query{.response = response, .effects = {{x}}};
    if (hasSlopes) query.effects = {{U"type"}, {x}, {U"type", x}};
    query.parameters.scoreVarFlags = 0x3FFFF & ~0x80;
    return ReadNumbers(address, Fit(query).temporaryTables.at(0));
  };
  for (const bool hasSlopes : {false, true}) {
    // Shifting a regressor or scaling the response changes neither leverages nor the studentized
    // and relative measures below, so both fits must agree. Raw residuals and predictions do
    // depend on the units and are left out.
    auto expected = scores(U"v", U"second", hasSlopes), found = scores(U"small", U"time", hasSlopes);
    for (const TextView name :
         {U"_LEVERAGE_", U"_STUDENT_", U"_RSTUDENT_", U"_COOKD_", U"_DFFITS_", U"_COVRATIO_"}) {
      const std::vector<double>&these = found[Text(name)], &those = expected[Text(name)];
      ASSERT_EQ(these.size(), 40u);
      // Rows are compared by position; both score tables stem from the same input table.
      for (std::size_t i = 0; i < these.size(); ++i) EXPECT_NEAR(these[i], those[i], 1e-5) << ToUtf8(name);
    }
  }
}

// With as many parameters as rows, predictions are the responses. Parameters of values near 1e9 are so large
// that their products lose most digits.
TEST_P(ModelsTest, PredictsFromInputsFarFromZero) {
  // Near 1e9 neighbouring doubles are about 1.2e-7 apart, so the differences of a few thousandths
  // between rows keep only some four digits.
  AddTable("FAR", {{U"y", {61.5, 10.2, 55.1}},
                   {U"x", {1e9 + 0.012, 1e9 + 0.013, 1e9 + 0.031}},
                   {U"z", {1e9 + 0.005, 1e9 + 0.002, 1e9 + 0.003}}});
  ModelRequest query{.response = U"y", .effects = {{U"x"}, {U"z"}}};
  query.parameters.scoreVarFlags = 0x3;
  const ModelResult answer = Fit(query, {.table = "FAR"});
  // ReadNumbers returns a temporary map, so the column has to be copied here; a reference would
  // dangle after this statement.
  const std::vector<double> errors = ReadNumbers(address, answer.temporaryTables.at(0))[U"_RESID_"];
  ASSERT_EQ(errors.size(), 3u);
  for (const double error : errors) EXPECT_NEAR(error, 0, 1e-7);
}

TEST_P(ModelsTest, ScoresRowsWithTheModelOfTheirGroup) {
  AddMeasures();
  ModelRequest query{.response = U"y", .effects = {{U"x"}, {U"size"}}, .classes = {U"size"}};
  query.parameters.fitModelFlags = QJPLIM_FITMODEL_PARMS::kScore;
  Selection rows{.table = "M"};
  rows.by.columns = {U"type"};
  const ModelResult answer = Fit(query, rows);
  auto scores = ReadNumbers(address, answer.temporaryTables.at(0));
  double sums[2] = {}, squares[2] = {};
  for (std::size_t row = 0; row < 50; ++row) {
    const double residual = scores[U"_RESID_"][row];
    // Turns the BY value into an index that is also the number of the group, because type 0 comes
    // first.
    const int type = scores[U"type"][row] == 1;
    sums[type] += residual;
    squares[type] += residual * residual;
  }
  for (const std::size_t type : {0, 1}) {
    // Each group has its own intercept, so residuals sum to 0 in both. Scores from the other
    // group's model would break this and the comparison of squares with the group's error sum.
    EXPECT_NEAR(sums[type], 0, 1e-12);
    ExpectNear(squares[type], Cell(answer, U"OverallAnova", "Error", U"SS", type));
  }
}

// Class variables matter even if they are in no effect.
TEST_P(ModelsTest, SkipsRowsWithMissingClasses) {
  AddMeasures(true);
  ModelRequest query{.response = U"y", .effects = {{U"z"}}};
  const auto used = [&] { return Cell(Fit(query), U"Dimensions", "Number of observations used", U"Value"); };
  // `z` has no missing values, so all 50 rows count although other columns have gaps.
  EXPECT_EQ(used(), 50);
  query.classes = {U"size"};
  const double withSize = used();
  // The size is missing where i % 11 == 4. Five such rows are in the table (4, 26, 37, 48 and 59;
  // 15 is skipped), so 45 remain.
  EXPECT_LT(withSize, 50);
  query.effects.push_back({U"size"});
  // Naming the class in an effect as well must not exclude further rows.
  EXPECT_EQ(used(), withSize);
  query.role = U"f";  // validation rows are also counted as read
  EXPECT_EQ(Cell(Fit(query), U"Dimensions", "Number of observations read", U"Value"), 50);
  query.role.clear();
  query.effects.pop_back();
  // Rows with a missing class are kept under this flag. `size` is still listed as a class, so the
  // count of 50 is due to the flag alone.
  query.parameters.fitModelFlags = QJPLIM_FITMODEL_PARMS::kUseMissing;
  EXPECT_EQ(used(), 50);
}

TEST_P(ModelsTest, ReservesRowsForValidation) {
  std::vector<double> x, y, role;
  for (int i = 0; i < 100; ++i) {
    x.push_back(i);
    role.push_back(i % 4 == 3 ? 2 : i == 50 ? 7 : 1);  // the last one is an unknown role
    y.push_back(role.back() == 2 ? 3 * i + 10 : 3 * i + (i % 2 == 0 ? 0.5 : -0.5));
  }
  AddTable("V", {{U"x", x}, {U"y", y}, {U"role", role}});
  ModelRequest query{.response = U"y", .effects = {{U"x"}}, .role = U"role"};
  query.parameters.selectTables = model_table::dimensions | model_table::fitStatistics;
  ModelResult answer = Fit(query, {"V"});
  // Captures `answer` by reference, so after each new fit below it reads the latest result.
  const auto dimension = [&](std::string_view name) { return Cell(answer, U"Dimensions", name, U"Value"); };
  EXPECT_EQ(dimension("Number of observations read"), 100);
  // The row with role 7 is read but not used, nor counted in either part: 74 + 25 = 99.
  EXPECT_EQ(dimension("Number of observations used"), 99);
  EXPECT_EQ(dimension("Observations read for training"), 74);
  EXPECT_EQ(dimension("Observations read for validation"), 25);
  // 49 of the training rows have +0.5 and 25 have -0.5, which lifts the line by about 0.16. The
  // expected error is then near (10 - 0.16) squared = 96.8, within the tolerance of 5.
  EXPECT_NEAR(Cell(answer, U"FitStatistics", "Mean squared error in validation", U"Value"), 100, 5);

  // A random fraction of the rows, the same for equal seeds.
  query.role.clear();
  // The fraction is a percentage: about 30 of the 100 rows.
  query.parameters.validationFraction = 30;
  query.parameters.validationSeed = 17;
  answer = Fit(query, {"V"});
  const double validationRows = dimension("Observations read for validation");
  // The bound is wide because the rows are random. With independent draws the standard deviation
  // is sqrt(100 * 0.3 * 0.7) = 4.6, so 20 is more than four of them.
  EXPECT_NEAR(validationRows, 30, 20);
  answer = Fit(query, {"V"});
  EXPECT_EQ(dimension("Observations read for validation"), validationRows);
}

// As predicted by R's glm.
TEST_P(ModelsTest, ReportsValidationErrorsOfLikelihoodModels) {
  std::vector<double> x, role, n, buys;
  for (int i = 0; i < 100; ++i) {
    x.push_back(i * 37 % 23 / 4.0);
    role.push_back(i % 4 == 3 ? 2 : 1);
    n.push_back(i * 29 % 13);
    const bool isLikely = n.back() + 2 * x.back() > 12;
    // Inverts the outcome in every seventh row so that it doesn't follow exactly from n and x. For
    // i = 0 both are 0, which is unlikely to buy, yet `buys` is 1.
    buys.push_back(isLikely != (i % 7 == 0));
  }
  AddTable("V", {{U"x", x}, {U"n", n}, {U"buys", buys}, {U"role", role}});
  const struct {
    Text response;
    std::int32_t distribution;
    // Errors are on the scale of the response and not of the link. `n` runs evenly through 0 to
    // 12, whose variance is (169 - 1) / 12 = 14, so 14.0009 says that x predicts hardly anything
    // of it.
    double error;
  } kCases[] = {{U"buys", Family::kBinary, 0.25704884897}, {U"n", Family::kPoisson, 14.0008895031}};
  for (const auto& [response, distribution, error] : kCases) {
    ModelRequest query{.response = response, .effects = {{U"x"}}, .role = U"role"};
    query.parameters.selectTables = model_table::fitStatistics;
    query.parameters.distribution = distribution;
    query.parameters.fitModelFlags = query.parameters.kKeepLevelOrder;
    const double found =
        Cell(Fit(query, {"V"}), U"FitStatistics", "Mean squared error in validation", U"Value");
    EXPECT_NEAR(found, error, 1e-5 * error);
  }
}

TEST_P(ModelsTest, SelectsEffects) {
  std::vector<Column> columns{{U"y", {}}, {U"a", {}}, {U"b", {}}, {U"c", {}}, {U"noise", {}}, {U"more", {}}};
  for (int i = 0; i < 300; ++i) {
    const double a = i * 37 % 101, b = i * 53 % 97, c = i % 3, noise = i * 71 % 89, more = i * 29 % 4;
    // `noise` and `more` don't enter the response, so they are the two effects that selection
    // should remove.
    const double row[] = {a - 2 * b + 20 * c + i * 13 % 31, a, b, c, noise, more};
    for (std::size_t k = 0; k < columns.size(); ++k) columns[k].values.push_back(row[k]);
  }
  AddTable("S", columns);
  ModelRequest query{.response = U"y",
                     .effects = {{U"noise"}, {U"a"}, {U"b"}, {U"c"}, {U"more"}},
                     .classes = {U"c", U"more"}};
  query.parameters.fitModelFlags = QJPLIM_FITMODEL_PARMS::kSelect | QJPLIM_FITMODEL_PARMS::kShowSelected;
  query.parameters.stayLevel = 0.01;
  const ModelResult answer = Fit(query, {"S"});
  const QJTable* const anova = answer.Find(U"ModelAnova");
  ASSERT_TRUE(anova);
  std::vector<std::string> left;
  for (std::size_t row = 0; row < anova->Rows(); ++row) left.emplace_back(anova->Columns()[1].TextAt(row));
  // Compares the whole list, so it fails if an effect is wrongly kept or removed, or if the rest
  // changes its order.
  EXPECT_EQ(left, (std::vector<std::string>{"a", "b", "c"}));

  // Same result as without the removed effects.
  query.effects = {{U"a"}, {U"b"}, {U"c"}};
  query.parameters.fitModelFlags = 0;
  const ModelResult alone = Fit(query, {"S"});
  for (const char* name : {"a", "b", "c"}) {
    // The sums must come from a fit of the remaining effects, not be left over from the full
    // model.
    ExpectNear(Cell(answer, U"ModelAnova", name, U"SS"), Cell(alone, U"ModelAnova", name, U"SS"));
  }
}

// Undefined values are missing, with a kind that indicates the reason.
TEST_P(ModelsTest, ReturnsMissingValuesForUndefinedStatistics) {
  AddTable("P", {{U"x", {1, 2, 3, 4, 5}}, {U"y", {3, 5, 7, 9, 11}}});
  ModelRequest query{.response = U"y", .effects = {{U"x"}}};
  query.parameters.selectTables = model_table::fitStatistics | model_table::overallAnova |
                                  model_table::modelAnova | model_table::parameterEstimates;
  // IsMissing holds for all kinds of missing values, so the kinds are told apart by their rank.
  const auto expectMissing = [](double value, char kind) {
    EXPECT_TRUE(IsMissing(value)) << value;
    EXPECT_EQ(MissingRank(value), MissingRank(skMissVal(kind)));
  };
  // A perfect fit.
  ModelResult answer = Fit(query, {"P"});
  // All points lie on y = 2 * x + 1, so F divides by an error of 0. The result is the kind 'I',
  // with a p-value of 0, and needs the error sum to be exactly 0 and not a rounding remainder.
  expectMissing(Cell(answer, U"OverallAnova", "Model", U"FValue"), 'I');
  EXPECT_EQ(Cell(answer, U"OverallAnova", "Model", U"ProbF"), 0);
  EXPECT_EQ(Cell(answer, U"OverallAnova", "Error", U"SS"), 0);
  // The error row has no F value by definition, which is a different kind from one that can't be
  // computed.
  expectMissing(Cell(answer, U"OverallAnova", "Error", U"FValue"), '_');
  // AIC contains the logarithm of the error sum, which doesn't exist for 0.
  expectMissing(Cell(answer, U"FitStatistics", "AIC", U"Value"), '.');
  EXPECT_NEAR(Cell(answer, U"ParameterEstimates", "x", U"Estimate"), 2, 1e-14);
  expectMissing(Cell(answer, U"ParameterEstimates", "x", U"tValue"), 'I');

  // As many parameters as rows.
  answer = Fit(query, {"P", U"x < 3"});
  // Two rows and two parameters leave no degrees of freedom for the error, so F is 0 / 0 here and
  // not infinite.
  expectMissing(Cell(answer, U"OverallAnova", "Model", U"FValue"), '.');
  expectMissing(Cell(answer, U"FitStatistics", "AIC", U"Value"), 'M');
  EXPECT_NEAR(Cell(answer, U"ParameterEstimates", "x", U"Estimate"), 2, 1e-14);
  expectMissing(Cell(answer, U"ParameterEstimates", "x", U"StdErr"), '.');

  answer = Fit(query, {"P", U"x = 3"});
  // Only the point (3, 7) is left. With one value of x no slope can be found, and the intercept
  // takes the whole response.
  EXPECT_EQ(Cell(answer, U"ParameterEstimates", "Intercept", U"Estimate"), 7);
  expectMissing(Cell(answer, U"ParameterEstimates", "x", U"Estimate"), '.');

  answer = Fit(query, {"P", U"x > 9"});
  // Without rows the sums and degrees of freedom are 0 rather than missing, and the degrees don't
  // become -1.
  EXPECT_EQ(Cell(answer, U"OverallAnova", "Corrected total", U"DF"), 0);
  EXPECT_EQ(Cell(answer, U"OverallAnova", "Error", U"SS"), 0);
}

// Numbers with a large mean and small variance must not lose precision, neither in a common slope nor in
// class-specific ones.
TEST_P(ModelsTest, IsAccurateFarFromZero) {
  std::vector<Column> columns{{U"near", {}}, {U"far", {}}, {U"c", {}}, {U"y", {}}};
  for (int i = 0; i < 60; ++i) {
    const double x = i * 7 % 23, c = i % 3;
    const double row[] = {x, 1e6 + x, c, (1 + c) * x + 10 * c + i * 5 % 11};
    for (std::size_t k = 0; k < columns.size(); ++k) columns[k].values.push_back(row[k]);
  }
  AddTable("F", columns);
  const auto fit = [&](TextView x) {
    ModelRequest query{.response = U"y", .effects = {{Text(x)}, {U"c"}, {Text(x), U"c"}}, .classes = {U"c"}};
    query.parameters.selectTables =
        model_table::parameterEstimates | model_table::overallAnova | model_table::modelAnova;
    query.parameters.fitModelFlags = QJPLIM_FITMODEL_PARMS::kVarianceInflation;
    return Fit(query, {"F"});
  };
  const ModelResult near = fit(U"near"), far = fit(U"far");
  const auto expectSame = [&](TextView table, std::string_view row, TextView column) {
    // Translates a label of the first fit to the second, such as "near*c" to "far*c". The string
    // is built for all labels, also unrelated ones, and std::min keeps substr from throwing for
    // labels shorter than four characters.
    const std::string other = "far" + std::string(row.substr(std::min<std::size_t>(row.size(), 4)));
    const bool isAboutX = row.starts_with("near");
    const double expected = Cell(near, table, row, column);
    EXPECT_NEAR(Cell(far, table, isAboutX ? other : row, column), expected, std::abs(expected) * 1e-8) << row;
  };
  // The effect `c` is left out on purpose of this list: with separate slopes it compares the
  // classes at x = 0, which is a different place in the two fits. The statistics compared here
  // don't depend on the shift.
  expectSame(U"OverallAnova", "Error", U"SS");
  expectSame(U"ModelAnova", "near", U"SS");
  expectSame(U"ModelAnova", "near*c", U"SS");
  expectSame(U"ParameterEstimates", "near", U"Estimate");
  expectSame(U"ParameterEstimates", "near", U"StdErr");
}

// The expected values are from R's lm.
TEST_P(ModelsTest, FindsEffectsDespiteOneLargeWeight) {
  std::vector<Column> columns{{U"x", {}}, {U"y", {}}, {U"w", {}}};
  for (int i = 0; i < 60; ++i) {
    // Row 20 has x = 1 and y = -2, and its weight forces the line through almost exactly that
    // point. The slope then rests on the other 59 rows, whose share in the weighted sums is so
    // small that careless sums would round it away.
    const double row[] = {i * 37 % 23 / 4.0, i * 53 % 17 - 8.0, i == 20 ? 1e12 : 1};
    for (std::size_t k = 0; k < columns.size(); ++k) columns[k].values.push_back(row[k]);
  }
  AddTable("M", columns);
  const ModelResult answer = Fit({.response = U"y", .effects = {{U"x"}}, .weight = U"w"});
  EXPECT_NEAR(Cell(answer, U"ParameterEstimates", "x", U"Estimate"), 0.7218913553, 1e-8);
  EXPECT_NEAR(Cell(answer, U"ParameterEstimates", "x", U"StdErr"), 0.2754082972, 1e-8);
}

// The row with the large weight comes after the sample that a fit uses to choose its centres.
TEST_P(ModelsTest, FindsEffectsDespiteALateLargeWeight) {
  constexpr int kRows = 30'000, kHeavy = 29'000;
  constexpr double kWeight = 1e15;
  const auto xOf = [](int i) { return i * 37 % 23 / 4.0; };
  const auto yOf = [](int i) { return i * 53 % 17 - 8.0; };
  std::vector<Column> columns{{U"x", {}}, {U"y", {}}, {U"w", {}}};
  double x = 0, y = 0, xx = 0, xy = 0;  // relative to the row with the large weight
  for (int i = 0; i < kRows; ++i) {
    const double row[] = {xOf(i), yOf(i), i == kHeavy ? kWeight : 1};
    for (std::size_t k = 0; k < columns.size(); ++k) columns[k].values.push_back(row[k]);
    // Both differences are 0 for the heavy row, so it adds nothing to these sums and the expected
    // slope doesn't suffer from its weight. It enters only through `all`.
    const double dx = xOf(i) - xOf(kHeavy), dy = yOf(i) - yOf(kHeavy);
    x += dx, y += dy, xx += dx * dx, xy += dx * dy;
  }
  AddTable("M", columns);
  const double all = kWeight + kRows - 1;
  const ModelResult answer = Fit({.response = U"y", .effects = {{U"x"}}, .weight = U"w"});
  // The weighted slope from sums about an arbitrary point, corrected for the means: x / all and y
  // / all are the distances of the means from the heavy row.
  EXPECT_NEAR(Cell(answer, U"ParameterEstimates", "x", U"Estimate"), (xy - x * y / all) / (xx - x * x / all),
              1e-9);
}

// Sums of squares overflow.
TEST_P(ModelsTest, HandlesOverflowOfSquares) {
  std::vector<double> x, small, large;
  for (int i = 0; i < 20; ++i) {
    x.push_back(i);
    // Values are at most 22e-164, so their squares are below the smallest positive double and
    // become 0. Those of `large` exceed the largest double.
    small.push_back((i + i * 7 % 5) * 1e-164);
    large.push_back((i + i * 7 % 5) * 1e200);
  }
  AddTable("M", {{U"x", x}, {U"small", small}, {U"large", large}});
  for (const TextView response : {U"small", U"large"}) {
    ModelRequest query{.response = Text(response), .effects = {{U"x"}}};
    query.parameters.selectTables =
        model_table::parameterEstimates | model_table::modelAnova | model_table::overallAnova;
    const ModelResult answer = Fit(query);
    // The slope itself needs no squares of the response and must survive; only statistics built on
    // sums of squares are missing. An error sum of 0 for `small` would wrongly look like a perfect
    // fit.
    EXPECT_GT(Cell(answer, U"ParameterEstimates", "x", U"Estimate"), 0);
    EXPECT_TRUE(IsMissing(Cell(answer, U"ParameterEstimates", "x", U"StdErr")));
    EXPECT_TRUE(IsMissing(Cell(answer, U"ModelAnova", "x", U"SS")));
    EXPECT_TRUE(IsMissing(Cell(answer, U"OverallAnova", "Error", U"SS")));
  }
}

// Like start times of journeys, which take minutes each but are spread over years.
TEST_P(ModelsTest, FitsGroupsWithDistantLocations) {
  constexpr double kPlaces[] = {0, 1e9, 1e6};
  std::vector<Column> columns{{U"g", {}}, {U"near", {}}, {U"x", {}}, {U"y", {}}};
  for (int i = 0; i < 3000; ++i) {
    // Multiples of 1/64 stay exact even when 1e9 is added, so differences between the two fits
    // come from the fit and not from the data.
    const double x = i * 37 % 64 / 64.0, place = kPlaces[i % 3];
    // The groups alternate from row to row. A centre shared by all of them would be near 3.3e8,
    // far from each group, and would cost digits of the slope.
    const double row[] = {double(i % 3), x, place + x, 100 * place + 3 * x + i * 29 % 16 / 16.0};
    for (std::size_t k = 0; k < columns.size(); ++k) columns[k].values.push_back(row[k]);
  }
  AddTable("G", columns);
  Selection rows{.table = "G"};
  rows.by.columns = {U"g"};
  const auto estimates = [&](const Text& column) {
    const ModelResult answer = Fit({.response = U"y", .effects = {{column}}}, rows);
    std::vector<double> found;
    for (std::size_t group = 0; group < answer.groups.size(); ++group) {
      found.push_back(Cell(answer, U"ParameterEstimates", ToUtf8(column), U"Estimate", group));
    }
    return found;
  };
  const std::vector<double> found = estimates(U"x"), expected = estimates(U"near");
  ASSERT_EQ(found.size(), 3u);
  // Adding a constant to x within a group changes its intercept but not its slope, so `near`
  // supplies the expected values.
  for (std::size_t group = 0; group < 3; ++group) ExpectNear(found[group], expected[group]);
}

// Groups that can't be fitted must not affect the others.
TEST_P(ModelsTest, FitsGroupsIndependently) {
  constexpr double kInfinite = std::numeric_limits<double>::infinity();
  std::vector<Column> columns{{U"g", {}}, {U"x", {}}, {U"y", {}}};
  for (int i = 0; i < 40; ++i) {
    // Row 9 puts an infinite x into group 1, and row 18 an infinite response into group 2. Groups
    // 0 and 3 stay finite and are spread among the same rows.
    const double row[] = {double(i % 4), i == 9 ? kInfinite : i * 7 % 11, i == 18 ? kInfinite : i * 5 % 13};
    for (std::size_t k = 0; k < columns.size(); ++k) columns[k].values.push_back(row[k]);
  }
  AddTable("G", columns);
  Selection rows{.table = "G"};
  rows.by.columns = {U"g"};
  const ModelRequest query{.response = U"y", .effects = {{U"x"}}};
  const ModelResult answer = Fit(query, rows);
  ASSERT_EQ(answer.groups.size(), 4u);
  for (const std::size_t group : {0, 3}) {
    // Builds a clause such as "g = 3" from the number of the group, which works for single digits
    // only.
    const Text clause = U"g = " + Text(1, U'0' + static_cast<QJChar>(group));
    const ModelResult alone = Fit(query, {"G", clause});
    const auto estimate = [&](const ModelResult& of, std::size_t place) {
      return Cell(of, U"ParameterEstimates", "x", U"Estimate", place);
    };
    ExpectNear(estimate(answer, group), estimate(alone, 0));
  }
  // Constant within the group.
  EXPECT_TRUE(IsMissing(Cell(answer, U"ParameterEstimates", "x", U"Estimate", 1)));
  EXPECT_TRUE(IsMissing(Cell(answer, U"ParameterEstimates", "x", U"Estimate", 2)));
}

TEST_P(ModelsTest, RefusesInvalidModels) {
  AddMeasures();
  // Has 5 parameters: the intercept, x and three sizes. The rank is only 4, so the cases with a
  // limit of 4 and 5 show that the limit counts parameters before redundant ones are dropped.
  const ModelRequest good{.response = U"y", .effects = {{U"x"}, {U"size"}}, .classes = {U"size"}};
  // Copies the valid request before changing it, so the cases don't affect each other. A status of
  // Status() means that the request succeeds.
  const auto without = [&](auto change) {
    ModelRequest query = good;
    change(query);
    return query;
  };
  const struct {
    ModelRequest query;
    Status status;
  } cases[] = {
      {without([](auto& q) { q.response = {}; }), ZOLT_E_RESPONSE_MISSING},
      {without([](auto& q) { q.response = U"nothing"; }), ZOLT_E_VAR_NOT_FOUND},
      {without([](auto& q) { q.weight = U"nothing"; }), ZOLT_E_VAR_NOT_FOUND},
      {without([](auto& q) { q.weight = U"kind"; }), ZOLT_E_VAR_NOT_NUMERIC},
      {without([](auto& q) { q.weight = U"x"; }), ZOLT_E_MODEL_EFFECT_VAR_ROLE},
      {without([](auto& q) { q.effects = {{U"y"}}; }), ZOLT_E_MODEL_EFFECT_VAR_ROLE},
      {without([](auto& q) { q.parameters.distribution = 3; }), ZOLT_E_MODEL_TRIALS_MISSING},
      {without([](auto& q) { q.parameters.distribution = 1000; }), ZOLT_E_INVALID_OPTION},
      {without([](auto& q) { q.parameters.distribution = 1, q.parameters.linkFunction = 1000; }),
       ZOLT_E_INVALID_OPTION},
      {without([](auto& q) { q.parameters.distribution = 1, q.parameters.linkFunction = -1; }),
       ZOLT_E_INVALID_OPTION},
      {without([](auto& q) { q.parameters.validationFraction = 0.1, q.parameters.validationSeed = 0x1p54; }),
       ZOLT_E_SEED_TOO_LARGE},
      // Ignored without a validation fraction.
      {without([](auto& q) { q.parameters.validationSeed = 0x1p54; }), Status()},
      {without([](auto& q) { q.parameterLimit = 4; }), ZOLT_E_MODEL_TOO_LARGE},  // 5 with the intercept
      {without([](auto& q) { q.parameterLimit = 5; }), Status()},
  };
  for (const auto& [query, status] : cases) {
    // Binds `query` to a new name since not every compiler lets a lambda capture a structured
    // binding directly.
    EXPECT_EQ(StatusOfRequest([&, &asked = query] { Fit(asked); }), status);
  }
}

}  // namespace
}  // namespace zolt
