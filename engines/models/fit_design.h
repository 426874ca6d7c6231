// Functions that all model fits share: the columns of the design, and tests of its effects.
#pragma once

#include <cstddef>
#include <optional>
#include <span>
#include <vector>

#include "engines/models/fit_options.h"
#include "engines/models/fitted_model.h"
#include "groups/grouped_states.h"
#include "numeric/linear/precise_fit.h"
#include "numeric/linear/selection.h"

namespace zolt {

// Finds columns, means and shifts, and completes `start`. Fails with ZOLT_E_MODEL_TOO_LARGE, with a message
// in the journal, if there are too many columns. Collective.
Status PrepareFit(RequestContext& ccx, ModelDesign& design, const FitOptions& options, FittedModels& fitted,
                  Shifts& shifts, SearchStart* start = nullptr);

// The columns of one group's model.
struct DesignColumns {
  std::vector<ColumnRange> ranges;  // of the effects
  std::vector<std::size_t> from;    // position of each column in the sums
  std::vector<ColumnShift> shifts;

  DesignColumns(const ModelDesign& design, const ClassColumns& classes, const Shifts& itsShifts,
                const std::vector<ClassColumns::Cells>* cells);

 private:
  void AddShifts(const ModelDesign& design, const ClassColumns::Effect& base, const CellOrigins& origins,
                 std::size_t firstCell);
};

// The columns of the class effect with the most columns, or null if there is none.
const ColumnRange* LargestClass(const ModelDesign& design, std::span<const ColumnRange> effects);
// Omits the products between levels of a large class, and between their slopes.
PackedShape ShapeOf(const ModelDesign& design, const FitOptions& options,
                    std::span<const ColumnRange> effects);
// The products of all pairs of columns, packed.
std::vector<double> ProductsOf(const ModelSums::Group& sums, std::span<const std::size_t> columns,
                               const PackedShape& shape);

inline bool IsIntercept(const ModelDesign& design, std::size_t effect) {
  return design.hasIntercept && effect == 0;
}
// Transforms the fit back to the requested columns. Returns nothing if no centres were subtracted.
std::optional<LinearFit> RawFit(const ModelDesign& design, const FittedModel& model);
// The column ranges of the effects in the model.
std::vector<ColumnRange> RangesOf(const FittedModel& model);
std::vector<SelectableEffect> SelectableEffects(const ModelDesign& design, const FittedModel& model);
// Whether parameters diverge of an effect or of its interactions, so that its others don't test it.
bool HasDiverging(const ModelDesign& design, const FittedModel& model, std::size_t effect);
// Existing tests are kept if `precise` gives no result for them.
void TestEffects(const ModelDesign& design, const FitOptions& options, FittedModel& model,
                 const PreciseProblem* precise = nullptr);

}  // namespace zolt
