/*
 * Determines the number of row chunks for an aggregation and the starting points of samples.
 */
#include "groups/hash_aggregation.h"

namespace zolt {

std::vector<RowChunk> SplitForAggregation(const RowSource& source) {
  constexpr std::int64_t kMostRows = std::int64_t{1} << 18;
  constexpr std::int64_t kLeastRows = std::int64_t{1} << 12;
  constexpr std::int64_t kUsualChunks = 64;
  const std::int64_t rows = source.file ? source.file->LocalRows() : 0;
  // 20,000 rows give 4 chunks and a million give 64; 2^25 rows give 128, by kMostRows.
  const std::int64_t few = std::clamp(rows / kLeastRows, std::int64_t{1}, kUsualChunks);
  return DivideRowsEvenly(source, static_cast<std::size_t>(std::max(few, rows / kMostRows)));
}

BlockRowRange SampleRange(const BlockRowRange& run, std::size_t sampleNumber) {
  const auto choices = static_cast<std::size_t>(run.end - run.begin) / SelectedRows::kMost;
  // A run shorter than a batch starts at its beginning, without a modulo by zero.
  const std::size_t batch = choices == 0 ? 0 : HashOfKey({}, sampleNumber) % choices;
  return {run.place, run.begin + static_cast<std::int64_t>(batch * SelectedRows::kMost), run.end};
}

}  // namespace zolt
