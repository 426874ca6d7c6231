// Graph partitioning: divides a connected graph into parts of about the same size with few edges between
// them.
#pragma once

#include <cstdint>
#include <span>

#include "engines/graphs/graph.h"

namespace zolt {

// With a border, the last part is a vertex separator: no edge connects two of the other parts.
enum class Border { None, OfVertices };

// Finds at most `most` parts, numbered from 0 without gaps.
Status PartitionGraph(const GraphView& graph, std::uint32_t most, Border border,
                      std::span<std::uint32_t> parts);

}  // namespace zolt
