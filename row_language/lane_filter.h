// SIMD filters that select the lanes for which a comparison holds, where most clauses spend their time.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "row_language/code.h"

namespace zolt::programs {

// Chosen so that the rows and registers of a batch fit into the L1 cache.
inline constexpr std::size_t kMostLanes = 256;
inline constexpr std::size_t kFilterGroup = 8;

// One mark per lane, 0 or 1. Marks behind the last lane must be 0.
using LaneMarks = std::array<std::uint8_t, kMostLanes + kFilterGroup>;

// Clears the marks of lanes for which the comparison with `limit` doesn't give `sense`, and returns the
// number of marks left. `limit` must not be missing.
std::size_t KeepMarks(Opcode comparison, bool sense, const double* values, double limit, std::size_t count,
                      LaneMarks& marks);

// These write lane numbers, starting from `first` or 0, and return how many. Up to kFilterGroup further
// elements of `lanes` are overwritten.
std::size_t ListMarked(const LaneMarks& marks, std::size_t count, std::size_t first, std::uint16_t* lanes);
// Lanes whose values equal `wanted`.
std::size_t FilterLanes(const std::int32_t* values, std::int32_t wanted, std::size_t count,
                        std::uint16_t* lanes);

std::int32_t LowestOf(const std::int32_t* values, std::size_t count);

}  // namespace zolt::programs
