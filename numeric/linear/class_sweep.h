// Sweeps the columns of a linear model around a class of many levels. A row has one of them, so their
// cross-products are 0 but on the diagonal, and what is left when they are eliminated first is a small
// matrix. The same holds for slopes of the levels, which only meet their own one.
#pragma once

#include <cstdint>
#include <map>
#include <span>
#include <string>
#include <vector>

#include "numeric/linear/least_squares.h"

namespace zolt {

// What other levels have in those that they explain, for which a matrix has no element when they are apart.
using LevelShares = std::map<std::int32_t, std::vector<double>>;

// Leaves in the cross-products of columns and response, which are the matrix of the fit, and in the flags
// what a SweepObject leaves that sweeps one wanted range after the other. False, with nothing changed, where
// no levels are apart or too few of them can be eliminated.
bool SweepAroundClass(LinearFit& fit, std::span<const ColumnRange> wanted, std::string& flags,
                      LevelShares& ofLevels, int threads);

}  // namespace zolt
