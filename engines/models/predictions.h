// Predictions of fitted models for rows.
#pragma once

#include <vector>

#include "engines/models/fitted_model.h"

namespace zolt {

// Sends the coordinator's models to the other processes. Collective.
Status ShareModels(RequestContext& ccx, FittedModels& fitted);

// Predicts the responses of rows. Not thread-safe.
class Predictions {
 public:
  Predictions(const ModelDesign& itsDesign, const FittedModels& itsModels);

  void Read(const SelectedRows& some);

  DesignRows rows;
  // The index of each row's model in FittedModels, or kNoGroup.
  std::array<std::uint32_t, SelectedRows::kMost> models;
  // Missing if the design doesn't cover a row.
  DesignRows::Numbers values;

  // The variance of a prediction relative to the error variance.
  double Leverage(std::size_t row);

 private:
  // Finds the nonzero columns of a row. Returns false if the model doesn't cover the row.
  bool FindColumns(std::size_t row);
  double LeverageAboutShifts(const ShiftedFit& shifted, const PackedShape& shape);

  const ModelDesign& design;
  const FittedModels& fitted;
  GroupKeys groups;
  std::vector<const std::vector<ClassColumns::Cells>*> cells;  // by model
  std::vector<std::int32_t> columns;
  std::vector<double> weights, aboutShifts;
};

// Measures the models on the validation rows: squared differences between responses, or shares of trials, and
// their predicted means. Collective.
Status ValidateModels(RequestContext& ccx, const ModelDesign& design, FittedModels& fitted);

}  // namespace zolt
