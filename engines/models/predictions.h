// What fitted models say of rows.
#pragma once

#include <vector>

#include "engines/models/fitted_model.h"

namespace zolt {

// Gives the models of the process that talks to the client to the others. Collective.
Status ShareModels(RequestContext& ccx, FittedModels& fitted);

// Serves one thread.
class Predictions {
 public:
  Predictions(const ModelDesign& itsDesign, const FittedModels& itsModels);

  void Read(const SelectedRows& some);

  DesignRows rows;
  // The place of each row's model in FittedModels, or kNoGroup.
  std::array<std::uint32_t, SelectedRows::kMost> models;
  // Missing where the design has no place for a row.
  DesignRows::Numbers values;

  // The variance of a prediction, to be multiplied with that of the errors.
  double Leverage(std::size_t row);

 private:
  // The columns of a row that aren't 0. False when the model has no place for the row.
  bool FindColumns(std::size_t row);

  const ModelDesign& design;
  const FittedModels& fitted;
  GroupKeys groups;
  std::vector<const std::vector<ClassColumns::Cells>*> cells;  // of the models
  std::vector<std::int32_t> columns;
  std::vector<double> weights;
};

// Measures the models on the rows that were kept from the fit: how far responses, or shares of trials, are
// from their expected means. Collective.
Status ValidateModels(RequestContext& ccx, const ModelDesign& design, FittedModels& fitted);

}  // namespace zolt
