// Divides a connected graph into parts of about the same size with few edges between them. This is graph
// partitioning.
#pragma once

#include <cstdint>
#include <span>

#include "engines/graphs/graph.h"

namespace zolt {

// With a border the last part is what keeps the others apart: no edge leads from one of these to another.
enum class Border { None, OfVertices };

// At most so many parts, numbered from 0 on without gaps.
Status DivideGraph(const GraphView& graph, std::uint32_t most, Border border, std::span<std::uint32_t> parts);

}  // namespace zolt
