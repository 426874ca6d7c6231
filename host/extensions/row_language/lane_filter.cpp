/*
 * Lists the lanes whose values pass a comparison, without a branch for each lane. Every
 * FilterLanes first writes marks for all lanes. Two of them then let Collect turn 8 marks at a
 * time into lanes with the table kPlaces, while the one with `live` thins out a list that the
 * caller has already. The marks have a fixed size, so `count` must not exceed kMostLanes.
 */
#include "host/extensions/row_language/lane_filter.h"

#include <array>
#include <cstring>

#include "host/api/clones.h"

namespace zolt::programs {
namespace {

// For each set of 8 bits the places of those that are 1.
struct Places {
  std::array<std::uint16_t, kFilterGroup> places;
  std::uint16_t count;
};
// The bits 18 = 2 + 16 give the places 1 and 4 and the count 2; the unused places stay 0.
constexpr auto kPlaces = [] {
  std::array<Places, 256> table{};
  for (std::size_t bits = 0; bits < table.size(); ++bits) {
    for (std::uint16_t place = 0; place < kFilterGroup; ++place) {
      if (bits >> place & 1) table[bits].places[table[bits].count++] = place;
    }
  }
  return table;
}();

// A mark a lane, 0 or 1. Those of the last group that belong to no lane must be 0.
using Marks = std::array<std::uint8_t, kMostLanes + kFilterGroup>;

template <typename Value, typename Test>
inline void Mark(const Value* values, std::size_t count, std::uint8_t* marks, Test test) {
  for (std::size_t i = 0; i < count; ++i) marks[i] = test(values[i]);
}

// Missing values fail these as NaNs do, and rightly: they are less than any number.
ZOLT_CLONES
void MarkValues(Opcode comparison, const double* values, double limit, std::size_t count,
                std::uint8_t* marks) {
  if (comparison == Opcode::IsGreater) {
    Mark(values, count, marks, [limit](double x) { return x > limit; });
  } else if (comparison == Opcode::IsGreaterOrEqual) {
    Mark(values, count, marks, [limit](double x) { return x >= limit; });
  } else {
    Mark(values, count, marks, [limit](double x) { return x == limit; });
  }
}

ZOLT_CLONES
void MarkValues(const std::int32_t* values, std::int32_t wanted, std::size_t count, std::uint8_t* marks) {
  Mark(values, count, marks, [wanted](std::int32_t value) { return value == wanted; });
}

// The product moves the mark in byte k to bit 56 + k without carries, provided that marks are 0 or
// 1 and memory is little-endian. The marks 0 1 0 0 1 0 0 0 give 18.
std::size_t BitsOf(const std::uint8_t* marks) {
  std::uint64_t bytes;
  std::memcpy(&bytes, marks, sizeof bytes);
  return bytes * 0x0102040810204080 >> 56;
}

std::size_t Collect(const Marks& marks, std::size_t count, std::uint16_t* lanes) {
  std::size_t found = 0;
  for (std::size_t lane = 0; lane < count; lane += kFilterGroup) {
    const Places& group = kPlaces[BitsOf(&marks[lane])];
    // Copies all 8 places but moves on by the count only. At lane 8 the bits 18 write 9, 12 and
    // six times 8, which the next group overwrites.
    for (std::size_t i = 0; i < kFilterGroup; ++i) {
      lanes[found + i] = static_cast<std::uint16_t>(lane + group.places[i]);
    }
    found += group.count;
  }
  return found;
}

void MarkLanes(Opcode comparison, bool sense, const double* values, double limit, std::size_t count,
               Marks& marks) {
  // Turned round so that missing values pass as less. For `IsLess` 5 the values 3, 5 and missing
  // get 0, 1, 0 from `>=`, and 1, 0, 1 once flipped.
  switch (comparison) {
    case Opcode::IsLess: comparison = Opcode::IsGreaterOrEqual, sense = !sense; break;
    case Opcode::IsLessOrEqual: comparison = Opcode::IsGreater, sense = !sense; break;
    case Opcode::IsUnequal: comparison = Opcode::IsEqual, sense = !sense; break;
    default: break;
  }
  MarkValues(comparison, values, limit, count, marks.data());
  if (!sense) {
    for (std::size_t i = 0; i < count; ++i) marks[i] ^= 1;
  }
}

}  // namespace

std::size_t FilterLanes(Opcode comparison, bool sense, const double* values, double limit, std::size_t count,
                        std::uint16_t* lanes) {
  Marks marks;
  MarkLanes(comparison, sense, values, limit, count, marks);
  // With a count of 10 the second group reaches lane 15, and marks left over there would list
  // lanes that don't exist.
  std::memset(&marks[count], 0, kFilterGroup);
  return Collect(marks, count, lanes);
}

std::size_t FilterLanes(Opcode comparison, bool sense, const double* values, double limit, std::size_t count,
                        std::uint16_t* lanes, std::size_t live) {
  Marks marks;
  MarkLanes(comparison, sense, values, limit, count, marks);
  std::size_t found = 0;
  for (std::size_t i = 0; i < live; ++i) {
    const std::uint16_t lane = lanes[i];
    // Written in any case, but kept only if the mark moves `found` on. As `found` never passes
    // `i`, no unread lane is lost.
    lanes[found] = lane;
    found += marks[lane];
  }
  return found;
}

std::size_t FilterLanes(const std::int32_t* values, std::int32_t wanted, std::size_t count,
                        std::uint16_t* lanes) {
  Marks marks;
  MarkValues(values, wanted, count, marks.data());
  std::memset(&marks[count], 0, kFilterGroup);
  return Collect(marks, count, lanes);
}

}  // namespace zolt::programs
