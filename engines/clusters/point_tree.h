// Balanced k-d tree whose nodes have bounding boxes, for neighbourhood searches and distance bounds.
//
//   PointTree tree;
//   RETURN_IF_FAILED(tree.Build(pool, dimension, points, Distance::Euclidean));
//
// Counts the points within a radius. Called with tree.Root() and tree.Bound(radius).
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
#include "threads/pool.h"

namespace zolt {

// Bounds of the distances between the points of two boxes, each given by its corners; a point is a box, too.
// The bounds hold in spite of rounding.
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
  // Functions return squares of Euclidean distances. Points are within the radius exactly if that number
  // isn't larger than Bound(radius).
  double Bound(double radius) const;
  double DistanceOf(double measured) const { return isEuclidean ? std::sqrt(measured) : measured; }
  // The largest difference in any coordinate between points within a radius.
  double Reach(double radius) const { return kind == Distance::Squared ? std::sqrt(Bound(radius)) : radius; }

  double Nearest(Box box, Box other) const;
  double Farthest(Box box, Box other) const;

 protected:
  std::size_t dimension = 0;
  bool isEuclidean = true;
  Distance kind = Distance::Squared;  // of the returned distances

 private:
  template <typename Gap>
  double Add(Gap gap) const;
};

// The tree. Its leaves are blocks of points.
class PointTree : public BoxDistances {
 public:
  // A node with its range of blocks. A leaf has one block of points. Nodes are numbered in preorder.
  struct Node {
    std::uint32_t number, begin, end;  // blocks

    bool IsLeaf() const { return end - begin == 1; }
    std::uint32_t Middle() const { return begin + (end - begin) / 2; }
    Node Left() const { return {number + 1, begin, Middle()}; }
    Node Right() const { return {number + 2 * (Middle() - begin), Middle(), end}; }
    std::uint32_t EndNumber() const { return number + 2 * (end - begin) - 1; }
  };

  PointTree() = default;
  // The upper levels of another tree, without points; all branches have the same depth.
  PointTree(const BoxDistances& distances, std::vector<double> itsBoxes)
      : BoxDistances(distances), boxes(std::move(itsBoxes)) {}

  // `points` has one row per point. Without points there are no nodes.
  Status Build(ThreadPool& pool, std::size_t itsDimension, std::span<const double> points, Distance itsKind);

  std::size_t Size() const { return order.size(); }
  Node Root() const { return {0, 0, static_cast<std::uint32_t>((NodeCount() + 1) / 2)}; }
  std::size_t NodeCount() const { return boxes.size() / std::max<std::size_t>(2 * dimension, 1); }
  // Returns about `count` disjoint nodes with all points, as jobs for threads.
  std::vector<Node> Cut(std::size_t count) const;

  // Points are identified by their position in the tree; those of a node are adjacent.
  std::size_t Begin(Node node) const { return node.begin * PointBlock::kPoints; }
  std::size_t End(Node node) const { return std::min(node.end * PointBlock::kPoints, Size()); }
  // The index of a point in the points that were passed to Build.
  std::uint32_t PointAt(std::size_t place) const { return order[place]; }
  std::vector<double> Copy(std::size_t place) const {
    std::vector<double> point(dimension);
    Copy(place, point.data());
    return point;
  }
  // A point whose neighbours are searched.
  struct QueryPoint {
    std::uint32_t place;
    const double* point;
  };
  // Calls visit(queryPoint) for each point of a node.
  template <typename Visit>
  void ForEachPoint(Node node, Visit visit) const {
    std::vector<double> point(dimension);
    for (std::size_t place = Begin(node); place < End(node); ++place) {
      CheckInterruption();
      Copy(place, point.data());
      visit(QueryPoint{static_cast<std::uint32_t>(place), point.data()});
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
  // An upper bound of the distances between the node's points.
  double Width(Node node) const { return Farthest(BoxOf(node), BoxOf(node)); }
  // Calls visit(place, distance) for each point of a leaf.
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

  std::vector<std::uint32_t> order;  // point numbers by position
  std::vector<double> blocks, boxes;
};

}  // namespace zolt
