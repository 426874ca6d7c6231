// Repulsive forces between all points, proportional to weight and inverse distance, by the method of Barnes
// and Hut (Nature 324, 1986): distant groups of points act as one. The groups form a k-d tree.
#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "scan/task_group.h"

namespace zolt {

template <std::size_t kDimensions>
class BarnesHutForces {
 public:
  using Place = std::array<double, kDimensions>;

  // A group acts as one point if its distance is more than `itsFarAway` times its extent. Infinity gives
  // exact forces.
  BarnesHutForces(std::span<const std::uint32_t> weights, double itsFarAway);

  // All processes of the task group have all places. Each builds a part of the tree and sends it to the
  // others.
  Status Read(const TaskGroup& taskGroup, std::span<const Place> places);
  // Computes the forces on the points from `first` on. Points at the same place don't act on each other.
  Status Find(ThreadPool& pool, std::size_t first, std::span<Place> forces) const;

 private:
  // A node of the tree. Points are split at the median of their widest extent, down to leaves of a few.
  struct Group {
    Place middle;   // centre of mass
    double weight;  // total
    double reach;   // squared distance from which the group acts as one point
  };
  // A point that exerts a force, with its original number.
  struct WeightedPoint {
    Place place;
    std::uint32_t weight, number;
  };
  // The node above the 2^height leaves that start with `leaf`.
  struct Branch {
    std::size_t leaf;
    int height;

    std::size_t End() const { return leaf + (std::size_t{1} << height); }
    Branch Left() const { return {leaf, height - 1}; }
    Branch Right() const { return {Left().End(), height - 1}; }
  };

  std::size_t FirstPointOf(std::size_t leaf) const { return points.size() * leaf >> levels; }
  std::span<WeightedPoint> PointsOf(const Branch& branch);
  Branch HighestAt(std::size_t leaf) const {
    return {leaf, std::countr_zero(leaf | std::size_t{1} << levels)};
  }
  // Number of nodes before this one in preorder.
  std::size_t PlaceOf(const Branch& branch) const {
    return 2 * branch.leaf + static_cast<std::size_t>(levels - branch.height - std::popcount(branch.leaf));
  }
  Group& GroupOf(const Branch& branch) { return groups[PlaceOf(branch)]; }

  void Halve(const Branch& branch);
  void Sum(const Branch& branch);
  void Arrange(const Branch& branch);
  Place ForceOn(const Place& place) const;

  const double farAway;
  int levels = 0;
  std::vector<WeightedPoint> points;
  std::vector<Group> groups;  // in preorder
};

}  // namespace zolt
