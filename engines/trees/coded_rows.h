// Training rows of trees in memory: each value is replaced by the code of its level or bin.
#pragma once

#include <cstdint>
#include <variant>
#include <vector>

#include "engines/trees/tree_design.h"
#include "scan/scan.h"

namespace zolt {

// A chunk of rows.
struct CodedChunk {
  // By row, the code of each column: a level of its texts or the number of a bin.
  std::variant<std::vector<std::uint8_t>, std::vector<std::uint16_t>, std::vector<std::uint32_t>> codes;
  std::vector<double> target;  // of a numeric target, less its shift
  std::size_t rows = 0;
};

// A row, with its number among the rows of all processes.
struct RowNumber {
  std::uint64_t number;
  std::uint32_t chunk, row;
};

// The training rows of this process.
struct CodedRows {
  std::vector<CodedChunk> chunks;  // each has rows, and all have codes of the same type
  std::size_t columns = 0;

  // Results of NumberRows: the number of rows of all processes, and the numbers of those in this process,
  // ascending across all lists.
  std::size_t all = 0;
  std::vector<std::vector<RowNumber>> numbers{};

  std::size_t Size() const;
};

// Reads the rows of the design. The chunks depend on the rows alone. Collective.
Status CodeRows(RequestContext& ccx, const TreeDesign& design, CodedRows& coded);

// Assigns numbers that depend on the contents of the rows, not on their places. Collective.
Status NumberRows(RequestContext& ccx, const TreeDesign& design, CodedRows& coded);

}  // namespace zolt
