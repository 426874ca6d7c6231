// Tests of the effects of a linear model: whether its columns could do without those of one effect.
//
// A hypothesis consists of functions of the parameters that can be estimated, that leave all effects alone
// but the tested one and those that contain it, and that are orthogonal to the functions of the latter alone.
// For balanced and unbalanced data alike it asks the same question, known as that of type III.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "numeric/linear/least_squares.h"

namespace zolt {

// How an effect stands to the tested one.
enum class Standing { Tested, Contains, Other };

struct TestedEffect {
  ColumnRange columns;
  Standing standing;
};

struct Hypothesis {
  std::vector<std::int32_t> columns;      // that have weights in it
  std::vector<std::vector<double>> rows;  // their weights in each function
};

// `effects` are those of the model. Without rows nothing of the effect can be tested.
Hypothesis TypeIIIHypothesis(const LinearFit& fit, std::span<const TestedEffect> effects);

// That all functions of a hypothesis are 0. Multiplied with the inverse of the variance of the errors the sum
// of squares has a chi-square distribution.
struct HypothesisTest {
  double df = 0;  // of the functions that can be told apart
  double ss = 0;  // missing without them; .I when they are surely not 0 but have no variance
};
HypothesisTest TestHypothesis(const LinearFit& fit, const Hypothesis& hypothesis);

}  // namespace zolt
