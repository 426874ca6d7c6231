// Type III tests of the effects of a linear model.
//
// A hypothesis consists of estimable functions of the parameters that involve only the tested effect and
// those that contain it, and that are orthogonal to the functions of the latter effects. So it doesn't depend
// on whether the data are balanced.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "numeric/linear/least_squares.h"

namespace zolt {

// Relation of an effect to the tested one.
enum class EffectRelation { Tested, Contains, Other };

// The columns of an effect, and its relation to the tested one.
struct TestedEffect {
  ColumnRange columns;
  EffectRelation relation;
};

// Linear functions of the parameters that are 0 under the hypothesis.
struct Hypothesis {
  std::vector<std::int32_t> columns;      // columns with weights in the hypothesis
  std::vector<std::vector<double>> rows;  // weights of these columns in each function
};

// `effects` are all effects of the model. Without rows the effect isn't testable.
Hypothesis TypeIIIHypothesis(const LinearFit& fit, std::span<const TestedEffect> effects);

// The result of a test whether all functions of a hypothesis are 0. The sum of squares divided by the error
// variance has a chi-square distribution.
struct HypothesisTest {
  double df = 0;  // number of linearly independent functions
  double ss = 0;  // missing without functions; .I if they certainly differ from 0 but have no variance
};
HypothesisTest TestHypothesis(const LinearFit& fit, const Hypothesis& hypothesis);
// The same result for the TypeIIIHypothesis of an effect that no other contains, in less time and memory. It
// takes no rounding errors in the coefficients of dependent columns for something that they explain. Empty if
// another effect contains this one, or if it wouldn't be precise.
std::optional<HypothesisTest> TestUncontained(const LinearFit& fit, std::span<const TestedEffect> effects);

}  // namespace zolt
