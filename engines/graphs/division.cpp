#include "engines/graphs/division.h"

#include <algorithm>
#include <numeric>

#include "host/api/interruption.h"

namespace zolt {
namespace {

// All vertices, the nearest to `first` first.
std::vector<std::uint32_t> OrderFrom(const GraphView& graph, std::uint32_t first) {
  std::vector<bool> isKnown(graph.size);
  std::vector<std::uint32_t> order{first};
  order.reserve(graph.size);
  isKnown[first] = true;
  Effort effort;
  for (std::size_t i = 0; i < order.size(); ++i) {
    effort.Spend(5 + graph[order[i]].size());
    for (const std::uint32_t neighbour : graph[order[i]]) {
      if (isKnown[neighbour]) continue;
      isKnown[neighbour] = true;
      order.push_back(neighbour);
    }
  }
  return order;
}

// Moves vertices to the part that most of their neighbours are in, as long as sizes stay about the same.
void MoveToNeighbours(const GraphView& graph, std::uint32_t count, std::span<std::uint32_t> parts) {
  constexpr int kRounds = 10;
  std::vector<std::uint32_t> sizes(count), edges(count);
  for (const std::uint32_t part : parts) ++sizes[part];
  const std::uint32_t usual = graph.size / count, room = usual / 10 + 1;
  Effort effort;
  bool hasMoved = true;
  for (int round = 0; round < kRounds && hasMoved; ++round) {
    hasMoved = false;
    for (std::uint32_t vertex = 0; vertex < graph.size; ++vertex) {
      const std::uint32_t own = parts[vertex];
      std::uint32_t best = own;
      effort.Spend(5 + graph[vertex].size());
      for (const std::uint32_t neighbour : graph[vertex]) ++edges[parts[neighbour]];
      for (const std::uint32_t neighbour : graph[vertex]) {
        const std::uint32_t part = parts[neighbour];
        if (edges[part] > edges[best] && sizes[part] < usual + room) best = part;
      }
      for (const std::uint32_t neighbour : graph[vertex]) edges[parts[neighbour]] = 0;
      if (best == own || sizes[own] + room <= usual || sizes[own] == 1) continue;
      --sizes[own];
      ++sizes[best];
      parts[vertex] = best;
      hasMoved = true;
    }
  }
}

// Takes vertices into the border until no edge leads past it, those first that have most such edges.
void FindBorder(const GraphView& graph, std::uint32_t border, std::span<std::uint32_t> parts) {
  std::vector<std::uint32_t> outside(graph.size), order;
  const auto countOutside = [&](std::uint32_t vertex) {
    return static_cast<std::uint32_t>(std::ranges::count_if(graph[vertex], [&](std::uint32_t neighbour) {
      return parts[neighbour] != border && parts[neighbour] != parts[vertex];
    }));
  };
  for (std::uint32_t vertex = 0; vertex < graph.size; ++vertex) {
    if ((outside[vertex] = countOutside(vertex)) > 0) order.push_back(vertex);
  }
  std::ranges::stable_sort(order, std::greater(), [&](std::uint32_t vertex) { return outside[vertex]; });
  for (const std::uint32_t vertex : order) {
    if (countOutside(vertex) > 0) parts[vertex] = border;
  }
}

}  // namespace

void DivideGraph(const GraphView& graph, std::uint32_t most, Border border, std::span<std::uint32_t> parts) {
  const bool hasBorder = border == Border::OfVertices && most > 2;
  const std::uint32_t count = std::clamp(most - hasBorder, 1u, graph.size);
  const std::vector<std::uint32_t> order = OrderFrom(graph, OrderFrom(graph, 0).back());
  for (std::size_t i = 0; i < order.size(); ++i) {
    parts[order[i]] = static_cast<std::uint32_t>(i * count / order.size());
  }
  if (count > 1) MoveToNeighbours(graph, count, parts);
  if (!hasBorder) return;
  FindBorder(graph, count, parts);
  std::vector<std::uint32_t> numbers(count + 1);  // a part may have gone into the border
  for (const std::uint32_t part : parts) numbers[part] = 1;
  std::exclusive_scan(numbers.begin(), numbers.end(), numbers.begin(), 0u);
  for (std::uint32_t& part : parts) part = numbers[part];
}

}  // namespace zolt
