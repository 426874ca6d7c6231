// Tests of effects for nearly dependent columns. There a small coefficient may be as significant as a large
// one, so coefficients can't be used; instead, columns are orthogonalized in the order that each test
// requires.
#pragma once

#include <optional>
#include <span>

#include "numeric/linear/effect_tests.h"
#include "numeric/linear/precise_fit.h"

namespace zolt {

// The same result as TestHypothesis for a TypeIIIHypothesis. Empty if there are too many columns for this
// method, or if their rank differs from that of the fit, which has dropped nearly dependent columns.
std::optional<HypothesisTest> TestPrecisely(const PreciseProblem& problem,
                                            std::span<const TestedEffect> effects, std::int32_t rank);

}  // namespace zolt
