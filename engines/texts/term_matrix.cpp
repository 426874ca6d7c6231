/*
 * Stores the cells of texts and terms as packed 32-bit numbers, grouped into blocks of texts and,
 * within these, into tiles of terms. Prepare fixes how the bits are divided and must come first;
 * SetBlock then sorts the entries of one block into its tiles. Multiply runs over the same tiles
 * twice, from terms to texts and back, so no transposed copy is needed. Reader goes the other way
 * and unpacks a block into cells grouped by text.
 */
#include "engines/texts/term_matrix.h"

#include <algorithm>
#include <bit>
#include <memory>
#include <numeric>

#include "host/api/clones.h"
#include "host/api/interruption.h"

namespace zolt {
namespace {

// Number of bits for a tile's texts or terms: small enough for plenty of parallel jobs and for vectors that
// fit into the caches.
int BitsOf(std::size_t count, int most) {
  // 100000 texts give 100000 / 64 = 1562, thus 11 bits and 49 blocks of up to 2048 texts; 1000
  // texts give 15, thus 4 bits and 63 blocks of up to 16. Fewer than 64 give 0 bits, one row per
  // tile.
  constexpr std::size_t kChunks = 64;
  constexpr int kInCaches = 11;
  return std::min({static_cast<int>(std::bit_width(count / kChunks)), kInCaches, most});
}

// Extracts the row in the source or target vector from a cell.
struct Side {
  int shift, bits;
  std::size_t RowOf(std::uint32_t cell) const { return cell >> shift & ((std::uint32_t{1} << bits) - 1); }
};

// For each cell, adds the product of its value and its row of x to its row of y.
ZOLT_CLONES void AddRows(std::span<const std::uint32_t> cells, const double* amounts, int amountShift,
                         const double* weights, int termBits, Side from, const double* x, Side to, double* y,
                         std::size_t width) {
  constexpr std::size_t kAtOnce = 8;
  const std::uint32_t termMask = (std::uint32_t{1} << termBits) - 1;
  for (const std::uint32_t cell : cells) {
    const double value = amounts[std::uint64_t{cell} >> amountShift] * weights[cell & termMask];
    const double* const source = x + from.RowOf(cell) * width;
    double* const target = y + to.RowOf(cell) * width;
    std::size_t i = 0;
    for (; i + kAtOnce <= width; i += kAtOnce) {
      // The products are complete before the target is written, so the compiler can use vector
      // instructions here without knowing whether x and y overlap.
      double parts[kAtOnce];
      for (std::size_t k = 0; k < kAtOnce; ++k) parts[k] = value * source[i + k];
      for (std::size_t k = 0; k < kAtOnce; ++k) target[i + k] += parts[k];
    }
    for (; i < width; ++i) target[i] += value * source[i];
  }
}

}  // namespace

void TermMatrix::Prepare(std::uint32_t texts, std::vector<double> itsAmounts,
                         std::vector<double> itsWeights) {
  amounts = std::move(itsAmounts);
  weights = std::move(itsWeights);
  textCount = texts;
  // Bits for the largest index, not for the count: 3 amounts need 2 bits. At least 1 is assumed,
  // as 0 - 1 would wrap around.
  const int amountBits = std::bit_width(std::max<std::size_t>(amounts.size(), 1) - 1);
  // Texts and terms share what the amounts leave of the 32 bits. 5000 amounts take 13 bits, so at
  // most 9 remain for each of the two.
  const int most = (32 - amountBits) / 2;
  textBits = BitsOf(texts, most);
  termBits = BitsOf(Terms(), most);
  // Without texts or terms there are no blocks, and the other methods then avoid Tiles(), which
  // would wrap around for 0 terms.
  blocks.assign(texts == 0 || weights.empty() ? 0 : ((texts - 1) >> textBits) + 1, {});
}

std::pair<std::uint32_t, std::uint32_t> TermMatrix::TextsOf(std::size_t block) const {
  // In 64 bits, since the end of the last block can exceed 32 bits before it is limited to the
  // number of texts.
  const std::uint64_t begin = std::uint64_t{block} << textBits, end = std::uint64_t{block + 1} << textBits;
  return {static_cast<std::uint32_t>(begin),
          static_cast<std::uint32_t>(std::min<std::uint64_t>(end, textCount))};
}

// A counting sort by tile that keeps the order of the entries within a tile. Entries for tiles 1,
// 0, 1 of three give the begins 0, 1, 3, 3. The number of texts is added to, so set a block only
// once after Prepare.
void TermMatrix::SetBlock(std::size_t block, std::span<const Entry> entries) {
  Block& made = blocks[block];
  const std::uint32_t first = TextsOf(block).first;
  made.begins.assign(Tiles() + 1, 0);
  for (const Entry& entry : entries) ++made.begins[(entry.term >> termBits) + 1];
  std::partial_sum(made.begins.begin(), made.begins.end(), made.begins.begin());
  CheckCapacity(made.cells, entries.size());
  made.cells.resize(entries.size());
  std::vector<std::size_t> next = made.begins;
  // No text has this index, so the first entry counts as a new text. Later ones count when the
  // text changes, which is why entries must be ordered by text.
  std::uint32_t last = textCount;
  for (const Entry& entry : entries) {
    made.texts += std::exchange(last, entry.text) != entry.text;
    // With 4 bits each for text and term, amount 2, text 5 and term 3 become 2 * 256 + 5 * 16 + 3
    // = 595.
    const auto amount = static_cast<Packed>(std::uint64_t{entry.amount} << (textBits + termBits));
    made.cells[next[entry.term >> termBits]++] =
        amount | (entry.text - first) << termBits | TermOf(entry.term);
  }
}

std::uint64_t TermMatrix::TextsWithTerms() const {
  std::uint64_t count = 0;
  for (const Block& block : blocks) count += block.texts;
  return count;
}

// For up to 64 blocks at a time, the first pass computes X'x for their texts and the second adds X
// times these sums to y. Jobs of the first pass write only to their own block's sums, and jobs of
// the second only to their own tile's rows of y, always adding blocks in ascending order. So
// neither needs locks, and rounding is the same for any number of threads.
Status TermMatrix::Multiply(ThreadPool& pool, const double* x, std::size_t width, double* y) const {
  constexpr std::size_t kBlocksAtOnce = 64;  // limits the memory for intermediate products
  const Side texts{termBits, textBits}, terms{0, termBits};
  const std::size_t sizeOfBlock = width << textBits, sizeOfTile = width << termBits;
  const auto add = [&](std::size_t block, std::size_t tile, Side from, const double* source, Side to,
                       double* target) {
    AddRows(blocks[block].Tile(tile), amounts.data(), textBits + termBits, &weights[tile << termBits],
            termBits, from, source, to, target, width);
  };
  const std::size_t room = std::min(kBlocksAtOnce, blocks.size()) * sizeOfBlock;
  CheckInterruption(room * sizeof(double));
  const auto ofTexts = std::make_unique_for_overwrite<double[]>(room);
  // The loop below, which otherwise clears y, doesn't run without blocks.
  if (blocks.empty()) std::fill_n(y, Terms() * width, 0);
  for (std::size_t first = 0; first < blocks.size(); first += kBlocksAtOnce) {
    const std::size_t count = std::min(kBlocksAtOnce, blocks.size() - first);
    std::size_t jobs = 0;
    for (std::size_t i = 0; i < count; ++i) jobs += blocks[first + i].cells.size() / 4096;
    RETURN_IF_FAILED(RunJobs(pool, count, jobs, [&](std::size_t i) {
      double* const sums = &ofTexts[i * sizeOfBlock];
      std::fill_n(sums, sizeOfBlock, 0);
      for (std::size_t tile = 0; tile < Tiles(); ++tile) {
        add(first + i, tile, terms, x + tile * sizeOfTile, texts, sums);
      }
      return Status();
    }));
    RETURN_IF_FAILED(RunJobs(pool, Tiles(), jobs, [&](std::size_t tile) {
      const std::size_t begin = tile * sizeOfTile;
      // Only the first group of blocks clears y, as later groups add to it. The last tile may have
      // fewer terms than the others, hence the limit.
      if (first == 0) std::fill_n(y + begin, std::min(sizeOfTile, Terms() * width - begin), 0);
      for (std::size_t i = 0; i < count; ++i) {
        add(first + i, tile, texts, &ofTexts[i * sizeOfBlock], terms, y + begin);
      }
      return Status();
    }));
  }
  return {};
}

// The text must be below the number of texts. The returned span points into the reader's buffer
// and is overwritten when a text of another block is read.
std::span<const TermMatrix::Cell> TermMatrix::Reader::operator[](std::uint32_t text) {
  if (cells.blocks.empty()) return {};
  if (const std::size_t next = text >> cells.textBits; next != block) Open(next);
  const std::size_t place = text - cells.TextsOf(block).first;
  return std::span(found).subspan(begins[place], begins[place + 1] - begins[place]);
}

void TermMatrix::Reader::Open(std::size_t next) {
  const Block& its = cells.blocks[next];
  block = next;
  begins.assign((std::size_t{1} << cells.textBits) + 1, 0);
  for (const Packed cell : its.cells) ++begins[cells.TextOf(cell) + 1];
  std::partial_sum(begins.begin(), begins.end(), begins.begin());
  CheckCapacity(found, its.cells.size());
  found.resize(its.cells.size());
  std::vector<std::size_t> places = begins;
  // Going through the tiles in ascending order puts the cells of a text in order of their tiles.
  // Within a tile they keep the order of SetBlock's entries, so they are ordered by term if those
  // of each text were.
  for (std::size_t tile = 0; tile < cells.Tiles(); ++tile) {
    for (const Packed cell : its.Tile(tile)) {
      const std::size_t term = (tile << cells.termBits) + cells.TermOf(cell);
      const std::size_t amount = std::uint64_t{cell} >> (cells.textBits + cells.termBits);
      found[places[cells.TextOf(cell)]++] = {static_cast<std::uint32_t>(term),
                                             cells.amounts[amount] * cells.weights[term]};
    }
  }
}

}  // namespace zolt
