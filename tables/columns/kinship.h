// Formats of numbers that are derived from a column: the maximum of dates is a date, their count isn't.
#pragma once

#include <cstdint>
#include <span>

#include "runtime/varlist/varlist.h"

namespace zolt {

enum class Kinship : std::uint8_t {
  None,     // counts, sums, distances: not comparable with the values
  Between,  // means, percentiles, predictions: between two values
  Value,    // a value of the column, or a substitute for a missing one
};

// Creates an unnamed column for derived numbers. It has the format of its source, if there is one and it
// suits the derived numbers.
qjVar NumberFrom(const qjVar* source, Kinship kinship);
// The same for numbers from several columns, which must all have the same format.
qjVar NumberFrom(std::span<const qjVar* const> sources, Kinship kinship);

}  // namespace zolt
