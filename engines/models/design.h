// What a model is made of: a response, the effects that may explain it, and what weights its rows.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "engines/models/column_means.h"
#include "engines/models/factor_centres.h"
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

// Which rows are kept from the fit to measure it afterwards: what a variable says, or a share at random. A
// row has the same part in every pass.
struct ValidationSplit {
  double fraction = 0;
  std::uint64_t seed = 0;  // 0: other rows each time
  std::uint64_t key = 0;   // of the share, which follows from the seed
  const qjVar* role = nullptr;

  bool IsOn() const { return role || fraction > 0; }
};

// Of a response that takes one of two values.
struct ResponseLevels {
  FormattedColumn column;
  GroupKeys keys;                      // of that alone
  std::vector<std::uint32_t> order{};  // of the levels
  std::vector<double> values{};        // by their numbers: 1 for the event

  explicit ResponseLevels(const GroupBy& response) : column(response.columns.front()), keys(response.keys) {}
  std::size_t Event() const { return values[order[0]] == 1 ? 0 : 1; }  // its place in the order
};

struct ModelDesign {
  ModelKind kind = ModelKind::None;
  bool hasIntercept = true;  // the first effect
  // Missing values are levels of their own, and the mean of its column stands for a missing number. Effects
  // from `indicators` on tell where that is so.
  bool usesMissing = false;
  std::shared_ptr<const ColumnMeans> means{};      // null until they are known
  std::shared_ptr<const FactorCentres> centres{};  // null where products need none
  std::shared_ptr<const ResponseLevels> levels{};  // null for a response that counts as a number
  std::size_t indicators = 0;

  EffectModel effects;
  const qjVar* response = nullptr;
  const qjVar* weight = nullptr;
  const qjVar* frequency = nullptr;
  const qjVar* trials = nullptr;
  const qjVar* offset = nullptr;
  ValidationSplit validation;

  Work rows;        // that are fitted
  GroupBy groups;   // each has a model of its own
  GroupBy classes;  // the columns of effects.ClassVars()
  // Those that no effect has. Rows that miss one have no part in the fit, either.
  std::vector<const qjVar*> idleClasses;

  bool IsLinear() const { return kind == ModelKind::Linear || kind == ModelKind::LinearWithClasses; }
};

}  // namespace zolt
