#include "numeric/statistics/summary_stats.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <numeric>

#include "host/api/clones.h"
#include "host/api/missing.h"
#include "numeric/precision.h"

namespace zolt {
namespace {

// A vector register of four values.
constexpr std::size_t kLanes = 4;
using Lanes = double __attribute__((vector_size(kLanes * sizeof(double))));
using Marks = std::int64_t __attribute__((vector_size(kLanes * sizeof(double))));

// Statistics of every fourth value in each lane of the registers.
struct LaneSums {
  Marks n{};
  Lanes min = Lanes{} + std::numeric_limits<double>::infinity();
  Lanes max = Lanes{} - std::numeric_limits<double>::infinity();
  Lanes sum{};
  Lanes sumDev{};
  Lanes sumSqDev{};

  // If values are assumed to be present, a missing one makes `sumDev` a NaN.
  template <bool kArePresent>
  __attribute__((always_inline)) void Add(const double* values, double shift) {
    Lanes x;
    std::memcpy(&x, values, sizeof x);
    const Marks isPresent = kArePresent ? Marks{} - 1 : x == x;
    n -= isPresent;  // which is -1
    min = x < min ? x : min;
    max = x > max ? x : max;
    sum += isPresent ? x : Lanes{};
    const Lanes dev = isPresent ? x - shift : Lanes{};
    sumDev += dev;
    sumSqDev += dev * dev;
  }
  bool HasNaN() const {
    const Marks areNaNs = sumDev != sumDev;
    return (areNaNs[0] | areNaNs[1] | areNaNs[2] | areNaNs[3]) != 0;
  }
  void Merge(const LaneSums& other) {
    n += other.n;
    min = other.min < min ? other.min : min;
    max = other.max > max ? other.max : max;
    sum += other.sum;
    sumDev += other.sumDev;
    sumSqDev += other.sumSqDev;
  }
};

// Sums of deviations from another reference value.
struct Deviations {
  double sum, squares;
};
inline Deviations DeviationsFrom(double value, const SummaryStats& stats) {
  const double delta = stats.shift - value;
  return {stats.sumDev + stats.n * delta, stats.sumSqDev + delta * (2 * stats.sumDev + stats.n * delta)};
}

// If the sum has exceeded the range of doubles, any value close to the mean suffices.
inline double CentreOf(const SummaryStats& stats, const SummaryStats& other, double sum, double n) {
  if (!std::isfinite(sum)) [[unlikely]]
    return std::midpoint(stats.shift, other.shift);
  return n > 0 ? sum / n : stats.shift;  // weights may sum up to 0
}

// Inlined so that the sums can stay in registers.
__attribute__((always_inline)) inline void Join(const SummaryStats& other, SummaryStats& stats) {
  stats.nMiss += other.nMiss;
  // Weighted values may count as none, and texts have no range.
  if (other.n == 0 && other.min > other.max) return;
  if (stats.min > stats.max) stats.min = other.min, stats.max = other.max, stats.shift = other.shift;
  const double n = stats.n + other.n, sum = stats.sum + other.sum;
  const double centre = CentreOf(stats, other, sum, n);
  const Deviations mine = DeviationsFrom(centre, stats), others = DeviationsFrom(centre, other);
  stats.n = n;
  stats.min = std::min(stats.min, other.min);
  stats.max = std::max(stats.max, other.max);
  stats.sum = sum;
  stats.shift = centre;
  stats.sumDev = mine.sum + others.sum;
  stats.sumSqDev = mine.squares + others.squares;
}

// Adds an even number of vectors and returns the number of values added.
template <bool kArePresent>
__attribute__((always_inline)) inline std::size_t AddPairs(std::span<const double> values, double shift,
                                                           LaneSums& even, LaneSums& odd) {
  std::size_t i = 0;
  for (; i + 2 * kLanes <= values.size(); i += 2 * kLanes) {
    even.Add<kArePresent>(values.data() + i, shift);
    odd.Add<kArePresent>(values.data() + i + kLanes, shift);
  }
  return i;
}

// `values` contains at least one that isn't missing, the first of which is `first`.
ZOLT_CLONES void AddUp(std::span<const double> values, double first, SummaryStats& stats) {
  constexpr std::size_t kStep = 2 * kLanes;
  SummaryStats added;
  added.min = added.max = first;
  added.shift = stats.n == 0 ? first : stats.shift;
  LaneSums even, odd;
  std::size_t i = 0;
  // Most columns have no missing values.
  if (stats.nMiss == 0) i = AddPairs<true>(values, added.shift, even, odd);
  if (stats.nMiss != 0 || even.HasNaN() || odd.HasNaN()) {
    even = odd = {};
    i = AddPairs<false>(values, added.shift, even, odd);
  }
  if (i < values.size()) {
    double rest[kStep];
    for (std::size_t k = 0; k < kStep; ++k) rest[k] = i + k < values.size() ? values[i + k] : kMissing;
    even.Add<false>(rest, added.shift);
    odd.Add<false>(rest + kLanes, added.shift);
  }
  even.Merge(odd);
  for (std::size_t lane = 0; lane < kLanes; ++lane) {
    added.n += static_cast<double>(even.n[lane]);
    added.min = std::min(added.min, even.min[lane]);
    added.max = std::max(added.max, even.max[lane]);
    added.sum += even.sum[lane];
    added.sumDev += even.sumDev[lane];
    added.sumSqDev += even.sumSqDev[lane];
  }
  added.nMiss = static_cast<double>(values.size()) - added.n;
  Join(added, stats);
}

}  // namespace

void SummaryStats::Add(std::span<const double> values) {
  const auto first = std::find_if_not(values.begin(), values.end(), IsMissing);
  if (first == values.end()) {
    nMiss += static_cast<double>(values.size());
  } else {
    AddUp(values, *first, *this);
  }
}

static_assert(offsetof(SummaryStats, sumSqDev) == 3 * sizeof(double));  // Add updates the first four together

ZOLT_CLONES void SummaryStats::AddEach(std::span<const double> values, const std::uint32_t* places,
                                       SummaryStats* stats, std::size_t step) {
  for (std::size_t i = 0; i < values.size(); ++i) {
    if (places[i] != kNoPlace) stats[places[i] * step].Add(values[i]);
  }
}

void SummaryStats::Merge(const SummaryStats& other) { Join(other, *this); }

namespace {

// Deviations preserve digits that the sum has lost. But they are rounded: an error instead of 0 would result
// in a coefficient of variation. And relative to a distant first value they exceed the range of doubles
// earlier.
double MeanOf(const SummaryStats& stats) {
  if (stats.sum == 0) return 0;
  const double mean = stats.shift + stats.sumDev / stats.n;
  return std::isfinite(mean) ? mean : stats.sum / stats.n;
}

}  // namespace

SimpleStats FinishSimpleStats(const SummaryStats& stats) {
  SimpleStats result;
  std::fill_n(&result.n, sizeof result / sizeof(double), kMissing);
  const double n = result.n = stats.n;
  result.nMiss = stats.nMiss;
  if (n == 0) return result;

  // 0 and -0 are equal, and which one is the minimum depends on the distribution of the rows: returns 0 for
  // both.
  const double min = stats.min + 0.0, max = stats.max + 0.0;
  const bool isConstant = min == max;
  const double mean = isConstant ? min : MeanOf(stats);
  const double spread = stats.sumSqDev - stats.sumDev * stats.sumDev / n;
  const double css = isConstant || spread < 0 ? 0 : spread;  // NaN if the squares have exceeded the range
  const double uss = css + stats.sum * mean;
  const auto known = [](double value) { return std::isfinite(value) ? value : kMissing; };
  result.min = known(min);
  result.max = known(max);
  result.mean = known(mean);
  result.sum = known(stats.sum);
  if (!std::isfinite(uss)) return result;
  result.uss = uss;
  result.css = css;
  if (n == 1) return result;

  result.var = css / (n - 1);
  result.std = std::sqrt(result.var);
  result.stdErr = result.std / std::sqrt(n);
  const double rounding = kRounding * std::max(std::abs(min), std::abs(max));  // smaller results count as 0
  if (std::abs(mean) > rounding) result.cv = result.std / mean * 100;
  if (result.stdErr > rounding) result.t = mean / result.stdErr;
  return result;
}

}  // namespace zolt
