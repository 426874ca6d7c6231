// The rows from which trees grow, held by the process: of each value only its level.
#pragma once

#include <cstdint>
#include <variant>
#include <vector>

#include "engines/trees/tree_design.h"
#include "scan/scan.h"

namespace zolt {

// Rows that lie together.
struct CodedPiece {
  // Row by row, a code for each column: a level of its texts or the number of a bin.
  std::variant<std::vector<std::uint8_t>, std::vector<std::uint16_t>, std::vector<std::uint32_t>> codes;
  std::vector<double> target;  // of a target with numbers, without its shift
  std::size_t rows = 0;
};

// A row, by its number among those of all processes.
struct RowNumber {
  std::uint64_t number;
  std::uint32_t piece, row;
};

struct CodedRows {
  std::vector<CodedPiece> pieces;
  std::size_t columns = 0;

  // What NumberRows finds: how many rows all processes have, and the numbers of those here, ascending over
  // all lists.
  std::size_t all = 0;
  std::vector<std::vector<RowNumber>> numbers{};

  std::size_t Size() const;
};

// Reads the rows of the design. The pieces depend on the rows alone. Collective.
Status CodeRows(RequestContext& ccx, const TreeDesign& design, CodedRows& coded);

// The numbers follow from what the rows have, and not from where they are. Collective.
Status NumberRows(RequestContext& ccx, const TreeDesign& design, CodedRows& coded);

}  // namespace zolt
