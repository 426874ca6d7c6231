#include "engines/models/predictions.h"

#include <cmath>

#include "groups/serialization.h"
#include "host/api/missing.h"
#include "numeric/linear/precise_fit.h"
#include "numeric/linear/shifted_columns.h"
#include "scan/merge_objects.h"
#include "scan/scan.h"
#include "scan/visible_rows.h"

namespace zolt {
namespace {

// Serializes what predictions need of models.
struct SharedModels {
  FittedModels& fitted;

  void Save(std::vector<std::byte>& bytes) const {
    for (std::size_t i = 0; i < fitted.models.size(); ++i) {
      const FittedModel& model = fitted.models[i];
      if (i < fitted.groups.Size()) fitted.groups.Save(static_cast<std::uint32_t>(i), bytes);
      Append(bytes, model.counts);
      Append(bytes, model.isFound);
      Append(bytes, model.fit.columns);
      Append(bytes, model.fit.rank);
      Append(bytes, model.ranges);
      Append(bytes, model.isIn);
      Append(bytes, model.fit.matrix);
      Append(bytes, model.fit.shape);
      Append(bytes, model.likelihood.scale);
      AppendShifted(bytes, model.fit);
    }
  }
  Status Merge(std::span<const std::byte> bytes) {
    while (!bytes.empty()) {
      FittedModel& model = fitted.models.emplace_back();
      const bool isWhole = fitted.groups.Load(bytes) != kNoGroup && TakeValue(bytes, model.counts) &&
                           TakeValue(bytes, model.isFound) && TakeValue(bytes, model.fit.columns) &&
                           TakeValue(bytes, model.fit.rank) && TakeValue(bytes, model.ranges) &&
                           TakeValue(bytes, model.isIn) && TakeValue(bytes, model.fit.matrix) &&
                           TakeValue(bytes, model.fit.shape) && !model.fit.matrix.empty() &&
                           TakeValue(bytes, model.likelihood.scale) && TakeShifted(bytes, model.fit);
      if (!isWhole) return ZOLT_E_INVALID_OPTION;
      model.fit.errorSS = model.fit.matrix.back();
    }
    return {};
  }
};

// A row's values in the shifted columns. Columns that vary little around a large mean, such as times within
// minutes, cancel to nothing in the fit of the design, but not in that of the shifted columns.
void FindShiftedWeights(const ShiftedFit& shifted, std::span<const std::int32_t> columns,
                        std::span<const double> weights, std::vector<double>& aboutShifts) {
  aboutShifts.assign(shifted.terms.size(), 0);
  for (std::size_t i = 0; i < columns.size(); ++i) {
    for (const auto& [column, factor] : shifted.terms[static_cast<std::size_t>(columns[i])])
      aboutShifts[static_cast<std::size_t>(column)] += weights[i] * factor;
  }
}

double PredictAboutShifts(const LinearFit& fit, std::span<const std::int32_t> columns,
                          std::span<const double> weights, std::span<const double> aboutShifts) {
  double sum = 0;
  for (std::size_t i = 0; i < columns.size(); ++i)
    sum += weights[i] * fit.shifted->ofResponse[static_cast<std::size_t>(columns[i])];
  for (std::size_t i = 0; i < aboutShifts.size(); ++i) {
    if (aboutShifts[i] != 0)
      sum += aboutShifts[i] * fit.shape.Get(fit.shifted->matrix, fit.columns, static_cast<std::int64_t>(i));
  }
  return sum;
}

}  // namespace

Status ShareModels(RequestContext& ccx, FittedModels& fitted) {
  SharedModels shared{fitted};
  return BroadcastObject(ccx.Grid(), shared);
}

Predictions::Predictions(const ModelDesign& itsDesign, const FittedModels& itsModels)
    : rows(itsDesign, itsModels.columns), design(itsDesign), fitted(itsModels), groups(fitted.groups) {
  for (std::size_t i = 0; i < fitted.models.size(); ++i) cells.push_back(fitted.Cells(i));
}

void Predictions::Read(const SelectedRows& some) {
  rows.Read(some);
  groups.Find(some, models.data());
  for (std::size_t row = 0; row < rows.Size(); ++row) {
    if (models[row] >= fitted.models.size()) models[row] = kNoGroup;
    values[row] = kMissing;
    if (models[row] == kNoGroup || !fitted.models[models[row]].isFound || !FindColumns(row)) continue;
    const LinearFit& fit = fitted.models[models[row]].fit;
    const std::span<const double> estimates = fit.Estimates();
    const double offset = IsMissing(rows.values.offset[row]) ? 0 : rows.values.offset[row];
    double sum = offset, terms = 0;
    for (std::size_t i = 0; i < columns.size(); ++i) {
      const double term = weights[i] * estimates[static_cast<std::size_t>(columns[i])];
      sum += term;
      terms += std::abs(term);
    }
    if (fit.shifted && design.IsLinear() && std::abs(sum) < kLittleLeft * terms) {
      FindShiftedWeights(*fit.shifted, columns, weights, aboutShifts);
      sum = offset + PredictAboutShifts(fit, columns, weights, aboutShifts);
    }
    values[row] = std::isfinite(sum) ? sum : kMissing;
  }
}

bool Predictions::FindColumns(std::size_t row) {
  columns.clear();
  weights.clear();
  const FittedModel& model = fitted.models[models[row]];
  const auto& effects = design.effects.Effects();
  std::size_t nextPlain = 0, nextClass = 0;
  for (std::size_t i = 0; i < effects.size(); ++i) {
    const bool hasClasses = !effects[i]->classVars.empty();
    const std::size_t effect = hasClasses ? nextClass++ : nextPlain++;
    if (!model.isIn[i]) continue;  // values of excluded effects may be missing
    std::int32_t column = model.ranges[i].first;
    if (hasClasses) {
      const std::uint32_t place = rows.ClassPlaces()[effect][row];
      if (place == kNoGroup) return false;
      column += static_cast<std::int32_t>(place) - (*cells[models[row]])[effect].columns.first;
    }
    const double weight = (hasClasses ? rows.Classes() : rows.Plain())[effect][row];
    if (IsMissing(weight)) return false;
    if (weight == 0) continue;
    columns.push_back(column);
    weights.push_back(weight);
  }
  return true;
}

double Predictions::Leverage(std::size_t row) {
  if (IsMissing(values[row]) || !FindColumns(row)) return kMissing;
  const LinearFit& fit = fitted.models[models[row]].fit;
  double sum = 0, terms = 0;
  for (std::size_t i = 0; i < columns.size(); ++i) {
    double part = fit.Variance(columns[i]) * weights[i] / 2;
    terms += std::abs(part * weights[i]);
    for (std::size_t k = 0; k < i; ++k) part += fit.Element(columns[i], columns[k]) * weights[k];
    sum += 2 * weights[i] * part;
  }
  return fit.shifted && sum < kLittleLeft * terms ? LeverageAboutShifts(*fit.shifted, fit.shape) : sum;
}

double Predictions::LeverageAboutShifts(const ShiftedFit& shifted, const PackedShape& shape) {
  FindShiftedWeights(shifted, columns, weights, aboutShifts);
  double sum = 0;
  for (std::size_t i = 0; i < aboutShifts.size(); ++i) {
    if (aboutShifts[i] == 0) continue;
    const auto row = static_cast<std::int64_t>(i);
    double part = shape.Get(shifted.matrix, row, row) * aboutShifts[i] / 2;
    for (std::size_t k = 0; k < i; ++k) {
      if (aboutShifts[k] != 0)
        part += shape.Get(shifted.matrix, row, static_cast<std::int64_t>(k)) * aboutShifts[k];
    }
    sum += 2 * aboutShifts[i] * part;
  }
  return sum;
}

namespace {

// Squared prediction errors by model.
struct Errors {
  const ModelDesign* design;
  const FittedModels* fitted;
  PerThread<Predictions>* all;
  std::vector<double> sums;
  Predictions* predictions = nullptr;

  void Begin(const PoolThread& thread) { predictions = &all->Of(thread, *design, *fitted); }
  void Add(const SelectedRows& rows) {
    predictions->Read(rows);
    const RowValues& values = predictions->rows.values;
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      if (values.flags[i] != row_flag::validation || IsMissing(predictions->values[i])) continue;
      const std::uint32_t model = predictions->models[i];
      const double error = values.response[i] / values.trials[i] - Expected(model, predictions->values[i]);
      if (!IsMissing(error)) sums[model] += values.frequency[i] * error * error;
    }
  }
  double Expected(std::uint32_t model, double predictor) const {
    if (design->IsLinear()) return predictor;
    const double scale = fitted->models[model].likelihood.scale;
    return MeanOfDist(fitted->family, InverseLink(fitted->family.link, predictor), scale);
  }
  void Merge(const Errors& other) {
    for (std::size_t i = 0; i < sums.size(); ++i) sums[i] += other.sums[i];
  }
  Status MergeOver(Communicator& grid, Status mine) { return AddOverGrid(grid, mine, sums); }
};

}  // namespace

Status ValidateModels(RequestContext& ccx, const ModelDesign& design, FittedModels& fitted) {
  PerThread<Predictions> predictions(ccx.Threads());
  Errors errors{&design, &fitted, &predictions, std::vector<double>(fitted.models.size())};
  // There may be many models.
  RETURN_IF_FAILED(RowScan(ccx, design.rows, ChunkSizes{.maxChunks = 16}).Run(errors));
  for (std::size_t i = 0; i < errors.sums.size(); ++i) {
    if (fitted.models[i].isFound) fitted.models[i].validationSS = errors.sums[i];
  }
  return {};
}

}  // namespace zolt
