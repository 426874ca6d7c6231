// Sweeps the columns of a linear model with a class variable of many levels. Each row belongs to one level,
// so the block of their cross-products is diagonal; eliminating them first leaves a small matrix (Schur
// complement). The same applies to slopes per level, which overlap only with their own level.
#pragma once

#include <cstdint>
#include <map>
#include <span>
#include <string>
#include <vector>

#include "numeric/linear/least_squares.h"

namespace zolt {

// Coefficients of levels for dependent columns of other levels, which have no element in the matrix.
using LevelCoefficients = std::map<std::int32_t, std::vector<double>>;

// The result in the fit's matrix and in `flags` is the same as if a SweepObject swept one wanted range after
// the other. Returns false without changes if no levels are apart or too few of them can be eliminated.
bool SweepAroundClass(LinearFit& fit, std::span<const ColumnRange> wanted, std::string& flags,
                      LevelCoefficients& ofLevels, int threads);

}  // namespace zolt
