// Tests of effects where columns nearly explain each other. There a small share may matter as much as a large
// one, so that nothing is told by shares: columns are freed from each other in the order that each test
// needs.
#pragma once

#include <optional>
#include <span>

#include "numeric/linear/effect_tests.h"
#include "numeric/linear/precise_fit.h"

namespace zolt {

// As TestHypothesis finds it for a TypeIIIHypothesis. Nothing for more columns than can be worked out in a
// moment, or when their rank isn't that of the fit, which has given up what numbers nearly explain.
std::optional<HypothesisTest> TestPrecisely(const PreciseProblem& problem,
                                            std::span<const TestedEffect> effects, std::int32_t rank);

}  // namespace zolt
