// Centres that begin side by side share what belongs together, and leave others without one for good. So they
// are chosen by k-means++ (Arthur and Vassilvitskii, SODA 2007), each as the best of some candidates.
#pragma once

#include <cstddef>
#include <cstdint>

#include "engines/clusters/centres.h"

namespace zolt {

// How many random points are worth choosing from, so that it takes no more than a moment.
std::size_t PointsToChooseFrom(std::size_t count, std::size_t dimension);

// So many of the points, far from each other as a rule: each is drawn by the squares of the distances from
// those before it (Arthur and Vassilvitskii, k-means++). All of them where there are no more.
Centres ChooseApart(const Centres& points, std::size_t count, std::uint64_t seed);

}  // namespace zolt
