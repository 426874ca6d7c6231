// What all fits of models have in common: columns of the design in their order, and tests of its effects.
#pragma once

#include <cstddef>
#include <optional>
#include <span>
#include <vector>

#include "engines/models/fit_options.h"
#include "engines/models/fitted_model.h"
#include "groups/by_group.h"
#include "numeric/linear/precise_fit.h"
#include "numeric/linear/selection.h"

namespace zolt {

// Finds columns, means and shifts, and what a `start` needs to know. Fails with ZOLT_E_MODEL_TOO_LARGE,
// journaled, when there are too many columns. Collective.
Status PrepareFit(RequestContext& ccx, ModelDesign& design, const FitOptions& options, FittedModels& fitted,
                  Shifts& shifts, SearchStart* start = nullptr);

// Of one group.
struct DesignColumns {
  std::vector<ColumnRange> ranges;  // of the effects
  std::vector<std::size_t> from;    // where sums have each column
  std::vector<ColumnShift> shifts;

  DesignColumns(const ModelDesign& design, const ClassColumns& classes, const Shifts& taken,
                const std::vector<ClassColumns::Cells>* cells);

 private:
  void AddShifts(const ModelDesign& design, const ClassColumns::Effect& base, const CellOrigins& origins,
                 std::size_t firstCell);
};

// The columns of the class effect that has most of them; null without one.
const ColumnRange* LargestClass(const ModelDesign& design, std::span<const ColumnRange> effects);
// Keeps the levels of a large class apart, and their slopes.
PackedShape ShapeOf(const ModelDesign& design, const FitOptions& options,
                    std::span<const ColumnRange> effects);
// The products of some columns, packed.
std::vector<double> ProductsOf(const ModelSums::Group& sums, std::span<const std::size_t> columns,
                               const PackedShape& shape);

inline bool IsIntercept(const ModelDesign& design, std::size_t effect) {
  return design.hasIntercept && effect == 0;
}
// The fit of the columns as they were asked for. Nothing where no centres were taken off them.
std::optional<LinearFit> RawFit(const ModelDesign& design, const FittedModel& model);
// Of the effects that are in the model.
std::vector<ColumnRange> RangesOf(const FittedModel& model);
std::vector<SelectableEffect> SelectableEffects(const ModelDesign& design, const FittedModel& model);
// Tests that were made before stay where a precise problem tells nothing.
void TestEffects(const ModelDesign& design, const FitOptions& options, FittedModel& model,
                 const PreciseProblem* precise = nullptr);

}  // namespace zolt
