// Points in boxes, these in larger boxes and so on, so that most of them needn't be looked at to find out
// what is near to another one. This is a balanced k-d tree whose nodes know their bounding boxes.
//
//   PointTree tree;
//   RETURN_IF_FAILED(tree.Build(pool, dimension, points, Distance::Euclidean));
//
//   // How many points lie within a radius, from Root() on. Begin with tree.Bound(radius).
//   std::size_t Count(const PointTree& tree, PointTree::Node node, const double* point, double radius) {
//     if (tree.Nearest(node, point) > radius) return 0;
//     if (tree.Farthest(node, point) <= radius) return tree.End(node) - tree.Begin(node);
//     if (!node.IsLeaf())
//       return Count(tree, node.Left(), point, radius) + Count(tree, node.Right(), point, radius);
//     std::size_t count = 0;
//     const auto add = [&](std::uint32_t, double distance) { count += distance <= radius; };
//     tree.ForEachDistance(node, point, add);
//     return count;
//   }
#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "host/api/interruption.h"
#include "numeric/statistics/distances.h"
#include "workers/pool.h"

namespace zolt {

// Bounds of the distances between the points of two boxes, each known by its corners; a point is a box, too.
// No rounding puts a distance beyond them.
class BoxDistances {
 public:
  struct Box {
    const double *low, *high;
  };

  BoxDistances() = default;
  BoxDistances(std::size_t itsDimension, Distance itsKind)
      : dimension(itsDimension),
        isEuclidean(itsKind == Distance::Euclidean),
        kind(isEuclidean ? Distance::Squared : itsKind) {}

  std::size_t Dimension() const { return dimension; }
  // In place of Euclidean distances their squares are told. Nothing with a larger one than Bound(radius) is
  // within the radius.
  double Bound(double radius) const;
  double DistanceOf(double told) const { return isEuclidean ? std::sqrt(told) : told; }
  // No coordinates of points within a radius are farther apart.
  double Reach(double radius) const { return kind == Distance::Squared ? std::sqrt(Bound(radius)) : radius; }

  double Nearest(Box box, Box other) const;
  double Farthest(Box box, Box other) const;

 protected:
  std::size_t dimension = 0;
  bool isEuclidean = true;
  Distance kind = Distance::Squared;  // of what is told

 private:
  template <typename Gap>
  double Add(Gap gap) const;
};

class PointTree : public BoxDistances {
 public:
  // A box. A leaf has one block of points; the numbers of all nodes below another one follow its own.
  struct Node {
    std::uint32_t number, begin, end;  // blocks

    bool IsLeaf() const { return end - begin == 1; }
    std::uint32_t Middle() const { return begin + (end - begin) / 2; }
    Node Left() const { return {number + 1, begin, Middle()}; }
    Node Right() const { return {number + 2 * (Middle() - begin), Middle(), end}; }
    std::uint32_t EndNumber() const { return number + 2 * (end - begin) - 1; }
  };

  PointTree() = default;
  // The upper part of another tree, which has no points: its boxes down to the same depth everywhere.
  PointTree(const BoxDistances& distances, std::vector<double> itsBoxes)
      : BoxDistances(distances), boxes(std::move(itsBoxes)) {}

  // Of `points`, row by row. Without any there are no nodes.
  Status Build(WorkerPool& pool, std::size_t itsDimension, std::span<const double> points, Distance itsKind);

  std::size_t Size() const { return order.size(); }
  Node Root() const { return {0, 0, static_cast<std::uint32_t>((NodeCount() + 1) / 2)}; }
  std::size_t NodeCount() const { return boxes.size() / std::max<std::size_t>(2 * dimension, 1); }
  // About so many nodes that have all points, for workers.
  std::vector<Node> Cut(std::size_t count) const;

  // Points have places in the tree, those of a box side by side.
  std::size_t Begin(Node node) const { return node.begin * PointBlock::kPoints; }
  std::size_t End(Node node) const { return std::min(node.end * PointBlock::kPoints, Size()); }
  std::uint32_t PointAt(std::size_t place) const { return order[place]; }  // its number among those given
  std::vector<double> Copy(std::size_t place) const {
    std::vector<double> point(dimension);
    Copy(place, point.data());
    return point;
  }
  // A point that others are compared with.
  struct Seeker {
    std::uint32_t place;
    const double* point;
  };
  // Calls visit(seeker) for the points of a node.
  template <typename Visit>
  void ForEachPoint(Node node, Visit visit) const {
    std::vector<double> point(dimension);
    for (std::size_t place = Begin(node); place < End(node); ++place) {
      CheckInterruption();
      Copy(place, point.data());
      visit(Seeker{static_cast<std::uint32_t>(place), point.data()});
    }
  }
  double Coordinate(std::size_t place, std::size_t i) const {
    return blocks[place / PointBlock::kPoints * BlockSize() + i * PointBlock::kPoints +
                  place % PointBlock::kPoints];
  }

  Box BoxOf(Node node) const { return {Low(node), Low(node) + dimension}; }
  using BoxDistances::Farthest, BoxDistances::Nearest;
  double Nearest(Node node, const double* point) const { return Nearest(BoxOf(node), {point, point}); }
  double Farthest(Node node, const double* point) const { return Farthest(BoxOf(node), {point, point}); }
  double Nearest(Node node, Node other) const { return Nearest(BoxOf(node), BoxOf(other)); }
  // No two of its points are farther from each other.
  double Width(Node node) const { return Farthest(BoxOf(node), BoxOf(node)); }
  // Calls visit(place, distance) for the points of a leaf.
  template <typename Visit>
  void ForEachDistance(Node leaf, const double* point, Visit visit) const {
    double distances[PointBlock::kPoints];
    PointBlock::FindDistances(dimension, point, &blocks[leaf.begin * BlockSize()], kind, distances);
    const auto begin = static_cast<std::uint32_t>(Begin(leaf)), end = static_cast<std::uint32_t>(End(leaf));
    for (std::uint32_t place = begin; place < end; ++place) visit(place, distances[place - begin]);
  }

 private:
  void Copy(std::size_t place, double* point) const {
    for (std::size_t i = 0; i < dimension; ++i) point[i] = Coordinate(place, i);
  }
  std::size_t BlockSize() const { return dimension * PointBlock::kPoints; }
  const double* Low(Node node) const { return &boxes[2 * dimension * node.number]; }
  void Divide(Node node, std::span<const double> points);
  void Arrange(Node node, std::span<const double> points);

  std::vector<std::uint32_t> order;  // of the points by their places
  std::vector<double> blocks, boxes;
};

}  // namespace zolt
