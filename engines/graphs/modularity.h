// Community detection with the Leiden algorithm (Traag, Waltman and van Eck, Scientific Reports 9, 2019). It
// maximizes the modularity: the share of edges within communities, minus the share expected if the vertices
// were connected at random.
#pragma once

#include <cstdint>
#include <span>

#include "engines/graphs/communities.h"

namespace zolt {

// Finds the community of each vertex, numbered below the number of vertices. If the graph has the numbers of
// edges between vertices, these count, unless they only differ by chance. Uses one thread, and always finds
// the same communities.
void MaximizeModularity(const GraphView& graph, const CommunityOptions& options,
                        std::span<std::uint32_t> found);

}  // namespace zolt
