// The statistics that clients can request for each group, identified by bits of a mask.
#pragma once

#include <cstdint>
#include <span>

#include "host/api/text.h"
#include "tables/columns/derived_format.h"

namespace zolt {

namespace aggregator {
inline constexpr std::uint32_t n = 0x1;
inline constexpr std::uint32_t nMiss = 0x2;
inline constexpr std::uint32_t nDistinct = 0x4;
inline constexpr std::uint32_t sum = 0x8;
inline constexpr std::uint32_t mean = 0x10;
inline constexpr std::uint32_t std = 0x20;
inline constexpr std::uint32_t stdErr = 0x40;
inline constexpr std::uint32_t var = 0x80;
inline constexpr std::uint32_t uss = 0x100;
inline constexpr std::uint32_t css = 0x200;
inline constexpr std::uint32_t q1 = 0x400;
inline constexpr std::uint32_t q2 = 0x800;
inline constexpr std::uint32_t q3 = 0x1000;
inline constexpr std::uint32_t t = 0x2000;
inline constexpr std::uint32_t prT = 0x4000;
inline constexpr std::uint32_t min = 0x8000;
inline constexpr std::uint32_t max = 0x10000;
inline constexpr std::uint32_t cv = 0x20000;
inline constexpr std::uint32_t last = 0x40000;
inline constexpr std::uint32_t lastNotEmpty = 0x80000;
inline constexpr std::uint32_t first = 0x100000;
inline constexpr std::uint32_t firstNotEmpty = 0x200000;
inline constexpr std::uint32_t percentile = 0x400000;
inline constexpr std::uint32_t kurtosis = 0x800000;
inline constexpr std::uint32_t skewness = 0x1000000;
inline constexpr std::uint32_t mode = 0x2000000;
inline constexpr std::uint32_t above = 0x4000000;  // percentages of the values
inline constexpr std::uint32_t below = 0x8000000;
inline constexpr std::uint32_t inRange = 0x10000000;
}  // namespace aggregator

// A statistic that clients can request: its code, its names and what must be stored to compute it.
struct Aggregator {
  // What must be stored of a group's values: sums, sums of powers, all values, the first or the last value,
  // or the numbers of all and of matching values.
  enum Needs : std::uint8_t { Sums, Moments, Values, Edge, Share };

  std::uint32_t code;
  Needs needs;
  bool ofNumbers;               // otherwise it also accepts texts
  ValueRelation valueRelation;  // how the result relates to the values
  TextView name;                // in messages
  TextView heading;             // of the column in a result table
  TextView label;               // of the same column
  TextView ending;              // suffix of the column's name in a new table

  bool GivesValue() const { return valueRelation == ValueRelation::Value; }
};

// Returns null for an unknown code.
const Aggregator* FindAggregator(std::uint32_t code);
// Other actions use the same bits for the same statistics.
ValueRelation ValueRelationOf(std::int32_t statistic);

// Statistics that need only sums, in the order in which results list them.
std::span<const std::uint32_t> SumsInOrder();

}  // namespace zolt
