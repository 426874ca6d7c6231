// Which lanes hold a value? Most clauses spend their time here.
#pragma once

#include <cstddef>
#include <cstdint>

#include "host/extensions/row_language/code.h"

namespace zolt::programs {

// Few enough for the rows and registers of a run to stay in the nearest cache.
inline constexpr std::size_t kMostLanes = 256;
inline constexpr std::size_t kFilterGroup = 8;

// These write the lanes, from 0 on, that answer the question and return their count. Up to kFilterGroup more
// elements of `lanes` are overwritten. There are at most kMostLanes values.

// For which does the comparison with `limit`, which is not missing, give `sense`?
std::size_t FilterLanes(Opcode comparison, bool sense, const double* values, double limit, std::size_t count,
                        std::uint16_t* lanes);
// The same of some lanes only: the first `live` in `lanes`.
std::size_t FilterLanes(Opcode comparison, bool sense, const double* values, double limit, std::size_t count,
                        std::uint16_t* lanes, std::size_t live);
// Which are equal to `wanted`?
std::size_t FilterLanes(const std::int32_t* values, std::int32_t wanted, std::size_t count,
                        std::uint16_t* lanes);

}  // namespace zolt::programs
