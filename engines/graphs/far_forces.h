// How all points push one away, each by its weight over the distance. Those that are far away push together.
// This is the method of Barnes and Hut (Nature 324, 1986) on a k-d tree.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <span>
#include <vector>

#include "engines/graphs/layouts.h"

namespace zolt {

class FarForces {
 public:
  // Points are taken together when they are `itsFarAway` times their extent away. Infinity: never.
  FarForces(std::span<const double> itsWeights, double itsFarAway);

  Status Read(WorkerPool& pool, std::span<const Point> places);
  // On a point, which pushes itself nowhere. Points in the same place don't, either.
  Point On(const Point& place) const;

 private:
  // Points are halved along their widest extent again and again. Group i has the groups 2i and 2i + 1.
  struct Group {
    Point middle;   // of the weights
    double weight;  // of all points
    double reach;   // square of the distance from which they push together
  };
  struct Pushing {
    Point place;
    double weight;
    std::uint32_t number;
  };

  std::size_t BeginOf(std::size_t group, int level) const {
    return points.size() * (group - (std::size_t{1} << level)) >> level;
  }
  void Sum(std::size_t group, int level);

  const double farAway;
  int levels = 0;
  std::vector<Pushing> points;
  std::vector<Group> groups;
};

}  // namespace zolt
