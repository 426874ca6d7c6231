// Products of columns far from 0, compared with results in exact arithmetic.
#include "numeric/likelihood/family.h"
#include "tests/actions/models_fixture.h"

namespace zolt {
namespace {

using Effects = std::vector<std::vector<Text>>;

// Each inner list is one effect, the product of its columns, so {x, x} is x squared. kSquare
// leaves out plain x on purpose: moving x by d turns x² into x² + 2dx + d², and without a linear
// term the model can't absorb 2dx, so its fit changes with distance.
const Effects kParabola{{U"x"}, {U"x", U"x"}}, kPlane{{U"x"}, {U"z"}, {U"x", U"z"}},
    kCubic{{U"x"}, {U"x", U"x"}, {U"x", U"x", U"x"}}, kSquare{{U"x", U"x"}};

class DistantColumns : public ModelsTest {
 protected:
  static constexpr int kRows = 60;

  // Shifts x up and z down by `distance`; `step` is added for each of three groups.
  void Add(double distance, double step = 0) {
    std::vector<Column> columns{{U"x", {}}, {U"z", {}}, {U"g", {}}, {U"y", {}}, {U"count", {}}};
    for (int i = 0; i < kRows; ++i) {
      // 37 is coprime to 64, so the 60 rows get distinct x values from 0 to 63/16. All values are
      // multiples of 1/16 or 1/8, so even 3e9 + x is exact in a double and the shift itself loses
      // no digits. Row 1 has x = 37/16 = 2.3125 and z = 21/8 = 2.625.
      const double x = i * 37 % 64 / 16.0, z = i * 53 % 32 / 8.0, apart = distance + i % 3 * step;
      // y uses x and z before the shift, so it is the same at every distance.
      const double y = 3 + x * x / 2 - x * z / 4 + i * 29 % 13 / 8.0 + z * 3 / 8;
      // The order must match that of `columns` above. The last value is `count`, which lies
      // between 1 and 8 and so suits the Poisson and gamma models, as gamma needs positive
      // responses.
      const double row[] = {x + apart, z - apart, double(i % 3), y, double(1 + i % 5 + int(x))};
      for (std::size_t k = 0; k < columns.size(); ++k) columns[k].values.push_back(row[k]);
    }
    AddTable("F", columns);
  }

  // Takes the query by value, so callers can reuse theirs for the next distance. Flags are added
  // with |=, which keeps tables and options the caller has already chosen, such as kNoIntercept.
  ModelResult FitFar(ModelRequest query, const Selection& rows = {"F"}) {
    query.parameters.selectTables |= model_table::parameterEstimates;
    query.parameters.fitModelFlags |= QJPLIM_FITMODEL_PARMS::kCopyAllColumns;
    query.parameters.scoreVarFlags = query.parameters.distribution == Family::kNone ? 0x1 : 0x80;
    // PredictionsOf reads the program from the CodeGen table, so the scoring code has to be
    // requested here.
    query.scoreCode.emplace().formatWidth = 12;
    return AskFitModel(address, rows, query);
  }

  // Returns the server's predictions, which the program must reproduce.
  std::vector<double> PredictionsOf(const ModelResult& answer) {
    std::string program;
    const QJTable& code = *answer.Find(U"CodeGen");
    // Each row of the table holds one line of the program in its first column.
    for (std::size_t i = 0; i < code.Rows(); ++i) (program += code.Columns()[0].TextAt(i)) += '\n';
    SCOPED_TRACE(program);
    const auto scores = ReadNumbers(address, answer.temporaryTables.at(0));
    // The name of the prediction column depends on the model, so _ILINK_ is the fallback; at()
    // below throws if neither column is there.
    const Text column = scores.contains(U"_PRED_") ? U"_PRED_" : U"_ILINK_";
    const QJTable both =
        Collect(*OpenScores(address, {{answer.temporaryTables.at(0)}, FromUtf8(program), {column}}));
    for (std::size_t i = 0; i < both.Rows(); ++i) {
      EXPECT_NEAR(both.Columns()[0].Numbers()[i], both.Columns()[1].Numbers()[i], 1e-6) << i;
    }
    return scores.at(column);
  }
};
INSTANTIATE_TEST_SUITE_P(Processes, DistantColumns, kProcesses);

TEST_P(DistantColumns, MatchExactArithmetic) {
  struct Case {
    double distance;
    const Effects& effects;
    bool hasIntercept;
    double rSquare;
    // `first` is the intercept, or the first effect when hasIntercept is false.
    std::pair<double, double> first, last;  // estimates and standard errors
  };
  // When lower terms can absorb the shift, R² and the last estimate stay put while the intercept
  // grows: for kParabola about 0.38795 * d², so 387963.5 at 1e3 and 3.8795e11 at 1e6. For kCubic
  // it grows with d³. kSquare and the parabola without intercept can't absorb it, so their R²
  // drifts slightly.
  const Case kCases[] = {
      {1e3, kParabola, true, 0.8934200807, {387963.5398, 69321.41499}, {0.3879506744, 0.06905027242}},
      {1e3, kPlane, true, 0.8610155194, {212571.7948, 71271.74649}, {-0.2141971652, 0.07127028201}},
      {1e3, kCubic, true, 0.8957700377, {-77342797.34, 69177595.29}, {0.07727280264, 0.06876999448}},
      {1e3, kSquare, true, 0.8346264751, {-752.2144693, 44.32092571}, {0.0007553360823, 4.41482149e-5}},
      {1e3, kParabola, false, 0.9847915235, {-1.501692471, 0.0884075433}, {0.001504815542, 8.823500105e-5}},
      {1e6, kParabola, true, 0.8934200807, {3.879506831e+11, 6.905054335e+10}, {0.3879506744, 0.06905027242}},
      {1e6, kPlane, true, 0.8610155194, {2.141955372e+11, 7.127028362e+10}, {-0.2141971652, 0.07127028201}},
      {1e6, kCubic, true, 0.8957700377, {-7.727287194e+16, 6.877040141e+16}, {0.07727280264, 0.06876999448}},
      {1e6, kSquare, true, 0.8343971097, {-756709.4434, 44265.58458}, {7.567125636e-7, 4.426541176e-8}},
      {1e6, kParabola, false, 0.9847494861, {-1.513416127, 0.08853093393}, {1.513419247e-6, 8.853076111e-8}},
      {1e9, kParabola, true, 0.8934200807, {3.879506744e+17, 6.905027269e+16}, {0.3879506744, 0.06905027242}},
      {1e9, kPlane, true, 0.8610155194, {2.141971635e+17, 7.127028201e+16}, {-0.2141971652, 0.07127028201}},
      {1e9, kCubic, true, 0.8957700377, {-7.727280271e+25, 6.876999489e+25}, {0.07727280264, 0.06876999448}},
      {1e9, kSquare, true, 0.8343968797, {-756713939.2, 44265529.43}, {7.567139424e-10, 4.426552926e-11}},
      {1e9, kParabola, false, 0.9847494437, {-1.513427876, 0.08853105863}, {1.513427879e-9, 8.853105846e-11}},
  };
  for (const Case& each : kCases) {
    SCOPED_TRACE(ToUtf8(each.effects.back().back()) + std::to_string(each.effects.size()) + " at " +
                 std::to_string(each.distance));
    Add(each.distance);
    ModelRequest query{.response = U"y", .effects = each.effects};
    query.parameters.selectTables = model_table::overallAnova;
    if (!each.hasIntercept) query.parameters.fitModelFlags = QJPLIM_FITMODEL_PARMS::kNoIntercept;
    const ModelResult answer = FitFar(query);
    const std::vector<double> estimates = Numbers(answer, U"ParameterEstimates", U"Estimate"),
                              errors = Numbers(answer, U"ParameterEstimates", U"StdErr");
    const auto expect = [](double found, double expected) {
      // The tolerance is relative because expected values run from about 1e-11 to 1e25; a fixed
      // one would pass anything at one end and fail everything at the other.
      EXPECT_NEAR(found, expected, 1e-6 * std::abs(expected));
    };
    expect(Numbers(answer, U"OverallAnova", U"RSquare").at(0), each.rSquare);
    expect(estimates.front(), each.first.first), expect(errors.front(), each.first.second);
    expect(estimates.back(), each.last.first), expect(errors.back(), each.last.second);
    (void)PredictionsOf(answer);
    AskDrop(address, "F");
  }
}

// The model must not depend on the location of the columns.
TEST_P(DistantColumns, PredictTheSameAtAnyDistance) {
  struct Case {
    ModelRequest query;
    std::vector<Text> by{};
    // Extra distance between the groups of g, which Add applies as 0, 1 and 2 times the step.
    double step = 0;
    // Smaller distances are skipped, and the first one that runs becomes the reference.
    double nearest = 0;
  };
  std::vector<Case> cases;
  for (const Effects& effects : {kParabola, kPlane, kCubic}) {
    cases.push_back({{.response = U"y", .effects = effects}});
    // Fitted separately by g, with the groups 1e9 apart, so no single location is near all the
    // rows.
    cases.push_back({{.response = U"y", .effects = effects}, {U"g"}, 1e9});
  }
  cases.push_back({{.response = U"y", .effects = kParabola}});
  cases.back().query.parameters.fitModelFlags = QJPLIM_FITMODEL_PARMS::kSelect;
  cases.back().query.parameters.stayLevel = 0.05;
  cases.back().nearest = 1e3;  // at 0 the square doesn't need the linear column
  cases.push_back(
      {{.response = U"y", .effects = {{U"g"}, {U"x"}, {U"x", U"x"}, {U"g", U"x"}}, .classes = {U"g"}}});
  // With separate products for each level, their locations may differ.
  const Effects ofLevels{{U"g"}, {U"x"}, {U"x", U"x"}, {U"g", U"x"}, {U"g", U"x", U"x"}};
  cases.push_back({{.response = U"y", .effects = ofLevels, .classes = {U"g"}}, {}, 1e9});
  // Copies the case and drops {g, x, x}, leaving one square shared by all levels. The predictions
  // still can't change, since g and {g, x} absorb a different shift for each level.
  cases.push_back(cases.back()), cases.back().query.effects.pop_back();
  for (const Family::Kind distribution : {Family::kPoisson, Family::kGamma}) {
    cases.push_back({{.response = U"count", .effects = kParabola}});
    cases.back().query.parameters.distribution = distribution;
    // The copy fits the same distribution by group, with the groups far apart.
    cases.push_back(cases.back()), cases.back().by = {U"g"}, cases.back().step = 1e9;
  }
  for (std::size_t i = 0; i < cases.size(); ++i) {
    SCOPED_TRACE(i);
    Selection rows{"F"};
    rows.by.columns = cases[i].by;
    std::vector<double> expected;
    for (const double distance : {0.0, 1e3, 1e6, 1e9}) {
      SCOPED_TRACE(distance);
      if (distance < cases[i].nearest) continue;
      // The step is left out at distance 0, so the reference comes from groups that all lie near
      // 0. At 1e3 with a step of 1e9, the third group is moved by 2000001000.
      Add(distance, distance > 0 ? cases[i].step : 0);
      const std::vector<double> found = PredictionsOf(FitFar(cases[i].query, rows));
      // Dropped before the checks, because a failing ASSERT_EQ leaves the test at once and would
      // keep the table.
      AskDrop(address, "F");
      if (expected.empty()) expected = found;
      ASSERT_EQ(found.size(), std::size_t{kRows});
      // Rows are matched by position, so predictions must come in the same order at each distance.
      for (std::size_t row = 0; row < found.size(); ++row)
        EXPECT_NEAR(found[row], expected[row], 1e-6) << row;
    }
  }
}

// Collinear numbers have no estimate, which the table must show.
TEST_P(DistantColumns, ListEffectsWithoutEstimates) {
  // `twice` is exactly 2 * x, so once x is in the model it adds nothing, and it is the later
  // effect that goes without an estimate.
  AddTable("F", {{U"x", {1, 2, 3, 4, 6}}, {U"twice", {2, 4, 6, 8, 12}}, {U"y", {1, 3, 2, 5, 7}}});
  ModelRequest query{.response = U"y", .effects = {{U"x"}, {U"twice"}}};
  query.parameters.selectTables = model_table::parameterEstimates;
  const ModelResult answer = Fit(query, {"F"});
  EXPECT_TRUE(IsMissing(Cell(answer, U"ParameterEstimates", "twice", U"Estimate")));
  const std::vector<Text>& notes = answer.Find(U"ParameterEstimates")->notes;
  ASSERT_EQ(notes.size(), 1u);
  // Only the start of the note is compared, which leaves the rest of its wording free to change.
  EXPECT_TRUE(notes[0].starts_with(U"twice has no estimate"));
}

}  // namespace
}  // namespace zolt
