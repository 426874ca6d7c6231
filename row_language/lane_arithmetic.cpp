/*
 * Computes on whole arrays of lanes, four numbers at a time. The arithmetic functions pass their
 * operator to ForAll and may leave infinities and NaNs, which a later MakeFinite turns into
 * missing values. IsAnyPast instead reduces the lanes to one answer, so it must not look past
 * `count` and tests the last few one by one.
 */
#include "row_language/lane_arithmetic.h"

#include <cfloat>
#include <cstring>

#include "host/api/clones.h"

namespace zolt::programs {
namespace {

// Fits into the widest vector registers.
using Numbers [[gnu::vector_size(4 * sizeof(double))]] = double;
static_assert(kLaneGroup % 4 == 0);

// A count of 5 computes 8 lanes, so the arrays must extend to a multiple of four. Both operands
// are loaded before the result is stored, which is why `result` may be `x` or `y`.
template <typename Operation>
inline void ForAll(const double* x, const double* y, std::size_t count, double* result, Operation operation) {
  for (std::size_t i = 0; i < count; i += 4) {
    Numbers a, b;
    std::memcpy(&a, x + i, sizeof a);
    std::memcpy(&b, y + i, sizeof b);
    operation(a, b);
    std::memcpy(result + i, &a, sizeof a);
  }
}

}  // namespace

ZOLT_CLONES void AddLanes(const double* x, const double* y, std::size_t count, double* result) {
  ForAll(x, y, count, result, [](Numbers& a, const Numbers& b) { a += b; });
}
ZOLT_CLONES void SubtractLanes(const double* x, const double* y, std::size_t count, double* result) {
  ForAll(x, y, count, result, [](Numbers& a, const Numbers& b) { a -= b; });
}
ZOLT_CLONES void MultiplyLanes(const double* x, const double* y, std::size_t count, double* result) {
  ForAll(x, y, count, result, [](Numbers& a, const Numbers& b) { a *= b; });
}
ZOLT_CLONES void DivideLanes(const double* x, const double* y, std::size_t count, double* result) {
  ForAll(x, y, count, result, [](Numbers& a, const Numbers& b) { a /= b; });
}

ZOLT_CLONES void MakeFinite(double* numbers, std::size_t count) {
  constexpr Numbers kLargest{DBL_MAX, DBL_MAX, DBL_MAX, DBL_MAX},
      kNothing{kMissing, kMissing, kMissing, kMissing};
  for (std::size_t i = 0; i < count; i += 4) {
    Numbers found;
    std::memcpy(&found, numbers + i, sizeof found);
    // NaNs fail both comparisons and infinities one of them, so both become missing.
    found = found <= kLargest && found >= -kLargest ? found : kNothing;
    std::memcpy(numbers + i, &found, sizeof found);
  }
}

ZOLT_CLONES bool IsAnyPast(const double* counters, const double* last, const double* steps,
                           std::size_t count) {
  constexpr Numbers kZero{};
  using Marks = decltype(kZero < kZero);
  Marks areWithin = kZero <= kZero;
  const std::size_t whole = count / 4 * 4;
  for (std::size_t i = 0; i < whole; i += 4) {
    Numbers counter, end, step;
    std::memcpy(&counter, counters + i, sizeof counter);
    std::memcpy(&end, last + i, sizeof end);
    std::memcpy(&step, steps + i, sizeof step);
    // A step of zero counts as forward. With a missing step neither side holds, and the lane
    // counts as past.
    areWithin &= ((step >= kZero) & (counter <= end)) | ((step < kZero) & (counter >= end));
  }
  bool isAny = !(areWithin[0] & areWithin[1] & areWithin[2] & areWithin[3]);
  for (std::size_t i = whole; i < count; ++i) isAny |= operations::IsPast(counters[i], last[i], steps[i]);
  return isAny;
}

}  // namespace zolt::programs
