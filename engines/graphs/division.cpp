#include "engines/graphs/division.h"

#include <metis.h>

#include <algorithm>
#include <functional>
#include <limits>
#include <mutex>
#include <numeric>

#include "host/api/interruption.h"

namespace zolt {
namespace {

// Of about the same size. `parts` may have gaps in their numbers.
Status CutFewEdges(const GraphView& graph, std::uint32_t count, std::span<std::uint32_t> parts) {
  static_assert(sizeof(idx_t) == sizeof(std::uint32_t));
  if (graph.Ends() > std::numeric_limits<idx_t>::max()) return ZOLT_E_NO_MEMORY;
  // The library asks nobody, and takes about 60 bytes for each end of an edge.
  AskForRoom(std::vector<std::uint64_t>(), 4 * graph.Ends());
  std::vector<idx_t> begins;
  AskForRoom(begins, std::size_t{graph.size} + 1);
  for (std::uint32_t i = 0; i <= graph.size; ++i) {
    begins.push_back(static_cast<idx_t>(graph.begins[i] - graph.begins[0]));
  }
  // They are only read.
  auto* const neighbours =
      const_cast<idx_t*>(reinterpret_cast<const idx_t*>(graph.neighbours + graph.begins[0]));
  auto size = static_cast<idx_t>(graph.size), wanted = static_cast<idx_t>(count);
  idx_t constraints = 1, cut = 0;
  // The quicker way, which also cuts fewer edges, leaves small parts empty.
  constexpr std::uint32_t kLargePart = 1000;
  const auto divide = graph.size / count >= kLargePart ? METIS_PartGraphKway : METIS_PartGraphRecursive;
  // The library keeps random numbers and handlers of signals for the whole process.
  static std::mutex oneAtATime;
  const std::scoped_lock lock(oneAtATime);
  const int result = divide(&size, &constraints, begins.data(), neighbours, nullptr, nullptr, nullptr,
                            &wanted, nullptr, nullptr, nullptr, &cut, reinterpret_cast<idx_t*>(parts.data()));
  return result == METIS_OK ? Status() : ZOLT_E_NO_MEMORY;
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

Status DivideGraph(const GraphView& graph, std::uint32_t most, Border border,
                   std::span<std::uint32_t> parts) {
  const bool hasBorder = border == Border::OfVertices && most > 2;
  const std::uint32_t count = std::clamp(most - hasBorder, 1u, graph.size);
  // Neighbours mostly follow each other. There may be a million graphs of a few vertices.
  constexpr std::uint32_t kFew = 32;
  if (count == 1 || graph.size < kFew) {
    for (std::uint32_t i = 0; i < graph.size; ++i) parts[i] = i * count / graph.size;
  } else {
    RETURN_IF_FAILED(CutFewEdges(graph, count, parts));
  }
  if (hasBorder) FindBorder(graph, count, parts);
  std::vector<std::uint32_t> numbers(std::size_t{count} + 1);
  for (const std::uint32_t part : parts) numbers[part] = 1;
  std::exclusive_scan(numbers.begin(), numbers.end(), numbers.begin(), 0u);
  for (std::uint32_t& part : parts) part = numbers[part];
  return {};
}

}  // namespace zolt
