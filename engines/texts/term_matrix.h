// Compressed sparse matrix of texts and terms. It is stored once, in tiles of neighbouring texts and terms,
// so that the vectors stay in the caches in products with the matrix and its transpose.
//
//   TermMatrix cells;
//   cells.Prepare(texts, {1, 2, 3}, weights);            // distinct amounts, and the weights of the terms
//   cells.SetBlock(block, entries);                      // for each block of texts, in any order
//   TermMatrix::Reader reader(cells);
//   for (const auto& [term, value] : reader[text]) ...
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "threads/pool.h"

namespace zolt {

class TermMatrix {
 public:
  struct Entry {
    std::uint32_t text, term;
    std::uint32_t amount;  // index in the amounts
  };
  struct Cell {
    std::uint32_t term;
    double value;
  };

  // The value of a cell is one of a few amounts, times the weight of its term.
  void Prepare(std::uint32_t texts, std::vector<double> itsAmounts, std::vector<double> itsWeights);
  std::size_t Blocks() const { return blocks.size(); }
  // Returns the first text of a block and the end.
  std::pair<std::uint32_t, std::uint32_t> TextsOf(std::size_t block) const;
  // Sets the cells of a block. Entries must be ordered by text. Different blocks may be set concurrently.
  void SetBlock(std::size_t block, std::span<const Entry> entries);

  std::size_t Terms() const { return weights.size(); }
  std::uint64_t TextsWithTerms() const;

  // Computes y = XX'x for this matrix X of terms and texts, where x and y have `width` numbers for each term.
  // The result doesn't depend on the number of threads.
  Status Multiply(ThreadPool& pool, const double* x, std::size_t width, double* y) const;

  // Decompresses the cells of single texts, ordered by term. Fastest for successive texts. Not thread-safe.
  class Reader {
   public:
    explicit Reader(const TermMatrix& its) : cells(its) {}
    std::span<const Cell> operator[](std::uint32_t text);

   private:
    void Open(std::size_t next);

    const TermMatrix& cells;
    std::size_t block = SIZE_MAX;
    std::vector<std::size_t> begins;  // of the texts of the block, then the end
    std::vector<Cell> found;
  };

 private:
  // A cell: the index of its amount, its text in the block and its term in the tile share one number.
  using Packed = std::uint32_t;
  struct Block {
    std::vector<std::size_t> begins;  // of its tiles, then the end
    std::vector<Packed> cells;
    std::uint32_t texts = 0;  // with terms

    std::span<const Packed> Tile(std::size_t tile) const {
      return std::span(cells).subspan(begins[tile], begins[tile + 1] - begins[tile]);
    }
  };

  std::size_t Tiles() const { return ((Terms() - 1) >> termBits) + 1; }
  std::uint32_t TermOf(Packed cell) const { return cell & ((Packed{1} << termBits) - 1); }
  std::uint32_t TextOf(Packed cell) const { return cell >> termBits & ((Packed{1} << textBits) - 1); }

  std::vector<double> amounts, weights;
  std::uint32_t textCount = 0;
  int textBits = 0, termBits = 0;
  std::vector<Block> blocks;
};

}  // namespace zolt
