// Distribution of a table's rows over the processes of a grid. Each process has ranges of consecutive rows;
// the numbers of the rows define the order of all ranges.
#pragma once

#include <cstdint>
#include <vector>

#include "host/api/grid.h"
#include "tables/file.h"

namespace zolt {

struct PartitionIndex;

// Consecutive rows of one process.
struct ProcessRowRange {
  RowRange numbers{};
  std::int64_t rows = 0;  // existing or visible rows, which may be fewer than `numbers`
};

// Appends rows to the ranges of a process, extending the last range if possible.
void AddRowRange(std::vector<ProcessRowRange>& rowRanges, RowRange numbers, std::int64_t rows);

// The position of a range among those of all processes.
struct PlacedRowRange {
  int owner;
  std::size_t index;   // among the ranges of its process
  std::int64_t first;  // number of rows before it
  std::int64_t rows;
};

// Orders the ranges of all processes by their row numbers or, if these are unknown, by process. Collective;
// all processes get the same result.
std::vector<PlacedRowRange> OrderRowRanges(Communicator& grid, const std::vector<ProcessRowRange>& mine);
// The same, ordered by keys with `keyLength` bytes each.
std::vector<PlacedRowRange> OrderRowRanges(Communicator& grid, const std::vector<ProcessRowRange>& mine,
                                           const std::vector<char>& keys, std::size_t keyLength);

// The ranges of a file, with the number of live rows or of all rows.
enum class CountedRows { Live, All };
std::vector<ProcessRowRange> RowRangesOf(const TableFile& file, CountedRows counted);

// Numbers the rows of a file consecutively from 0, by partition if it has partitions, and returns the number
// of rows in all processes. Collective.
std::int64_t NumberRows(Communicator& grid, TableFile& file, const PartitionIndex* partitions = nullptr);

}  // namespace zolt
