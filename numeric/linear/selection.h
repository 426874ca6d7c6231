// Backward elimination: takes effects out of a model one by one, the least significant first, until all that
// are left are significant.
#pragma once

#include <cstddef>
#include <limits>
#include <span>
#include <vector>

#include "numeric/linear/precise_fit.h"

namespace zolt {

struct SelectableEffect {
  ColumnRange columns;
  bool mayGo = true;
  std::vector<std::size_t> heldBy{};  // effects that have to go before it
};

// The logarithm of the p-value of an effect whose loss adds `ss` to the error sum of squares and takes `df`
// columns from the model; missing when it can't be told, so that the effect stays.
using DropTest = double (*)(double ss, double df, double errorSS, double errorDF);
double LogPOfF(double ss, double df, double errorSS, double errorDF);
double LogPOfChiSquare(double ss, double df, double errorSS, double errorDF);

// Which effects stay. Those that explain nothing beside the others go first of all, and then `most` others at
// most.
std::vector<char> SelectEffects(const LeastSquaresProblem& problem, std::span<const SelectableEffect> effects,
                                double observations, double stayLevel, DropTest test = LogPOfF,
                                std::size_t most = std::numeric_limits<std::size_t>::max());
std::vector<char> SelectEffects(const PreciseProblem& problem, std::span<const SelectableEffect> effects,
                                double observations, double stayLevel, DropTest test = LogPOfF,
                                std::size_t most = std::numeric_limits<std::size_t>::max());

}  // namespace zolt
