// Partitions a graph with few edges between parts. This can take minutes and can't be interrupted, so servers
// run it for large graphs in the program zoltdivider, which they can kill. The program reads
//
//     CutRequest | begin of each vertex's neighbours, then the end | neighbours
//
// and writes the part of each vertex. It exits without a reply if memory runs out.
#pragma once

#include <cstdint>
#include <span>

namespace zolt {

struct CutRequest {
  std::uint32_t vertices, parts;
};

// Returns false if memory runs out. Parts may have gaps in their numbers.
bool CutGraph(std::span<const std::uint32_t> begins, std::span<const std::uint32_t> neighbours,
              std::uint32_t count, std::span<std::uint32_t> parts);

}  // namespace zolt
