// The definition of a model: a response, effects, and the variables that weight rows.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "engines/models/factor_centres.h"
#include "engines/models/mean_imputation.h"
#include "groups/group_by.h"
#include "numeric/linear/effect_model.h"

namespace zolt {

enum class ModelKind : std::int32_t {
  None = 0,
  LinearWithClasses = 1,
  Linear = 2,
  Logistic = 3,
  Generalized = 4
};

// The validation split: rows that are excluded from the fit and used to measure it, chosen by a variable or
// at random. A row has the same role in every pass.
struct ValidationSplit {
  double fraction = 0;
  std::uint64_t seed = 0;  // 0: different rows each time
  std::uint64_t key = 0;   // derived from the seed
  const qjVar* role = nullptr;

  bool IsOn() const { return role || fraction > 0; }
};

// The levels of a binary response.
struct ResponseLevels {
  FormattedColumn column;
  GroupKeys keys;                      // of the response alone
  std::vector<std::uint32_t> order{};  // of the levels
  std::vector<double> values{};        // by level: 1 for the event, otherwise 0

  explicit ResponseLevels(const GroupBy& response) : column(response.columns.front()), keys(response.keys) {}
  std::size_t Event() const { return values[order[0]] == 1 ? 0 : 1; }  // its position in `order`
};

// The variables and effects of a model, and the rows to be fitted.
struct ModelDesign {
  ModelKind kind = ModelKind::None;
  bool hasIntercept = true;  // as the first effect
  // Missing class values are separate levels, and missing numbers are replaced with the mean of their column.
  // Effects from `indicators` on are indicators of missing numbers.
  bool usesMissing = false;
  std::shared_ptr<const ColumnMeans> means{};      // null until they are known
  std::shared_ptr<const FactorCentres> centres{};  // null if products need no centring
  std::shared_ptr<const ResponseLevels> levels{};  // null for a numeric response
  std::size_t indicators = 0;

  EffectModel effects;
  const qjVar* response = nullptr;
  const qjVar* weight = nullptr;
  const qjVar* frequency = nullptr;
  const qjVar* trials = nullptr;
  const qjVar* offset = nullptr;
  ValidationSplit validation;

  VisibleTable rows;  // rows to be fitted
  GroupBy groups;     // each group has its own model
  GroupBy classes;    // the columns of effects.ClassVars()
  // Class variables without an effect. Rows in which they are missing are excluded from the fit, too.
  std::vector<const qjVar*> unusedClasses;

  bool IsLinear() const { return kind == ModelKind::Linear || kind == ModelKind::LinearWithClasses; }
};

}  // namespace zolt
