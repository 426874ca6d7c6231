// The loops of programs that transform rows. They iterate over arrays, by transformation and by column, with
// running counters, so the text doesn't depend on the number of columns.
#pragma once

#include "engines/transform/plan.h"
#include "score_code/program_lines.h"

namespace zolt {

// These functions determine which arrays exist. Arguments of functions belong to the transformation or to
// each column.
inline bool HasCommonArgument(const Transformation& t) {
  return t.function == FunctionType::Power || t.function == FunctionType::Log ||
         t.function == FunctionType::BoxCox;
}
inline int ArgumentsOfColumn(const Transformation& t) {
  return t.function == FunctionType::Center        ? 1
         : t.function == FunctionType::Standardize ? 2
         : t.function == FunctionType::Range       ? 4
                                                   : 0;
}
inline bool HasEqualBins(const Transformation& t) { return t.binning == Binning::Bucket; }
inline bool HasCutPoints(const Transformation& t) { return t.HasBins() && !HasEqualBins(t); }

// `hasAllDigits` means that bounds are written without rounding.
void AddTransformLogic(const TransformPlan& plan, bool hasAllDigits, ProgramLines& text);

}  // namespace zolt
