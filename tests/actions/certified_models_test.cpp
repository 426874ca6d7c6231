// Regression on data sets with certified results.
#include "tests/actions/models_fixture.h"
#include "tests/numeric/nist_regression.h"

namespace zolt {
namespace {

class CertifiedModels : public ModelsTest {
 protected:
  ModelResult FitAll(const std::vector<std::vector<double>>& rows, bool hasIntercept) {
    const std::size_t regressors = rows.front().size() - 1;
    std::vector<Text> names;
    ModelRequest query{.response = U"y", .effects = {}};
    for (std::size_t i = 0; i < regressors; ++i) {
      names.push_back(U'x' + Text(1, U'a' + static_cast<QJChar>(i)));
      query.effects.push_back({names.back()});
    }
    names.push_back(U"y");
    std::vector<Column> columns;
    for (std::size_t i = 0; i < names.size(); ++i) {
      Column& column = columns.emplace_back(Column{names[i], {}});
      for (const std::vector<double>& row : rows) column.values.push_back(row[i]);
    }
    AddTable("N", columns);
    if (!hasIntercept) query.parameters.fitModelFlags = QJPLIM_FITMODEL_PARMS::kNoIntercept;
    query.parameters.selectTables =
        model_table::parameterEstimates | model_table::fitStatistics | model_table::dimensions;
    ModelResult answer = Fit(query, {"N"});
    AskDrop(address, "N");
    return answer;
  }
};

INSTANTIATE_TEST_SUITE_P(Processes, CertifiedModels, kProcesses);

double DeviationOf(const ModelResult& answer) {
  return Cell(answer, U"FitStatistics", "Root mean squared error", U"Value");
}

TEST_P(CertifiedModels, MatchCertifiedValues) {
  for (const nist::Regression& data : nist::kRegressions) {
    SCOPED_TRACE(data.name);
    const ModelResult answer = FitAll(data.rows, data.HasIntercept());
    const double tolerance = std::pow(10, 3 - data.digits);
    const std::vector<double> estimates = Numbers(answer, U"ParameterEstimates", U"Estimate"),
                              errors = Numbers(answer, U"ParameterEstimates", U"StdErr");
    for (std::size_t i = 0; i < data.estimates.size(); ++i) {
      EXPECT_NEAR(estimates[i], data.estimates[i], std::abs(data.estimates[i]) * tolerance);
      EXPECT_NEAR(errors[i], data.errors[i], data.errors[i] * tolerance);
    }
    EXPECT_NEAR(DeviationOf(answer), data.residualDeviation, data.residualDeviation * tolerance);
  }
}

// Cross products can't distinguish all powers. Those that are dropped have no standard error, and the others
// must explain as much as the certified model.
TEST_P(CertifiedModels, ReportDroppedEffects) {
  const std::vector<std::vector<double>> rows = nist::Filip();
  const ModelResult answer = FitAll(rows, true);
  const std::vector<double> estimates = Numbers(answer, U"ParameterEstimates", U"Estimate"),
                            errors = Numbers(answer, U"ParameterEstimates", U"StdErr");
  const double rank = Cell(answer, U"Dimensions", "Rank of the design", U"Value");
  EXPECT_GT(rank, 6);
  EXPECT_EQ(11 - rank, std::ranges::count_if(errors, IsMissing));
  double squares = 0;
  for (const std::vector<double>& row : rows) {
    double error = row.back() - estimates[0];
    for (std::size_t i = 1; i < estimates.size(); ++i) {
      EXPECT_EQ(IsMissing(errors[i]), IsMissing(estimates[i]));
      if (!IsMissing(estimates[i])) error -= estimates[i] * row[i - 1];
    }
    squares += error * error;
  }
  EXPECT_NEAR(std::sqrt(squares / (82 - rank)), DeviationOf(answer), 1e-5);
}

}  // namespace
}  // namespace zolt
