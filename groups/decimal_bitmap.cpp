/*
 * Marks each number that becomes a whole number below 2^23 when multiplied by a power of ten as
 * one bit, and hands the others back to the caller. Mark settles the shared power on first use
 * through ChoosePower, then FindPlaces turns the values into bit positions. As all threads use
 * that one power, equal bits mean equal numbers, and AddTo can join the bitmaps with OR.
 */
#include "groups/decimal_bitmap.h"

#include <algorithm>
#include <cstring>

#include "host/api/clones.h"
#include "scan/row_reader.h"

namespace zolt {
namespace {

constexpr std::int32_t kMostPlaces = 1 << 23;  // their bits fit the L2 cache
constexpr std::int32_t kNoPlace = -1;

// Converts numbers to integers times 1/`power`, or kNoPlace. Returns the largest integer.
ZOLT_CLONES std::int32_t FindPlaces(const double* numbers, std::size_t count, double power,
                                    std::int32_t* places) {
  for (std::size_t i = 0; i < count; ++i) {
    const double whole = numbers[i] * power + 0.5;
    // Large numbers and NaN fail this comparison, negative ones the next, so the cast stays in
    // range. They become 0, which the division below refuses unless the number is zero.
    const double below = whole < kMostPlaces ? whole : 0;
    const auto place = static_cast<std::int32_t>(below >= 0.5 ? below : 0);
    // With power 100, 12.34 gives 1234, which divides back to 12.34; 12.343 gives 1234 too, but is
    // refused.
    places[i] = place / power == numbers[i] ? place : kNoPlace;
  }
  std::int32_t last = kNoPlace;
  for (std::size_t i = 0; i < count; ++i) last = std::max(last, places[i]);
  return last;
}

}  // namespace

double DecimalBitmap::ChoosePower(std::span<const double> numbers) const {
  constexpr std::size_t kRare = 8;  // accepts a power if at most one in so many numbers doesn't fit
  std::int32_t places[SelectedRows::kMost];
  double chosen = -1;
  // The powers descend, so the smallest suitable one remains, which needs the fewest bits.
  for (const double each : {10'000.0, 1'000.0, 100.0, 10.0, 1.0}) {
    (void)FindPlaces(numbers.data(), numbers.size(), each, places);
    const auto missed = std::count(places, places + numbers.size(), kNoPlace);
    if (static_cast<std::size_t>(missed) * kRare <= numbers.size()) chosen = each;
  }
  double before = 0;
  // If another thread was first, the exchange fails and loads that thread's power into `before`.
  return power->compare_exchange_strong(before, chosen) ? chosen : before;
}

std::span<DecimalBitmap::Key> DecimalBitmap::Mark(std::span<Key> numbers) {
  if (!power || numbers.empty()) return numbers;
  double values[SelectedRows::kMost], by = power->load(std::memory_order_relaxed);
  if (by < 0) return numbers;
  std::memcpy(values, numbers.data(), numbers.size_bytes());
  if (by == 0) by = ChoosePower({values, numbers.size()});
  if (by < 0) return numbers;

  std::int32_t places[SelectedRows::kMost];
  // The largest place decides: -1 (none) needs 0 words, 63 needs 1, and 64 needs 2.
  const auto words = static_cast<std::size_t>(FindPlaces(values, numbers.size(), by, places) + 64) / 64;
  if (words > marks.size()) {
    CheckCapacity(marks, words);
    marks.resize(words);
  }
  std::size_t count = 0;
  for (std::size_t i = 0; i < numbers.size(); ++i) {
    if (places[i] == kNoPlace) {
      // `count` never exceeds `i`, so no number is overwritten before it is read.
      numbers[count++] = numbers[i];
    } else {
      marks[static_cast<std::size_t>(places[i]) / 64] |= std::uint64_t{1} << places[i] % 64;
    }
  }
  return numbers.first(count);
}

void DecimalBitmap::AddTo(std::vector<std::uint64_t>& all) const {
  if (all.size() < marks.size()) all.resize(marks.size());
  for (std::size_t i = 0; i < marks.size(); ++i) all[i] |= marks[i];
}

}  // namespace zolt
