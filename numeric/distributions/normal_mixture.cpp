/*
 * Evaluates a mixture of normal distributions in logarithms, so that far tails remain
 * distinguishable. The first call with a cleared flag checks the components and normalizes the
 * weights in the caller's array; later calls rely on that. A quantile is searched between the
 * component quantiles, and the logarithms are then evaluated at the point found.
 */
#include "numeric/distributions/normal_mixture.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <span>

#include "numeric/distributions/elementary.h"
#include "numeric/distributions/normal.h"
#include "numeric/distributions/tails.h"
#include "numeric/precision.h"

namespace zolt {
namespace {

// Deviations of 0 pass the check; this floor prevents a division by 0 and ln 0, and turns such a
// component into a very narrow one.
constexpr double kLeastDeviation = kRootOfRounding;

std::int32_t Prepare(NormalMixtureRecord& r) {
  const std::span weights(r.weights, static_cast<std::size_t>(r.count));
  const std::span deviations(r.stdDevs, weights.size());
  const auto n = static_cast<std::int32_t>(r.count);
  const auto firstNegative = [](std::span<double> values) {
    const auto found = std::ranges::find_if(values, [](double value) { return value < 0; });
    return static_cast<std::int32_t>(found - values.begin());
  };
  // With three components, a negative weight 1 results in 4, a negative deviation 2 in 8, and
  // weights without a positive one in 30.
  if (const std::int32_t i = firstNegative(weights); i < n) return n + i;
  const double largest = std::ranges::max(weights);
  if (largest <= 0) return 10 * n;
  if (const std::int32_t i = firstNegative(deviations); i < n) return 2 * n + i;
  if (largest > std::numeric_limits<double>::max() / n) {  // their sum could overflow
    for (double& weight : weights) weight /= largest;
  }
  const double sum = std::accumulate(weights.begin(), weights.end(), 0.0);
  for (double& weight : weights) weight /= sum;
  // Set only after success, so that a rejected mixture is checked again on the next call.
  r.flags |= 1;
  return 0;
}

LogTails MixtureTails(const NormalMixtureRecord& r, double x) {
  constexpr double none = -0x1p53;  // represents ln 0
  LogTails sum{none, none, none};
  for (std::int64_t i = 0; i < r.count; ++i) {
    if (!(r.weights[i] > 0)) continue;
    const double deviation = std::max(r.stdDevs[i], kLeastDeviation), weight = std::log(r.weights[i]);
    LogTails tails;
    zlognrm((x - r.means[i]) / deviation, &tails.lower, &tails.upper, &tails.slope);
    // Rounding can raise a sum of probabilities slightly above 1, hence the limit 0. The density
    // has no such limit.
    sum.lower = std::min(0.0, zlnSumOfExp(sum.lower, tails.lower + weight));
    sum.upper = std::min(0.0, zlnSumOfExp(sum.upper, tails.upper + weight));
    // The density of the standardized value is divided by the deviation to obtain the density of
    // x.
    sum.slope = zlnSumOfExp(sum.slope, tails.slope + weight - std::log(deviation));
  }
  return sum;
}

void Evaluate(NormalMixtureRecord& r) {
  const LogTails tails = MixtureTails(r, r.x);
  r.logCdf = tails.lower;
  r.logSdf = tails.upper;
  r.logPdf = tails.slope;
}

std::int32_t Quantile(NormalMixtureRecord& r, const LogTails& wanted) {
  // The quantile is between the smallest and the largest quantile of the components.
  const double deviate = NormalDeviate(wanted);
  double least = std::numeric_limits<double>::infinity(), most = -least;
  for (std::int64_t i = 0; i < r.count; ++i) {
    if (!(r.weights[i] > 0)) continue;
    const double x = r.means[i] + std::max(r.stdDevs[i], kLeastDeviation) * deviate;
    least = std::min(least, x);
    most = std::max(most, x);
  }
  // With a single component least and most coincide, and the margin keeps the interval from being
  // empty.
  const double margin = 1e-9 * std::max(1.0, std::fabs(most) + std::fabs(least));
  r.x = FindQuantile(wanted, least - margin, most + margin, 0.5 * (least + most),
                     [&](double x) { return MixtureTails(r, x); });
  if (std::isnan(r.x)) return 1;
  const auto [first, last] = std::minmax_element(r.means, r.means + r.count);
  r.side = r.x < *first ? 1 : r.x > *last ? 3 : 2;
  r.logTarget = r.side == 3 ? wanted.upper : wanted.lower;
  Evaluate(r);
  return 0;
}

}  // namespace
}  // namespace zolt

using namespace zolt;

std::int32_t zmxnorm(NormalMixtureRecord* mixture) {
  NormalMixtureRecord& r = *mixture;
  if ((r.flags & 1) == 0 && r.count > 0) {
    if (const std::int32_t status = Prepare(r); status != 0) return status;
  }
  // Without the bits 2 and 4 only x is evaluated. If both are set, or one together with another
  // bit, the call fails below.
  if ((r.request & 6) == 0) {
    Evaluate(r);
    return 0;
  }
  const double given = r.request == 2 ? r.prob : r.upperProb;
  if ((r.request != 2 && r.request != 4) || r.count <= 0 || !(given > 0 && given < 1)) return 1;
  return Quantile(r, r.request == 2 ? LogTails::OfLower(given) : LogTails::OfUpper(given));
}
