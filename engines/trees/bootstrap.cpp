#include "engines/trees/bootstrap.h"

#include <algorithm>
#include <utility>

#include "numeric/random/stream.h"
#include "numeric/random/variates.h"

namespace zolt {
namespace {

// Bootstrap sample of the rows of all processes. It is drawn block by block, so that only the counts of one
// block are in memory.
class RowDraws {
 public:
  RowDraws(double fraction, std::size_t rows, std::uint64_t itsSeed) : all(rows), seed(itsSeed) {
    shares.seed = seed;
    (void)zmrsrnd(&shares);
    left = static_cast<std::size_t>(fraction * static_cast<double>(all));
    if (left == 0) left = all;
  }

  // Returns how often the sample contains a row. Rows must ascend from call to call.
  std::uint8_t Of(std::uint64_t row) {
    while (row >= begin + times.size()) DrawNext();
    return times[row - begin];
  }

 private:
  static constexpr std::size_t kBlock = 1 << 16;

  void DrawNext() {
    begin += times.size();
    times.assign(std::min(kBlock, all - begin), 0);
    const std::size_t draws = Share(times.size(), all - begin);
    left -= draws;
    // Each process draws for the rows of all processes, so hashes are used: a stream would be too slow.
    const std::uint64_t key = fmix64(seed ^ fmix64(begin + 1));
    for (std::size_t i = 0; i < draws; ++i) ++times[(fmix64(key + i) >> 32) * times.size() >> 32];
  }

  // Draws how many of the remaining draws fall among the first `some` rows.
  std::size_t Share(std::size_t some, std::size_t rows) {
    if (some == rows || left == 0) return left;
    const double share = static_cast<double>(some) / static_cast<double>(rows);
    return static_cast<std::size_t>(GetOneVariateBINOMIAL(&shares, static_cast<std::int64_t>(left), share));
  }

  const std::size_t all;
  const std::uint64_t seed;
  MRStruct shares{};
  std::size_t left;
  std::size_t begin = 0;
  std::vector<std::uint8_t> times{};  // of the rows of a block
};

}  // namespace

std::vector<std::vector<std::uint8_t>> CountDraws(const CodedRows& coded, double fraction,
                                                  std::uint64_t seed) {
  std::vector<std::vector<std::uint8_t>> times;
  for (const CodedChunk& chunk : coded.chunks) times.emplace_back(chunk.rows);
  RowDraws draws(fraction, coded.all, seed);
  for (const std::vector<RowNumber>& rows : coded.numbers) {
    for (const RowNumber& row : rows) times[row.chunk][row.row] = draws.Of(row.number);
  }
  return times;
}

void DrawSubset(KeyedRandom random, std::size_t wanted, std::vector<std::uint32_t>& columns) {
  wanted = std::min(wanted, columns.size());
  for (std::size_t i = 0; i < wanted; ++i)
    std::swap(columns[i], columns[i + random.Below(columns.size() - i)]);
  columns.resize(wanted);
  std::ranges::sort(columns);
}

}  // namespace zolt
