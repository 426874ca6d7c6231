// Distances between points, for other modules.
#pragma once

#include <cstdint>

#include "host/api/export.h"

// How similar two points are, and the distance between them.
struct ClusterSimilarity {
  double similarity, distance;
};

// `kind` is a zolt::Distance. The distance is 0 without coordinates and for unknown kinds.
ZOLT_EXPORT double ComputeDistForCluster(std::int32_t dimension, const double* x, const double* y,
                                         std::int32_t kind);
ZOLT_EXPORT ClusterSimilarity ComputeSimForCluster(std::int32_t dimension, const double* x, const double* y,
                                                   std::int32_t kind);
