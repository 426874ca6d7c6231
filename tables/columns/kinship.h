// Numbers that are found from the values of a column: the largest of its dates is a date, their number isn't.
#pragma once

#include <cstdint>
#include <span>

#include "runtime/varlist/varlist.h"

namespace zolt {

enum class Kinship : std::uint8_t {
  None,     // counts, sums, distances
  Between,  // means, percentiles, predictions: they may lie between two values
  Value,    // one of them, or what stands in for a missing one
};

// A new column for such numbers, still without a name. It has the format of its source, if there is one,
// where that tells as much of them as of the values.
qjVar NumberFrom(const qjVar* source, Kinship kinship);
// The same for those of several columns one below the other, which must all have that format.
qjVar NumberFrom(std::span<const qjVar* const> sources, Kinship kinship);

}  // namespace zolt
