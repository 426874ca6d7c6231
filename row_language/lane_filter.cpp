/*
 * Filters lanes by comparisons without branching on each lane. Tests write a mark of 0 or 1 per
 * lane, KeepMarks combines them with earlier marks and counts what is left, and ListMarked turns
 * marks into lane numbers through a table. Marks are handled in groups of eight, so those between
 * `count` and the end of its last group must be 0; FilterLanes clears them itself, whereas
 * KeepMarks relies on its caller.
 */
#include "row_language/lane_filter.h"

#include <array>
#include <cstring>
#include <limits>

#include "host/api/clones.h"

namespace zolt::programs {
namespace {

// For each value of a byte, the positions of its 1 bits.
struct alignas(32) Places {
  std::array<std::uint16_t, kFilterGroup> places;
  std::uint16_t count;
};
// For bits = 5, `places` begins with 0 and 2 and `count` is 2. The remaining places stay 0.
constexpr auto kPlaces = [] {
  std::array<Places, 256> table{};
  for (std::size_t bits = 0; bits < table.size(); ++bits) {
    for (std::uint16_t place = 0; place < kFilterGroup; ++place) {
      if (bits >> place & 1) table[bits].places[table[bits].count++] = place;
    }
  }
  return table;
}();

template <typename Value, typename Test>
inline void Mark(const Value* values, std::size_t count, std::uint8_t* marks, Test test) {
  for (std::size_t i = 0; i < count; ++i) marks[i] = test(values[i]);
}

// NaNs, and thus missing values, fail these comparisons, which is correct as missing values are less than any
// number.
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

// Combines eight marks at a time. A byte of the sums can't overflow, as there are fewer than 256 groups.
static_assert(kMostLanes / kFilterGroup < 256);
ZOLT_CLONES
std::uint64_t Join(const std::uint8_t* others, bool areOpposite, std::size_t count, std::uint8_t* marks) {
  const std::uint64_t flip = areOpposite ? 0x0101010101010101 : 0;
  std::uint64_t sums = 0;
  for (std::size_t lane = 0; lane < count; lane += kFilterGroup) {
    std::uint64_t both, other;
    std::memcpy(&both, marks + lane, sizeof both);
    std::memcpy(&other, others + lane, sizeof other);
    both &= other ^ flip;
    std::memcpy(marks + lane, &both, sizeof both);
    // Each byte counts the marks at one position of the groups; KeepMarks adds up the eight bytes.
    sums += both;
  }
  return sums;
}

std::size_t BitsOf(const std::uint8_t* marks) {
  std::uint64_t bytes;
  std::memcpy(&bytes, marks, sizeof bytes);
  // Moves the lowest bit of byte i to bit 56 + i, so marks 1, 0, 1 followed by zeros give 5. Marks
  // other than 0 and 1 would spill into other bits.
  return bytes * 0x0102040810204080 >> 56;
}

}  // namespace

std::size_t KeepMarks(Opcode comparison, bool sense, const double* values, double limit, std::size_t count,
                      LaneMarks& marks) {
  // These tests become negated opposites, so that missing values pass them: a missing x fails x >=
  // 5, and the flipped result keeps it for x < 5.
  switch (comparison) {
    case Opcode::IsLess: comparison = Opcode::IsGreaterOrEqual, sense = !sense; break;
    case Opcode::IsLessOrEqual: comparison = Opcode::IsGreater, sense = !sense; break;
    case Opcode::IsUnequal: comparison = Opcode::IsEqual, sense = !sense; break;
    default: break;
  }
  LaneMarks found;
  MarkValues(comparison, values, limit, count, found.data());
  std::size_t kept = 0;
  for (std::uint64_t sums = Join(found.data(), !sense, count, marks.data()); sums; sums >>= 8)
    kept += sums & 0xFF;
  return kept;
}

std::size_t ListMarked(const LaneMarks& marks, std::size_t count, std::size_t first, std::uint16_t* lanes) {
  std::size_t found = 0;
  for (std::size_t lane = 0; lane < count; lane += kFilterGroup) {
    const Places& group = kPlaces[BitsOf(&marks[lane])];
    auto places = group.places;
    for (std::uint16_t& place : places) place = static_cast<std::uint16_t>(first + lane + place);
    // Writes a whole group but advances by the marked ones, so the next group overwrites the rest.
    // `lanes` therefore needs room for `count` rounded up to a whole group. With first = 100,
    // marks at 9 and 11 give 109 and 111.
    std::memcpy(&lanes[found], places.data(), sizeof places);
    found += group.count;
  }
  return found;
}

// Without values, the result is the largest std::int32_t.
ZOLT_CLONES std::int32_t LowestOf(const std::int32_t* values, std::size_t count) {
  std::int32_t lowest = std::numeric_limits<std::int32_t>::max();
  // In a form that is vectorized.
  for (std::size_t i = 0; i < count; ++i) lowest = values[i] < lowest ? values[i] : lowest;
  return lowest;
}

std::size_t FilterLanes(const std::int32_t* values, std::int32_t wanted, std::size_t count,
                        std::uint16_t* lanes) {
  LaneMarks marks;
  MarkValues(values, wanted, count, marks.data());
  std::memset(&marks[count], 0, kFilterGroup);
  return ListMarked(marks, count, 0, lanes);
}

}  // namespace zolt::programs
