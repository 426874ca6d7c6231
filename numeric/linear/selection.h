// Backward elimination: removes effects from a model one by one, the least significant first, until all
// remaining ones are significant.
#pragma once

#include <cstddef>
#include <limits>
#include <span>
#include <vector>

#include "numeric/linear/precise_fit.h"

namespace zolt {

// An effect of the full model.
struct SelectableEffect {
  ColumnRange columns;
  bool isRemovable = true;
  std::vector<std::size_t> removedAfter{};  // effects that must be removed before
};

// The log p-value of an effect whose removal increases the error sum of squares by `ss` and removes `df`
// columns; missing if undefined, so that the effect remains.
using DropTest = double (*)(double ss, double df, double errorSS, double errorDF);
double LogPOfF(double ss, double df, double errorSS, double errorDF);
double LogPOfChiSquare(double ss, double df, double errorSS, double errorDF);

// Returns which effects remain. Removes effects that depend linearly on others first, then up to `most`
// further ones.
std::vector<char> SelectEffects(const LeastSquaresProblem& problem, std::span<const SelectableEffect> effects,
                                double observations, double stayLevel, DropTest test = LogPOfF,
                                std::size_t most = std::numeric_limits<std::size_t>::max());
std::vector<char> SelectEffects(const PreciseProblem& problem, std::span<const SelectableEffect> effects,
                                double observations, double stayLevel, DropTest test = LogPOfF,
                                std::size_t most = std::numeric_limits<std::size_t>::max());

}  // namespace zolt
