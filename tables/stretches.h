// How the rows of a table lie in the processes of a grid: each has some that follow each other, and between
// those come rows of others. Their numbers tell the order.
#pragma once

#include <cstdint>
#include <vector>

#include "host/api/grid.h"
#include "tables/file.h"

namespace zolt {

struct PartitionIndex;

// Rows of one process that no others stand between.
struct Stretch {
  RowRange numbers{};
  std::int64_t rows = 0;  // that are there, or that somebody sees
};

// Puts rows behind those of other stretches of a process, as part of the last one if they can be.
void AddStretch(std::vector<Stretch>& stretches, RowRange numbers, std::int64_t rows);

// One among those of all processes.
struct PlacedStretch {
  int owner;
  std::size_t index;   // among those of its owner
  std::int64_t first;  // how many rows stand before it
  std::int64_t rows;
};

// In the order of their numbers; where these aren't known, the processes follow each other. Collective, and
// all get the same.
std::vector<PlacedStretch> PutInOrder(Communicator& grid, const std::vector<Stretch>& mine);
// The same in the order of keys, which have so many bytes each.
std::vector<PlacedStretch> PutInOrder(Communicator& grid, const std::vector<Stretch>& mine,
                                      const std::vector<char>& keys, std::size_t keyLength);

// Those of the live rows of a file, or of all that it has.
enum class CountedRows { Live, All };
std::vector<Stretch> StretchesOf(const TableFile& file, CountedRows counted);

// Numbers the rows of a file from 0 on, without gaps, and tells how many there are: in the order of their
// partitions, if they have some. Collective.
std::int64_t NumberRows(Communicator& grid, TableFile& file, const PartitionIndex* partitions = nullptr);

}  // namespace zolt
