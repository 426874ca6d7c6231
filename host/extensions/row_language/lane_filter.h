// Which lanes hold a value? Most clauses spend their time here.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "host/extensions/row_language/code.h"

namespace zolt::programs {

// Few enough for the rows and registers of a run to stay in the nearest cache.
inline constexpr std::size_t kMostLanes = 256;
inline constexpr std::size_t kFilterGroup = 8;

// A mark a lane, 0 or 1. Those of the last group that belong to no lane must be 0.
using LaneMarks = std::array<std::uint8_t, kMostLanes + kFilterGroup>;

// Takes their marks from the lanes for which the comparison with `limit`, which is not missing, doesn't give
// `sense`. Returns how many keep theirs.
std::size_t KeepMarks(Opcode comparison, bool sense, const double* values, double limit, std::size_t count,
                      LaneMarks& marks);

// These write lanes, counted from `first` or 0 on, and return their count. Up to kFilterGroup more elements
// of `lanes` are overwritten.
std::size_t ListMarked(const LaneMarks& marks, std::size_t count, std::size_t first, std::uint16_t* lanes);
// Those whose values are equal to `wanted`.
std::size_t FilterLanes(const std::int32_t* values, std::int32_t wanted, std::size_t count,
                        std::uint16_t* lanes);

std::int32_t LowestOf(const std::int32_t* values, std::size_t count);

}  // namespace zolt::programs
