/*
 * Arranges points in a tree of boxes and computes bounds of distances between boxes. Build sets
 * the dimension and the kind of distance first, then Divide finds the box of a node and reorders
 * its points, and Arrange descends to the leaves and copies their points into blocks. Nodes are
 * mere numbers with ranges of blocks, from which their children follow, so no links are stored.
 * Euclidean distances stay squared and must be compared with Bound(radius).
 */
#include "engines/clusters/point_tree.h"

#include <cmath>
#include <limits>
#include <numeric>

#include "host/api/interruption.h"

namespace zolt {

// Computes a distance from the differences of the coordinates. Adds the terms in the same order as the
// distance functions, so that rounding is the same.
template <typename Gap>
double BoxDistances::Add(Gap gap) const {
  double sum = 0;
  switch (kind) {
    case Distance::CityBlock:
      for (std::size_t i = 0; i < dimension; ++i) sum += gap(i);
      return sum;
    case Distance::Chebyshev:
      for (std::size_t i = 0; i < dimension; ++i) sum = LargerGap(sum, gap(i));
      return sum;
    default:
      for (std::size_t i = 0; i < dimension; ++i) sum += gap(i) * gap(i);
      return sum;
  }
}

double BoxDistances::Bound(double radius) const {
  if (!isEuclidean || !std::isfinite(radius)) return radius;
  constexpr double kInfinity = std::numeric_limits<double>::infinity();
  // Searches for the largest number whose rounded root is within the radius, as the rounded square
  // can be slightly off in both directions. If the square overflows, the loop below steps back
  // from infinity to the largest finite number.
  double square = radius * radius;
  while (std::sqrt(square) > radius) square = std::nextafter(square, 0);
  // For radius 1 the result is the number right after 1, because its root is rounded to 1.
  for (double next; (next = std::nextafter(square, kInfinity)) < kInfinity && std::sqrt(next) <= radius;) {
    square = next;
  }
  return square;
}

double BoxDistances::Nearest(Box box, Box other) const {
  // Boxes say nothing about these kinds. Infinite bounds make a search neither skip a node nor
  // accept it as a whole, so it looks at the points.
  if (kind >= Distance::Cosine) return -std::numeric_limits<double>::infinity();
  return Add([&](std::size_t i) {
    // The sides [0, 2] and [5, 6] have the gap 5 - 2 = 3, and the largest difference is 6 - 0 = 6.
    // Overlapping sides have the gap 0.
    return std::max(std::max(box.low[i] - other.high[i], other.low[i] - box.high[i]), 0.0);
  });
}

double BoxDistances::Farthest(Box box, Box other) const {
  if (kind >= Distance::Cosine) return std::numeric_limits<double>::infinity();
  return Add([&](std::size_t i) { return std::max(other.high[i] - box.low[i], box.high[i] - other.low[i]); });
}

std::vector<PointTree::Node> PointTree::Cut(std::size_t count) const {
  if (Size() == 0) return {};
  std::vector<Node> nodes{Root()};
  const std::size_t most = std::max<std::size_t>(Root().end / count, 1);  // blocks
  for (std::size_t i = 0; i < nodes.size();) {
    const Node node = nodes[i];
    if (node.end - node.begin <= most) {
      ++i;
    } else {
      // The left half takes the place of the node and is examined next, so nodes stay in the order
      // of their points. Ten blocks with `count` 4 allow 2 blocks per node and give 6 nodes.
      nodes[i] = node.Left();
      nodes.insert(nodes.begin() + static_cast<std::ptrdiff_t>(i) + 1, node.Right());
    }
  }
  return nodes;
}

Status PointTree::Build(ThreadPool& pool, std::size_t itsDimension, std::span<const double> points,
                        Distance itsKind) {
  static_cast<BoxDistances&>(*this) = BoxDistances(itsDimension, itsKind);
  const std::size_t count = points.size() / dimension,
                    blockCount = (count + PointBlock::kPoints - 1) / PointBlock::kPoints;
  CheckInterruption((count + 2 * blockCount) * dimension * 2 * sizeof(double));
  order.resize(count);
  // Without blocks, the number of boxes below would wrap around.
  if (count == 0) return {};
  std::iota(order.begin(), order.end(), 0U);
  // Unused places of the last block stay 0. Distances are computed for whole blocks, but those
  // beyond End are never passed on.
  blocks.assign(blockCount * BlockSize(), 0);
  // A tree with n leaves has 2n - 1 nodes, each with two corners.
  boxes.resize((2 * blockCount - 1) * 2 * dimension);

  // Divides the largest nodes one after another, then the rest in parallel.
  std::vector<Node> nodes{Root()};
  // For 800 blocks and 4 threads this is 26, which leads to 32 nodes of 25 blocks.
  const std::size_t small = blockCount / (8 * pool.Size()) + 1;
  for (std::size_t i = 0; i < nodes.size();) {
    const Node node = nodes[i];
    if (node.end - node.begin <= small) {
      ++i;
      continue;
    }
    // Must precede the use of the halves, whose points are settled only by this partition.
    Divide(node, points);
    nodes[i] = node.Left();
    nodes.push_back(node.Right());
  }
  // The nodes have separate ranges of points, blocks and boxes, so jobs need no locks.
  return RunJobs(pool, nodes.size(), blockCount / 64, [&](std::size_t i) {
    Arrange(nodes[i], points);
    return Status();
  });
}

// Computes the bounding box, and partitions the points at the median of its longest side.
void PointTree::Divide(Node node, std::span<const double> points) {
  CheckInterruption();
  const auto begin = order.begin() + static_cast<std::ptrdiff_t>(Begin(node)),
             end = order.begin() + static_cast<std::ptrdiff_t>(End(node));
  double* const low = &boxes[2 * dimension * node.number];
  double* const high = low + dimension;
  std::copy_n(&points[*begin * dimension], dimension, low);
  std::copy_n(low, dimension, high);
  for (auto place = begin; place != end; ++place) {
    const double* const point = &points[*place * dimension];
    for (std::size_t i = 0; i < dimension; ++i) {
      low[i] = std::min(low[i], point[i]);
      high[i] = std::max(high[i], point[i]);
    }
  }
  if (node.IsLeaf()) return;
  std::size_t longest = 0;
  for (std::size_t i = 1; i < dimension; ++i) {
    if (high[i] - low[i] > high[longest] - low[longest]) longest = i;
  }
  // The cut is at the start of a block rather than at the exact median. Thus all blocks but the
  // last one of the tree are full.
  std::nth_element(begin, order.begin() + static_cast<std::ptrdiff_t>(Begin(node.Right())), end,
                   [&](std::uint32_t a, std::uint32_t b) {
                     return points[a * dimension + longest] < points[b * dimension + longest];
                   });
}

void PointTree::Arrange(Node node, std::span<const double> points) {
  Divide(node, points);
  if (!node.IsLeaf()) {
    Arrange(node.Left(), points);
    Arrange(node.Right(), points);
    return;
  }
  double* const block = &blocks[node.begin * BlockSize()];
  for (std::size_t place = Begin(node); place < End(node); ++place) {
    for (std::size_t i = 0; i < dimension; ++i) {
      // Stores each coordinate of all points together, as Coordinate and FindDistances expect. The
      // order within a leaf is final by now.
      block[i * PointBlock::kPoints + place - Begin(node)] = points[order[place] * dimension + i];
    }
  }
}

}  // namespace zolt
