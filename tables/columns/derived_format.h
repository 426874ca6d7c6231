// Formats of numbers that are derived from a column: the maximum of dates is a date, their count isn't.
#pragma once

#include <cstdint>
#include <span>

#include "runtime/varlist/varlist.h"

namespace zolt {

enum class ValueRelation : std::uint8_t {
  None,     // counts, sums, distances: not comparable with the values
  Between,  // means, percentiles, predictions: between two values
  Value,    // a value of the column, or a substitute for a missing one
};

// Creates an unnamed column for derived numbers. It has the format of its source, if there is one and it
// suits the derived numbers.
qjVar DerivedNumberColumn(const qjVar* source, ValueRelation valueRelation);
// The same for numbers from several columns, which must all have the same format.
qjVar DerivedNumberColumn(std::span<const qjVar* const> sources, ValueRelation valueRelation);

}  // namespace zolt
