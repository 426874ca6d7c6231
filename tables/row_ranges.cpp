/*
 * Finds out where the rows of each process lie in the whole table. Each process describes its
 * blocks as ranges, all lists are gathered everywhere, and every process sorts them in the same
 * way, so the resulting positions agree without further messages. NumberRows then writes these
 * positions back to the blocks of its own file. The gathering functions are collective, so all
 * processes must call them in the same order.
 */
#include "tables/row_ranges.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "runtime/process/agree.h"
#include "tables/partitions.h"

namespace zolt {

void AddRowRange(std::vector<ProcessRowRange>& rowRanges, RowRange numbers, std::int64_t rows) {
  if (rowRanges.empty()) return rowRanges.push_back({numbers, rows});
  ProcessRowRange& last = rowRanges.back();
  // Cuts off numbers that the last range already has: after 0 to 100, a range 90 to 120 begins at
  // 100 and extends the last one to 120, while 150 to 160 stays separate.
  if (numbers.IsKnown()) numbers.begin = std::max(numbers.begin, last.numbers.end);
  if (numbers.begin != last.numbers.end) return rowRanges.push_back({numbers, rows});
  // The maximum matters for a range within the last one: 20 to 50 after 0 to 100 must not shorten
  // it.
  last.numbers.end = std::max(numbers.end, last.numbers.end);
  last.rows += rows;
}

namespace {

void SetFirstRows(std::vector<PlacedRowRange>& rowRanges) {
  std::int64_t next = 0;
  // Ranges with 5, 3 and 4 rows get the first rows 0, 5 and 8.
  for (PlacedRowRange& rowRange : rowRanges) rowRange.first = std::exchange(next, next + rowRange.rows);
}

}  // namespace

std::vector<PlacedRowRange> OrderRowRanges(Communicator& grid, const std::vector<ProcessRowRange>& mine) {
  struct Entry {
    std::int64_t number;
    PlacedRowRange placed;
  };
  std::vector<Entry> entries;
  bool areKnown = true;
  const std::vector<std::vector<ProcessRowRange>> all = GatherLists(grid, mine);
  for (std::size_t owner = 0; owner < all.size(); ++owner) {
    for (std::size_t i = 0; i < all[owner].size(); ++i) {
      const ProcessRowRange& rowRange = all[owner][i];
      areKnown = areKnown && rowRange.numbers.IsKnown();
      entries.push_back({rowRange.numbers.begin, {static_cast<int>(owner), i, 0, rowRange.rows}});
    }
  }
  // A single unknown range in any process leaves all of them in the order of gathering: by
  // process, then by index.
  if (areKnown) std::ranges::stable_sort(entries, {}, &Entry::number);
  std::vector<PlacedRowRange> placed;
  for (const Entry& entry : entries) placed.push_back(entry.placed);
  SetFirstRows(placed);
  return placed;
}

std::vector<PlacedRowRange> OrderRowRanges(Communicator& grid, const std::vector<ProcessRowRange>& mine,
                                           const std::vector<char>& keys, std::size_t keyLength) {
  std::vector<PlacedRowRange> placed = OrderRowRanges(grid, mine);
  const std::vector<std::vector<char>> all = GatherLists(grid, keys);
  const auto keyOf = [&](const PlacedRowRange& rowRange) {
    // The keys are joined without separators in the order of the ranges: with 8 bytes per key, the
    // one of index 2 starts at byte 16.
    return std::string_view(all[static_cast<std::size_t>(rowRange.owner)].data() + rowRange.index * keyLength,
                            keyLength);
  };
  // Being stable, this keeps parts of a partition that have the same key in the order of the first
  // sort. The positions from that sort are then outdated and set anew.
  std::ranges::stable_sort(placed, {}, keyOf);
  SetFirstRows(placed);
  return placed;
}

std::vector<ProcessRowRange> RowRangesOf(const TableFile& file, CountedRows counted) {
  std::vector<ProcessRowRange> rowRanges;
  for (const TableFile::Place& place : file.Blocks()) {
    AddRowRange(rowRanges, place.numbers,
                counted == CountedRows::Live ? place.LiveRows() : place.block->rows);
  }
  return rowRanges;
}

namespace {

// Treats each partition as a range. The partitions of all processes are ordered by their keys.
std::vector<PlacedRowRange> OrderRowRanges(Communicator& grid, const TableFile& file,
                                           const PartitionIndex& partitions,
                                           std::vector<ProcessRowRange>& mine) {
  std::vector<char> keys;
  for (const Partition& partition : partitions.partitions) {
    ProcessRowRange& range = mine.emplace_back();
    for (const TableFile::Place& place : file.Blocks().subspan(partition.firstBlock, partition.blockCount)) {
      range.rows += place.block->rows;
    }
    // Added in the same order as the ranges in mine, so that both have the same index.
    keys.insert(keys.end(), partition.key.begin(), partition.key.end());
  }
  return OrderRowRanges(grid, mine, keys, partitions.keyLength);
}

}  // namespace

std::int64_t NumberRows(Communicator& grid, TableFile& file, const PartitionIndex* partitions) {
  std::vector<ProcessRowRange> mine;
  // Counts deleted rows too, since the loop below advances by whole blocks.
  if (!partitions) mine = RowRangesOf(file, CountedRows::All);
  const std::vector<PlacedRowRange> order =
      partitions ? OrderRowRanges(grid, file, *partitions, mine) : OrderRowRanges(grid, mine);
  std::vector<std::int64_t> firsts(mine.size());
  std::int64_t count = 0;
  for (const PlacedRowRange& rowRange : order) {
    count += rowRange.rows;
    if (rowRange.owner == grid.Rank()) firsts[rowRange.index] = rowRange.first;
  }
  std::size_t block = 0;
  for (std::size_t i = 0; i < mine.size(); ++i) {
    std::int64_t next = firsts[i];
    // The block index runs on across ranges, so these must follow the order of the blocks. A range
    // that starts at 1000 with blocks of 100 and 50 rows numbers them 1000 and 1100.
    for (const std::int64_t end = next + mine[i].rows; next < end; ++block) {
      file.NumberBlock(block, next);
      next += file.Blocks()[block].block->rows;
    }
  }
  return count;
}

}  // namespace zolt
