// Initial centres for k-means. Centres that start close together split a single cluster and leave others
// without a centre, so they are chosen by k-means++ (Arthur and Vassilvitskii, SODA 2007), each as the best
// of several candidates.
#pragma once

#include <cstddef>
#include <cstdint>

#include "engines/clusters/centres.h"

namespace zolt {

// The number of random points to choose from, limited to keep the choice fast.
std::size_t PointsToChooseFrom(std::size_t count, std::size_t dimension);

// Chooses `count` of the points: each is drawn with a probability proportional to its squared distance from
// the nearest centre chosen before. Returns all points if there are no more.
Centres ChooseInitialCentres(const Centres& points, std::size_t count, std::uint64_t seed);

}  // namespace zolt
