// Finite mixtures of normal distributions.
#pragma once

#include <cstdint>

#include "host/api/export.h"

// Parameters and results of a call: a mixture, and the point or the probability at which it is evaluated.
struct NormalMixtureRecord {
  std::int32_t flags;    // 1: the components have been checked; clear it when they change
  std::int32_t request;  // 0: the logarithms at x; 2: x from prob; 4: x from upperProb
  std::int32_t side;     // location of a quantile: 1 below all means, 2 among them, 3 above
  double x;
  double logTarget;  // for quantiles: ln upperProb on side 3, else ln prob
  double prob, upperProb;
  std::int64_t count;
  double* weights;  // must not be negative; normalized to the sum 1
  double* means;
  double* stdDevs;
  double logCdf, logSdf, logPdf;  // at x
};
static_assert(sizeof(NormalMixtureRecord) == 104);

// Returns 0, or 1 for a quantile that doesn't exist. Invalid components with the count n are reported as n +
// i if weight i is negative, 2n + i if standard deviation i is negative, and 10n if no weight is positive.
ZOLT_EXPORT std::int32_t zmxnorm(NormalMixtureRecord* mixture);
