// Community detection. By default, the modularity is maximized. Alternatives are variants of label
// propagation (Raghavan, Albert and Kumara, Physical Review E 76, 2007): labels spread between neighbours
// until each vertex has the most frequent label of its neighbourhood.
#pragma once

#include <cstdint>
#include <span>

#include "engines/graphs/graph.h"
#include "scan/task_group.h"

namespace zolt {

struct CommunityOptions {
  enum Algorithm : std::int32_t {
    // Label propagation, by the order in which vertices update their labels.
    OneByOne = 0,
    AllAtOnce = 1,
    AllAtOnceOnThreads = 2,
    ByColor = 3,  // vertices of the same colour at once, since they aren't neighbours
    Modularity = 4,
  };

  std::int32_t algorithm = Modularity;
  std::int32_t mostRounds = 10;  // of updates; for Modularity, on each level
  std::int32_t most = 0;         // maximum number of communities; 0: any number
  bool keepsOwn = false;         // a vertex keeps its label or community if no other is better
  bool countsEdges = false;      // for Modularity: repeated and opposite edges count each time
};

// Finds the community of each vertex, numbered from 0 without gaps. Only the last process of the task group
// needs the edges; for label propagation, it sends the others those of their vertices. All processes get the
// result.
Status FindCommunities(const TaskGroup& taskGroup, const GraphView& graph, const CommunityOptions& options,
                       std::span<std::uint32_t> found);

// Greedy colouring: gives neighbours different numbers, from 0 on. Returns the number of colours.
std::uint32_t ColorVertices(const GraphView& graph, std::span<std::uint32_t> colors);

}  // namespace zolt
