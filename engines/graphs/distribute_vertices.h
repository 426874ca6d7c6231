// Distributes the edges of a graph from the process that has them all to the processes that own the vertices.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "engines/graphs/graph.h"
#include "scan/task_group.h"
#include "sparse/move_records.h"

namespace zolt {

// Lists, for each process except this one, the neighbours of its vertices among those from `begin` to `end`.
template <typename OwnerOf>
std::vector<std::vector<std::uint32_t>> ListNeighbours(const TaskGroup& taskGroup, const GraphView& graph,
                                                       std::size_t begin, std::size_t end, OwnerOf ownerOf) {
  const auto forEach = [&](auto use) {
    for (auto vertex = static_cast<std::uint32_t>(begin); vertex < end; ++vertex) {
      const std::size_t owner = ownerOf(vertex);
      if (owner != static_cast<std::size_t>(taskGroup.Rank())) use(owner, graph[vertex]);
    }
  };
  std::vector<std::size_t> sizes(static_cast<std::size_t>(taskGroup.Size()));
  forEach([&](std::size_t owner, auto its) { sizes[owner] += its.size(); });
  std::vector<std::vector<std::uint32_t>> lists(sizes.size());
  for (std::size_t i = 0; i < sizes.size(); ++i) {
    ReserveMemory(lists[i], sizes[i]);
  }
  forEach(
      [&](std::size_t owner, auto its) { lists[owner].insert(lists[owner].end(), its.begin(), its.end()); });
  return lists;
}

// The last process of a task group has all edges of `graph` and keeps them. In the others `graph` becomes a
// view of `own`, in which only their own vertices have neighbours. `ownerOf` must be the same function in all
// processes.
template <typename OwnerOf>
Status DistributeVertices(const TaskGroup& taskGroup, OwnerOf ownerOf, GraphView& graph, Adjacency& own) {
  if (taskGroup.IsAlone()) return {};
  const auto rank = static_cast<std::size_t>(taskGroup.Rank());
  const std::uint32_t given = taskGroup.IsLast() ? graph.size : 0;
  std::vector<std::vector<std::uint32_t>> neighbours = ListNeighbours(taskGroup, graph, 0, given, ownerOf),
                                          counts(neighbours.size());
  for (std::uint32_t vertex = 0; vertex < given; ++vertex) {
    const std::size_t owner = ownerOf(vertex);
    if (owner != rank) counts[owner].push_back(static_cast<std::uint32_t>(graph[vertex].size()));
  }
  RETURN_IF_FAILED(taskGroup.Agree());
  RETURN_IF_FAILED(ExchangeLists(*taskGroup.Grid(), counts));
  RETURN_IF_FAILED(ExchangeLists(*taskGroup.Grid(), neighbours));
  if (taskGroup.IsLast()) return {};
  own.neighbours = std::move(neighbours.back());
  CheckCapacity(own.begins, std::size_t{graph.size} + 1);
  own.begins.assign(std::size_t{graph.size} + 1, 0);
  auto next = counts.back().begin();
  for (std::uint32_t vertex = 0; vertex < graph.size; ++vertex) {
    own.begins[vertex + 1] = own.begins[vertex] + (ownerOf(vertex) == rank ? *next++ : 0);
  }
  graph = own.View();
  return {};
}

}  // namespace zolt
