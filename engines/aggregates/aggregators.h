// The statistics that clients can ask for of each group, by the bits under which they know them.
#pragma once

#include <cstdint>
#include <span>

#include "host/api/text.h"
#include "tables/columns/kinship.h"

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

struct Aggregator {
  // What has to be kept of the values.
  enum Needs : std::uint8_t { Sums, Moments, Values, Edge, Share };

  std::uint32_t code;
  Needs needs;
  bool ofNumbers;    // others are for texts, too
  Kinship kinship;   // of what it gives to the values
  TextView name;     // for people who read messages
  TextView heading;  // of a column in a result table
  TextView label;    // there
  TextView ending;   // of a column's name in a new table

  bool GivesValue() const { return kinship == Kinship::Value; }
};

// Null for what isn't one of them.
const Aggregator* FindAggregator(std::uint32_t code);
// Other actions know the same statistics by the same bits.
Kinship KinshipOf(std::int32_t statistic);

// Those that need sums alone, in the order in which they stand side by side.
std::span<const std::uint32_t> SumsInOrder();

}  // namespace zolt
