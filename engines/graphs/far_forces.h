// How all points push one away, each by its weight over the distance. Those that are far away push together.
// This is the method of Barnes and Hut (Nature 324, 1986) on a k-d tree.
#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "scan/team.h"

namespace zolt {

template <std::size_t kDimensions>
class FarForces {
 public:
  using Place = std::array<double, kDimensions>;

  // Points are taken together when they are `itsFarAway` times their extent away. Infinity: never.
  FarForces(std::span<const std::uint32_t> weights, double itsFarAway);

  // All of a team have all places. Each arranges some of them, and tells the others.
  Status Read(const Team& team, std::span<const Place> places);
  // The forces on some points from `first` on. A point pushes itself nowhere; points in the same place don't,
  // either.
  Status Find(WorkerPool& pool, std::size_t first, std::span<Place> forces) const;

 private:
  // Points are halved along their widest extent again and again, down to leaves of a few.
  struct Group {
    Place middle;   // of the weights
    double weight;  // of all points
    double reach;   // square of the distance from which they push together
  };
  struct Pushing {
    Place place;
    std::uint32_t weight, number;
  };
  // The group of 2^height leaves from that one on.
  struct Branch {
    std::size_t leaf;
    int height;

    std::size_t End() const { return leaf + (std::size_t{1} << height); }
    Branch Left() const { return {leaf, height - 1}; }
    Branch Right() const { return {Left().End(), height - 1}; }
  };

  std::size_t FirstPointOf(std::size_t leaf) const { return points.size() * leaf >> levels; }
  std::span<Pushing> PointsOf(const Branch& branch);
  Branch HighestAt(std::size_t leaf) const {
    return {leaf, std::countr_zero(leaf | std::size_t{1} << levels)};
  }
  // Behind the groups that end before it, and those that it is part of.
  std::size_t PlaceOf(const Branch& branch) const {
    return 2 * branch.leaf + static_cast<std::size_t>(levels - branch.height - std::popcount(branch.leaf));
  }
  Group& GroupOf(const Branch& branch) { return groups[PlaceOf(branch)]; }

  void Halve(const Branch& branch);
  void Sum(const Branch& branch);
  void Arrange(const Branch& branch);
  Place On(const Place& place) const;

  const double farAway;
  int levels = 0;
  std::vector<Pushing> points;
  std::vector<Group> groups;  // each is followed by those of its first half, then those of the second
};

}  // namespace zolt
