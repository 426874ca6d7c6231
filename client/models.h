// Regression models, assessment of predictions, smoothing and optimization. Errors are thrown as by
// Connection.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "actions/models/wire.h"
#include "client/selection.h"
#include "host/api/results.h"
#include "score_code/program_options.h"

namespace zolt {

// A linear or generalized linear model.
struct ModelRequest {
  Text response;
  // The factors of each effect. Text columns and those in `classes` are categorical.
  std::vector<std::vector<Text>> effects;
  std::vector<Text> classes{};
  Text weight{}, frequency{}, offset{}, trials{};
  Text role{};                      // column that marks rows for validation
  std::vector<Text> ids{};          // columns to include with scored rows
  std::int32_t parameterLimit = 0;  // 0: unlimited
  double linkPower = 1;             // of Link::kPower
  double tDegreesOfFreedom = 3;     // of Family::kT
  std::optional<QJPLIM_OPTIMIZE_PARMS> optimization{};
  std::optional<QJPLIM_CODEGEN_PARMS> scoreCode{};  // requests the model as a program, too
  // Further parameters, such as flags. Fields for the members above are filled in.
  QJPLIM_FITMODEL_PARMS parameters{};
};

// Result tables of the models of all groups.
struct ModelResult {
  struct Group {
    std::string key;  // values of the grouping columns, each terminated by NUL
    std::vector<QJTable> tables;
  };

  std::vector<QJTable> tables;  // common to all groups
  std::vector<Group> groups;
  std::vector<std::string> temporaryTables;  // temporary tables: scored rows, results, saved models

  // The first table with this name, or null.
  const QJTable* Find(TextView name, std::size_t group = 0) const;
};

ModelResult AskFitModel(const ServerAddress& server, const Selection& rows, const ModelRequest& query);
// Calls `take` for each group, so that not all need memory; `groups` of the result is empty.
ModelResult AskFitModel(const ServerAddress& server, const Selection& rows, const ModelRequest& query,
                        const std::function<void(ModelResult::Group)>& take);

// Assessment of predictions for a target.
struct AssessmentRequest {
  std::vector<Text> predictions;
  Text target;
  // Values of the target whose probabilities are predicted; empty for a numeric target.
  std::vector<std::string> events{};
  Text format{};  // format of the events
  std::int32_t bins = 0;
  double cutStep = 0;
};
// Returns LIFTInfo and ROCInfo, or LIFTRegInfo for a numeric target.
std::vector<QJTable> AskAssessment(const ServerAddress& server, const Selection& rows,
                                   const AssessmentRequest& query);
// Saves the results for the first event as temporary tables and returns their names.
std::vector<std::string> AskAssessmentTables(const ServerAddress& server, const Selection& rows,
                                             const AssessmentRequest& query);

// Penalized splines for each pair of columns, or for the first column with each of the others.
struct SmoothingRequest {
  std::vector<Text> columns;
  bool onlyFirst = false;
  bool asFound = false;               // in the order in which they are computed
  QJPLIM_PSPLINE_PARMS parameters{};  // fields for the members above are filled in
};
// The smooth curve for a pair of columns.
struct SmoothedPair {
  QJPLIM_PSPLINE record;
  std::vector<double> y, x, coefficients;
};
std::vector<SmoothedPair> AskSmoothCurves(const ServerAddress& server, const Selection& rows,
                                          const SmoothingRequest& query);

// Maximizes the sum over all rows of _objfnc_, which a program computes.
struct OptimizeRequest {
  struct Parameter {
    Text name;
    std::vector<double> starts;  // starting values; empty: the default
  };
  struct Bound {
    std::string parameter;
    BoundSpec::Kind kind;
    double value;
  };
  struct Constraint {
    std::vector<std::pair<std::string, double>> terms;
    std::int32_t kind;  // code of LinearConstraint
    double value;
  };

  Text program;
  std::vector<Parameter> parameters{};  // empty: all variables that the program doesn't assign
  std::vector<Bound> bounds{};
  std::vector<Constraint> constraints{};
  QJPLIM_OPTIMIZE_PARMS options = UsualOptions();  // fields for the members above are filled in

  static QJPLIM_OPTIMIZE_PARMS UsualOptions();
};
// Returns a group for each partition, or one with an empty key.
ModelResult AskOptimum(const ServerAddress& server, const Selection& rows, const OptimizeRequest& query);

}  // namespace zolt
