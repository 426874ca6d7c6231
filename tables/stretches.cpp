/*
 * Joins the blocks of a process to stretches, gathers those of all processes, and sorts them to
 * find how many rows stand before each. NumberRows carries these counts back to the blocks of its
 * own process. Each process derives the order from the same gathered lists, so all must make these
 * calls together.
 */
#include "tables/stretches.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "runtime/process/agree.h"
#include "tables/partitions.h"

namespace zolt {

void AddStretch(std::vector<Stretch>& stretches, RowRange numbers, std::int64_t rows) {
  if (stretches.empty()) return stretches.push_back({numbers, rows});
  Stretch& last = stretches.back();
  // Cuts off numbers that the last stretch already covers: after 0 to 10, the range 5 to 20 begins
  // at 10 and is joined, while 12 to 20 leaves a gap and stands alone.
  if (numbers.IsKnown()) numbers.begin = std::max(numbers.begin, last.numbers.end);
  if (numbers.begin != last.numbers.end) return stretches.push_back({numbers, rows});
  // A range inside the last one, such as 5 to 8 in 0 to 10, must not move the end back.
  last.numbers.end = std::max(numbers.end, last.numbers.end);
  last.rows += rows;
}

namespace {

void SetFirstRows(std::vector<PlacedStretch>& stretches) {
  std::int64_t next = 0;
  // exchange hands out the sum before this stretch: rows of 3, 5 and 2 get 0, 3 and 8.
  for (PlacedStretch& stretch : stretches) stretch.first = std::exchange(next, next + stretch.rows);
}

}  // namespace

std::vector<PlacedStretch> PutInOrder(Communicator& grid, const std::vector<Stretch>& mine) {
  struct Entry {
    std::int64_t number;
    PlacedStretch placed;
  };
  std::vector<Entry> entries;
  bool areKnown = true;
  const std::vector<std::vector<Stretch>> all = GatherLists(grid, mine);
  for (std::size_t owner = 0; owner < all.size(); ++owner) {
    for (std::size_t i = 0; i < all[owner].size(); ++i) {
      const Stretch& stretch = all[owner][i];
      // One unknown range in any process is enough to keep the gathered order: by owner, then by
      // index.
      areKnown = areKnown && stretch.numbers.IsKnown();
      entries.push_back({stretch.numbers.begin, {static_cast<int>(owner), i, 0, stretch.rows}});
    }
  }
  if (areKnown) std::ranges::stable_sort(entries, {}, &Entry::number);
  std::vector<PlacedStretch> placed;
  for (const Entry& entry : entries) placed.push_back(entry.placed);
  SetFirstRows(placed);
  return placed;
}

std::vector<PlacedStretch> PutInOrder(Communicator& grid, const std::vector<Stretch>& mine,
                                      const std::vector<char>& keys, std::size_t keyLength) {
  std::vector<PlacedStretch> placed = PutInOrder(grid, mine);
  const std::vector<std::vector<char>> all = GatherLists(grid, keys);
  const auto keyOf = [&](const PlacedStretch& stretch) {
    // The key of a stretch is found by its index, so `keys` must hold one for each entry of
    // `mine`, in the same order.
    return std::string_view(all[static_cast<std::size_t>(stretch.owner)].data() + stretch.index * keyLength,
                            keyLength);
  };
  // Being stable, this leaves equal keys in the order of their numbers. The first rows must then
  // be counted again.
  std::ranges::stable_sort(placed, {}, keyOf);
  SetFirstRows(placed);
  return placed;
}

std::vector<Stretch> StretchesOf(const TableFile& file, CountedRows counted) {
  std::vector<Stretch> stretches;
  for (const TableFile::Place& place : file.Blocks()) {
    AddStretch(stretches, place.numbers, counted == CountedRows::Live ? place.LiveRows() : place.block->rows);
  }
  return stretches;
}

namespace {

// Treats each partition as a range. The partitions of all processes are ordered by their keys.
std::vector<PlacedStretch> PutInOrder(Communicator& grid, const TableFile& file,
                                      const PartitionIndex& partitions, std::vector<Stretch>& mine) {
  std::vector<char> keys;
  for (const Partition& partition : partitions.partitions) {
    Stretch& range = mine.emplace_back();
    for (const TableFile::Place& place : file.Blocks().subspan(partition.firstBlock, partition.blockCount)) {
      range.rows += place.block->rows;
    }
    keys.insert(keys.end(), partition.key.begin(), partition.key.end());
  }
  return PutInOrder(grid, mine, keys, partitions.keyLength);
}

}  // namespace

std::int64_t NumberRows(Communicator& grid, TableFile& file, const PartitionIndex* partitions) {
  std::vector<Stretch> mine;
  // Counts deleted rows too, because the loop below advances by the full number of rows in each
  // block.
  if (!partitions) mine = StretchesOf(file, CountedRows::All);
  const std::vector<PlacedStretch> order =
      partitions ? PutInOrder(grid, file, *partitions, mine) : PutInOrder(grid, mine);
  // Must come after the ordering, which fills `mine` if there are partitions.
  std::vector<std::int64_t> firsts(mine.size());
  std::int64_t count = 0;
  for (const PlacedStretch& stretch : order) {
    count += stretch.rows;
    if (stretch.owner == grid.Rank()) firsts[stretch.index] = stretch.first;
  }
  std::size_t block = 0;
  for (std::size_t i = 0; i < mine.size(); ++i) {
    std::int64_t next = firsts[i];
    // `block` runs on across the stretches, so these must cover the blocks in file order. If 5
    // rows from 10 on lie in blocks of 2 and 3, the blocks get 10 and 12.
    for (const std::int64_t end = next + mine[i].rows; next < end; ++block) {
      file.NumberBlock(block, next);
      next += file.Blocks()[block].block->rows;
    }
  }
  return count;
}

}  // namespace zolt
