// Models that a server fits. Failures are thrown, as by a connection.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "actions/models/wire.h"
#include "client/selection.h"
#include "host/api/results.h"
#include "results/program_options.h"

namespace zolt {

struct ModelQuestion {
  Text response;
  // Each the product of one column or of several. Texts and the columns of `classes` have levels.
  std::vector<std::vector<Text>> effects;
  std::vector<Text> classes{};
  Text weight{}, frequency{}, offset{}, trials{};
  Text role{};                      // which rows are for validation
  std::vector<Text> ids{};          // columns that scored rows keep
  std::int32_t parameterLimit = 0;  // none
  double linkPower = 1;             // of Link::kPower
  double tDegreesOfFreedom = 3;     // of Family::kT
  std::optional<QJPLIM_OPTIMIZE_PARMS> optimization{};
  std::optional<QJPLIM_CODEGEN_PARMS> scoreCode{};  // the model is wanted as a program, too
  // The rest as the record has it, such as flags; what is named above is filled in.
  QJPLIM_FITMODEL_PARMS parameters{};
};

struct ModelAnswer {
  struct Group {
    std::string key;  // a value for each group-by column, each ended by a NUL
    std::vector<QJTable> tables;
  };

  std::vector<QJTable> tables;  // of the whole request
  std::vector<Group> groups;
  std::vector<std::string> kept;  // temporary tables: scored rows, results, stored models

  // The first one of that name; null without one.
  const QJTable* Find(TextView name, std::size_t group = 0) const;
};

ModelAnswer AskFitModel(const ServerAddress& server, const Selection& rows, const ModelQuestion& question);
// The same for those who don't keep all groups: `take` gets each as it arrives, and the answer has none.
ModelAnswer AskFitModel(const ServerAddress& server, const Selection& rows, const ModelQuestion& question,
                        const std::function<void(ModelAnswer::Group)>& take);

// How well columns of predictions explain a target.
struct AssessmentQuestion {
  std::vector<Text> predictions;
  Text target;
  std::vector<std::string> events{};  // its values that are predicted; none when it is a number
  Text format{};                      // in which they are written
  std::int32_t bins = 0;
  double cutStep = 0;
};
// LIFTInfo and ROCInfo, or LIFTRegInfo for a number.
std::vector<QJTable> AskAssessment(const ServerAddress& server, const Selection& rows,
                                   const AssessmentQuestion& question);
// The same as temporary tables, for the first event. Returns their names.
std::vector<std::string> AskAssessmentTables(const ServerAddress& server, const Selection& rows,
                                             const AssessmentQuestion& question);

// How columns go with others: a smooth curve for each pair, or for the first column with each of the others.
struct SmoothingQuestion {
  std::vector<Text> columns;
  bool onlyFirst = false;
  bool asFound = false;               // not in the order of the columns
  QJPLIM_PSPLINE_PARMS parameters{};  // what is named above is filled in
};
struct SmoothedPair {
  QJPLIM_PSPLINE record;
  std::vector<double> y, x, coefficients;
};
std::vector<SmoothedPair> AskSmoothCurves(const ServerAddress& server, const Selection& rows,
                                          const SmoothingQuestion& question);

// A function of rows, whose sum is to be as large as it can be: what a program assigns to _objfnc_.
struct OptimizeQuestion {
  struct Parameter {
    Text name;
    std::vector<double> starts;  // none: the usual one
  };
  struct Bound {
    std::string parameter;
    BoundSpec::Kind kind;
    double value;
  };
  struct Constraint {
    std::vector<std::pair<std::string, double>> terms;
    std::int32_t kind;  // of LinearConstraint
    double value;
  };

  Text program;
  std::vector<Parameter> parameters{};  // none: all that the program doesn't give a value
  std::vector<Bound> bounds{};
  std::vector<Constraint> constraints{};
  QJPLIM_OPTIMIZE_PARMS options = UsualOptions();  // what is named above is filled in

  static QJPLIM_OPTIMIZE_PARMS UsualOptions();
};
// A group for each partition, or one without a key.
ModelAnswer AskOptimum(const ServerAddress& server, const Selection& rows, const OptimizeQuestion& question);

}  // namespace zolt
