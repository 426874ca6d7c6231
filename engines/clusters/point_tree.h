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
#include <vector>

#include "host/api/interruption.h"
#include "numeric/statistics/distances.h"
#include "workers/pool.h"

namespace zolt {

class PointTree {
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

  // Of `points`, row by row. There must be some.
  Status Build(WorkerPool& pool, std::size_t itsDimension, std::span<const double> points, Distance itsKind);

  std::size_t Size() const { return order.size(); }
  std::size_t Dimension() const { return dimension; }
  Node Root() const { return {0, 0, static_cast<std::uint32_t>(blocks.size() / BlockSize())}; }
  std::size_t NodeCount() const { return boxes.size() / (2 * dimension); }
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

  // In place of Euclidean distances the tree tells their squares. Nothing with a larger one than
  // Bound(radius) is within the radius.
  double Bound(double radius) const;
  double DistanceOf(double told) const { return isEuclidean ? std::sqrt(told) : told; }

  // Bounds of the distances that the points of a box have from another one. No rounding puts a distance
  // beyond them.
  double Nearest(Node node, const double* point) const;
  double Farthest(Node node, const double* point) const;
  // The same for all points of another box.
  double Nearest(Node node, Node other) const;
  double Farthest(Node node, Node other) const;
  // Whether the box has a part in common with that between two corners.
  bool Touches(Node node, const double* low, const double* high) const;
  // No two of its points are farther from each other.
  double Width(Node node) const { return Farthest(node, node); }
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
  const double* High(Node node) const { return Low(node) + dimension; }
  template <typename Gap>
  double Add(Gap gap) const;
  void Divide(Node node, std::span<const double> points);
  void Arrange(Node node, std::span<const double> points);

  std::size_t dimension = 0;
  Distance kind = Distance::Squared;  // of what the tree tells
  bool isEuclidean = true;
  std::vector<std::uint32_t> order;  // of the points by their places
  std::vector<double> blocks, boxes;
};

}  // namespace zolt
