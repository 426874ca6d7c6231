// Distances between points, as other modules know them.
#pragma once

#include <cstdint>

#include "host/api/export.h"

struct ClusterSimilarity {
  double similarity, distance;
};

// `kind` is a zolt::Distance. Without coordinates, or of another kind, all points are at the same place.
ZOLT_EXPORT double ComputeDistForCluster(std::int32_t dimension, const double* x, const double* y,
                                         std::int32_t kind);
ZOLT_EXPORT ClusterSimilarity ComputeSimForCluster(std::int32_t dimension, const double* x, const double* y,
                                                   std::int32_t kind);
