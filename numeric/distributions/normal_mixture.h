// Finite mixtures of normal distributions.
#pragma once

#include <cstdint>

#include "host/api/export.h"

struct NormalMixtureRecord {
  std::int32_t flags;    // 1: the components have been looked at; clear it when they change
  std::int32_t request;  // 0: the logarithms at x; 2: x from prob; 4: x from upperProb
  std::int32_t side;     // where a quantile lies: 1 below all means, 2 among them, 3 above
  double x;
  double logTarget;  // of a quantile: ln upperProb on side 3, else ln prob
  double prob, upperProb;
  std::int64_t count;
  double* weights;  // not negative; made to add up to 1
  double* means;
  double* stdDevs;
  double logCdf, logSdf, logPdf;  // at x
};
static_assert(sizeof(NormalMixtureRecord) == 104);

// Returns 0; 1 for a quantile that doesn't exist; for a count n: n + i when weight i is negative, 2n + i when
// standard deviation i is, 10n when no weight is positive.
ZOLT_EXPORT std::int32_t zmxnorm(NormalMixtureRecord* mixture);
