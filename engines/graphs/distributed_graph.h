// A graph distributed over the processes of a task group: each has the edges of a range of vertices. It can
// be coarsened without any process having all edges.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "engines/graphs/graph.h"
#include "scan/task_group.h"

namespace zolt {

class DistributedGraph {
 public:
  // Processes own whole blocks of this size, whatever their number.
  static constexpr std::size_t kBlock = 256;

  // Only the last process of the task group needs the edges of `whole`, which must stay valid there.
  Status Distribute(const TaskGroup& taskGroup, const GraphView& whole);
  // Coarsens the graph by matching: pairs of neighbours become one vertex, and a vertex without a free
  // neighbour joins a matched one. `groups` returns the coarse vertex of each vertex, in all processes.
  Status Coarsen(const TaskGroup& taskGroup, std::vector<std::uint32_t>& groups,
                 DistributedGraph& coarse) const;

  // Whether the graph is so small that the last process handles it alone, which is faster than communication.
  bool IsOnlyOnLast() const { return firsts[firsts.size() - 2] == 0; }
  void AssignAllToLast() { firsts = {0, graph.size}; }

  GraphView graph{};                   // vertices of other processes may have no neighbours here
  std::vector<std::size_t> firsts;     // first vertex of each process, then the end
  std::vector<std::uint32_t> weights;  // number of original vertices that each vertex represents

 private:
  using Lists = std::vector<std::vector<std::uint32_t>>;  // to or from each process

  Status PairUp(const TaskGroup& taskGroup, std::span<const std::uint32_t> degrees,
                std::vector<std::uint32_t>& groups, std::uint32_t& count) const;
  Status SendToGroups(const TaskGroup& taskGroup, std::span<const std::uint32_t> groups,
                      const DistributedGraph& coarse, Lists& received) const;
  Status Link(const TaskGroup& taskGroup, std::span<const std::uint32_t> degrees,
              std::span<const std::uint32_t> groups, DistributedGraph& coarse) const;

  Adjacency own;
};

}  // namespace zolt
