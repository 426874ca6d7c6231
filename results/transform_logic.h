// The loops of programs that transform rows. They go through arrays, transformation by transformation and
// column by column, with running counters: one text serves any number of columns.
#pragma once

#include "engines/transform/plan.h"
#include "results/program_lines.h"

namespace zolt {

// Which arrays there are. Arguments of functions are those of a transformation, of each column, or none.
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

// `hasAllDigits`: bounds are written so that they are the same numbers when they are read.
void AddTransformLogic(const TransformPlan& plan, bool hasAllDigits, ProgramLines& text);

}  // namespace zolt
