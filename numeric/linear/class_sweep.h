// Sweeps the columns of a linear model around a class of many levels. A row has one of them, so their
// cross-products are 0 but on the diagonal, and what is left when they are eliminated first is a small
// matrix.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "numeric/linear/least_squares.h"

namespace zolt {

// Leaves in the packed cross-products of columns and response, and in the flags, what a SweepObject leaves
// that sweeps one wanted range after the other. False, with nothing changed, where no class is worth it.
bool SweepAroundClass(std::vector<double>& matrix, std::span<const ColumnRange> wanted, std::string& flags);

}  // namespace zolt
