/*
 * Cuts rows into contiguous chunks of similar work by binary search over the running count of
 * entries and rows.
 */
#include "sparse/sparse_matrix.h"

namespace zolt {

std::vector<std::uint32_t> SplitEvenly(std::span<const std::size_t> begins, std::size_t maxChunks) {
  constexpr std::size_t kMinWorkPerChunk = 4096;  // entries and rows per chunk
  const std::size_t rows = begins.size() - 1, work = begins.back() + rows;
  // `maxChunks` must be at least 1; work of 10000 gives 2 chunks.
  const std::size_t chunks = std::clamp(work / kMinWorkPerChunk, std::size_t{1}, maxChunks);
  std::vector<std::uint32_t> cuts{0};
  for (std::size_t i = 1; i < chunks; ++i) {
    std::size_t begin = cuts.back(), end = rows;
    while (begin < end) {
      const std::size_t middle = std::midpoint(begin, end);
      // A huge row can span several targets, which yields equal cuts and thus empty chunks.
      begins[middle] + middle < work* i / chunks ? begin = middle + 1 : end = middle;
    }
    cuts.push_back(static_cast<std::uint32_t>(begin));
  }
  cuts.push_back(static_cast<std::uint32_t>(rows));
  return cuts;
}

}  // namespace zolt
