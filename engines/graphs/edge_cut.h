// Cuts a graph into parts of about the same size, through few of its edges. That may take minutes and asks
// nobody whether to go on. So servers let the program zoltdivider cut large ones, which they can kill. It
// reads
//
//   CutQuestion | where the neighbours of each vertex begin, then the end | the neighbours
//
// and answers with the part of each vertex. Without memory it ends before.
#pragma once

#include <cstdint>
#include <span>

namespace zolt {

struct CutQuestion {
  std::uint32_t vertices, parts;
};

// False without memory. `parts` may have gaps in their numbers.
bool CutFewEdges(std::span<const std::uint32_t> begins, std::span<const std::uint32_t> neighbours,
                 std::uint32_t count, std::span<std::uint32_t> parts);

}  // namespace zolt
