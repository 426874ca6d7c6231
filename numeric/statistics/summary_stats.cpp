#include "numeric/statistics/summary_stats.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <cstring>

#include "host/api/clones.h"
#include "host/api/missing.h"
#include "numeric/precision.h"

namespace zolt {
namespace {

constexpr double kNoMean = kRounding;               // a smaller mean is 0
constexpr double kSmallestError = kRootOfRounding;  // a smaller standard error is 0

// Four values side by side.
constexpr std::size_t kLanes = 4;
using Lanes = double __attribute__((vector_size(kLanes * sizeof(double))));
using Marks = std::int64_t __attribute__((vector_size(kLanes * sizeof(double))));

struct LaneSums {
  Marks n{};
  Lanes min = Lanes{} + std::numeric_limits<double>::infinity();
  Lanes max = Lanes{} - std::numeric_limits<double>::infinity();
  Lanes sum{};
  Lanes sumDev{};
  Lanes sumSqDev{};

  __attribute__((always_inline)) void Add(const double* values, double shift) {
    Lanes x;
    std::memcpy(&x, values, sizeof x);
    const Marks isPresent = x == x;
    n -= isPresent;  // which is -1
    min = x < min ? x : min;
    max = x > max ? x : max;
    sum += isPresent ? x : Lanes{};
    const Lanes dev = isPresent ? x - shift : Lanes{};
    sumDev += dev;
    sumSqDev += dev * dev;
  }
};

// `stats` is fresh but for its shift, and for one of the values as its ends.
ZOLT_CLONES void AddUp(const double* values, std::size_t count, SummaryStats& stats) {
  constexpr std::size_t kStep = 2 * kLanes;
  LaneSums even, odd;
  std::size_t i = 0;
  for (; i + kStep <= count; i += kStep) {
    even.Add(values + i, stats.shift);
    odd.Add(values + i + kLanes, stats.shift);
  }
  double rest[kStep];
  std::fill(std::copy(values + i, values + count, rest), rest + kStep, kMissing);
  even.Add(rest, stats.shift);
  odd.Add(rest + kLanes, stats.shift);

  for (std::size_t lane = 0; lane < kLanes; ++lane) {
    stats.n += static_cast<double>(even.n[lane] + odd.n[lane]);
    stats.min = std::min({stats.min, even.min[lane], odd.min[lane]});
    stats.max = std::max({stats.max, even.max[lane], odd.max[lane]});
    stats.sum += even.sum[lane] + odd.sum[lane];
    stats.sumDev += even.sumDev[lane] + odd.sumDev[lane];
    stats.sumSqDev += even.sumSqDev[lane] + odd.sumSqDev[lane];
  }
  stats.nMiss += static_cast<double>(count) - stats.n;
}

}  // namespace

void SummaryStats::Add(std::span<const double> values) {
  const auto first = std::find_if_not(values.begin(), values.end(), IsMissing);
  if (first == values.end()) {
    nMiss += static_cast<double>(values.size());
    return;
  }
  SummaryStats added;
  added.min = added.max = *first;
  added.shift = n == 0 ? *first : sum / n;
  AddUp(values.data(), values.size(), added);
  Merge(added);
}

void SummaryStats::MoveShift(double to) {
  const double delta = shift - to;
  sumSqDev += delta * (2 * sumDev + n * delta);
  sumDev += n * delta;
  shift = to;
}

void SummaryStats::Merge(SummaryStats other) {
  nMiss += other.nMiss;
  if (other.n == 0 && other.min > other.max)
    return;  // weighted values may count as none, and texts have no ends
  if (min > max) min = other.min, max = other.max, shift = other.shift;
  const double count = n + other.n;  // weights may add up to nothing
  const double mean = count > 0 ? (sum + other.sum) / count : shift;
  MoveShift(mean);
  other.MoveShift(mean);
  n += other.n;
  min = std::min(min, other.min);
  max = std::max(max, other.max);
  sum += other.sum;
  sumDev += other.sumDev;
  sumSqDev += other.sumSqDev;
}

SimpleStats FinishSimpleStats(const SummaryStats& stats) {
  SimpleStats result;
  std::fill_n(&result.n, sizeof result / sizeof(double), kMissing);
  const double n = result.n = stats.n;
  result.nMiss = stats.nMiss;
  if (n == 0) return result;

  const bool isConstant = stats.min == stats.max;
  const double mean = isConstant ? stats.min : stats.shift + stats.sumDev / n;
  const double spread = stats.sumSqDev - stats.sumDev * stats.sumDev / n;
  const double css = isConstant || spread < 0 ? 0 : spread;  // a NaN when the squares have passed the range
  const double uss = css + stats.sum * mean;
  if (!std::isfinite(uss)) return result;
  result.min = stats.min;
  result.max = stats.max;
  result.mean = mean;
  result.sum = stats.sum;
  result.uss = uss;
  result.css = css;
  if (n == 1) return result;

  result.var = css / (n - 1);
  result.std = std::sqrt(result.var);
  result.stdErr = result.std / std::sqrt(n);
  if (std::abs(mean) >= kNoMean) result.cv = result.std / mean * 100;
  if (result.stdErr >= kSmallestError) result.t = mean / result.stdErr;
  return result;
}

}  // namespace zolt
