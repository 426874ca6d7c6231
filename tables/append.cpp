/*
 * Adds rows by building a second TableFile that replaces table.file only at the end, so an early
 * return leaves the table with its old file and index. Without partitions, AddRows puts the new
 * rows behind a share of the old file. Otherwise the added rows are partitioned first, and
 * PartitionMerger walks both indexes by key. It shares old blocks and appends added ones, or lets
 * MergeRows and BlockMerger weave the two together where both sides have the key and the order has
 * columns.
 */
#include "tables/append.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <utility>

#include "tables/block_memory.h"
#include "tables/partitions.h"

namespace zolt {
namespace {

using Blocks = std::span<const TableFile::Place>;
using Rows = std::vector<const std::byte*>;

// `firstBlock`: first block of the partition to which the rows belong. Unpartitioned rows are numbered,
// starting with `rowsBefore`, the number of existing rows in all processes.
Status AddRows(Blocks blocks, TableFile& target, std::size_t firstBlock, std::int64_t rowsBefore = -1) {
  constexpr std::size_t kWorthSharing = std::size_t{512} << 10;
  std::vector<std::byte> small;  // consecutive rows of small blocks, which are appended together
  std::int64_t next = -1;        // number of the row after them
  BlockReader reader;
  // `next` is the number after the gathered rows, so the first of them has `next - count`: 100
  // rows from 1000 and 50 from 1100 give 1150 - 150 = 1000. Unnumbered rows keep -1.
  const auto appendSmall = [&] {
    const auto count = static_cast<std::int64_t>(small.size() / target.RowLength());
    const Status status = target.AppendRows(small, firstBlock, next < 0 ? next : next - count);
    small.clear();
    return status;
  };
  for (const TableFile::Place& place : blocks) {
    const FileBlock& rows = *place.block;
    const std::int64_t firstNumber = place.numbers.IsKnown() ? place.numbers.begin : place.firstRow;
    const std::int64_t number = rowsBefore < 0 ? rowsBefore : rowsBefore + firstNumber;
    const bool isSmall = rows.bytes < kWorthSharing;
    // Gathered rows go out before a large block to keep the order, at a gap in the numbers because
    // they get one consecutive range, and once they reach 512 KiB. Without numbers, both sides are
    // -1 and never differ.
    if (!isSmall || number != next || small.size() >= kWorthSharing) RETURN_IF_FAILED(appendSmall());
    if (isSmall) {
      const std::byte* const plain = reader.ResolveView(rows, target.Limit());
      if (!plain) return ZOLT_E_NO_MEMORY;
      small.insert(small.end(), plain, plain + rows.bytes);
      next = number < 0 ? number : number + rows.rows;
    } else if (rows.compressed) {
      target.ShareBlock(place.block, nullptr, RowRange::From(number, rows.rows));
    } else {
      RETURN_IF_FAILED(target.AddBlockToFile(rows.stored, rows.bytes, number));
    }
  }
  return appendSmall();
}

// Merges sorted rows into a block.
class BlockMerger {
 public:
  BlockMerger(const RowOrder& rowOrder, TableFile& file) : order(rowOrder), target(file) {}

  // `first`: pointer to the rows of the block.
  Status Merge(const TableFile::Place& place, const std::byte* first,
               std::span<const std::byte* const> added) {
    Rows old, merged;
    for (std::size_t at = 0; at < place.block->bytes; at += target.RowLength()) old.push_back(first + at);
    // Of rows that compare equal, std::ranges::merge takes those of the first range first, so old
    // rows stay before added ones.
    std::ranges::merge(old, added, std::back_inserter(merged), std::cref(order));
    const std::size_t bytes = merged.size() * target.RowLength();
    RETURN_IF_FAILED(target.Limit().CheckMemLimit(static_cast<double>(bytes)));
    const std::size_t chunks = bytes / kLargestBlock + 1;  // of about equal size
    for (std::size_t chunk = 0; chunk < chunks; ++chunk) {
      // Multiplying before dividing leaves no row out: 10 rows in 3 chunks become 0-3, 3-6 and
      // 6-10.
      const std::size_t begin = merged.size() * chunk / chunks, end = merged.size() * (chunk + 1) / chunks;
      AddBlock(std::span(merged).subspan(begin, end - begin), place, first);
    }
    return {};
  }

 private:
  void AddBlock(std::span<const std::byte* const> rows, const TableFile::Place& origin,
                const std::byte* first) {
    RowMemory memory(rows.size() * target.RowLength());
    std::vector<RowMark> marks;
    std::byte* next = memory.data();
    for (const std::byte* const row : rows) {
      next = std::copy_n(row, target.RowLength(), next);
      if (!origin.marks) continue;
      // Rows that lie within the old block keep their marks: with rows of 16 bytes, the one at
      // first + 48 takes mark 3. The function objects also order pointers into different arrays,
      // for which the built-in operators promise nothing.
      const bool isOld =
          std::greater_equal<>()(row, first) && std::less<>()(row, first + origin.block->bytes);
      const auto number = static_cast<std::size_t>(row - first) / target.RowLength();
      marks.push_back(isOld ? origin.marks->marks[number] : RowMark::Live);
    }
    auto block = target.MakeBlock(std::move(memory), rows.size() * target.RowLength());
    if (block) target.ShareBlock(std::move(block), RowMarks::Of(std::move(marks)));
  }

  const RowOrder& order;
  TableFile& target;
};

// Blocks that get no new rows are shared, so rows that arrive in sorted order are as fast as without an
// order.
Status MergeRows(Blocks old, Blocks added, const RowOrder& order, TableFile& target) {
  const std::size_t firstBlock = target.Blocks().size(), rowLength = target.RowLength();
  Rows rows;
  for (const TableFile::Place& place : added) {
    const std::byte* const first = place.block->stored.data();
    for (std::size_t at = 0; at < place.block->bytes; at += rowLength) rows.push_back(first + at);
  }
  std::span<const std::byte* const> left(rows);
  BlockReader reader;
  for (const TableFile::Place& place : old) {
    const std::byte* const first = reader.ResolveView(*place.block, target.Limit());
    if (!first) return ZOLT_E_NO_MEMORY;
    const std::byte* const last = first + place.block->bytes - rowLength;
    const auto isBefore = [&](const std::byte* row) { return order(row, last); };
    // Added rows strictly before the last old row belong in this block. If that is 20 and 5, 12,
    // 20, 30 are left, count is 2; the added 20 goes on and lands behind the old rows equal to it.
    // The binary search needs `left` sorted.
    const auto count = static_cast<std::size_t>(std::ranges::partition_point(left, isBefore) - left.begin());
    if (count == 0) {
      target.ShareBlock(place.block, place.marks);
    } else {
      RETURN_IF_FAILED(BlockMerger(order, target).Merge(place, first, left.first(count)));
      left = left.subspan(count);
    }
  }
  // Nothing was merged, so the added rows all follow the old ones and can be taken block by block.
  if (left.size() == rows.size()) return AddRows(added, target, firstBlock);
  // At least one row, or the loop would not advance when a row is longer than kLargestBlock.
  const std::size_t most = std::max(kLargestBlock / rowLength, std::size_t{1});
  while (!left.empty()) {
    std::vector<std::byte> behind;
    const auto some = left.first(std::min(left.size(), most));
    for (const std::byte* const row : some) behind.insert(behind.end(), row, row + rowLength);
    RETURN_IF_FAILED(target.AppendRows(behind, firstBlock));
    left = left.subspan(some.size());
  }
  return {};
}

// Merges the partitions of a table with those of the added rows, in the order of their keys.
class PartitionMerger {
 public:
  PartitionMerger(const ServerTable& table, const ServerTable& added, TableFile& file, PartitionIndex& result)
      : old(table), fresh(added), target(file), index(result) {}

  Status Merge() {
    auto mine = old.partitions->partitions.begin();
    const auto end = old.partitions->partitions.end();
    // Both indexes must ascend by key. Old partitions before the added key are passed on first,
    // then equal keys are joined: old a, c and added b, c give a, b and one c from both.
    for (const Partition& partition : fresh.partitions->partitions) {
      for (; mine != end && mine->key < partition.key; ++mine) RETURN_IF_FAILED(Add(&*mine, nullptr));
      const bool isKnown = mine != end && mine->key == partition.key;
      RETURN_IF_FAILED(Add(isKnown ? &*mine++ : nullptr, &partition));
    }
    for (; mine != end; ++mine) RETURN_IF_FAILED(Add(&*mine, nullptr));
    return {};
  }

 private:
  static Blocks BlocksOf(const Partition* partition, const ServerTable& table) {
    if (!partition) return {};
    return table.file->Blocks().subspan(partition->firstBlock, partition->blockCount);
  }

  Status Add(const Partition* mine, const Partition* added) {
    // Taken before anything is added, as the index entry is made of differences: if the target
    // grows from 12 to 15 blocks, firstBlock is 12 and blockCount 3.
    const std::size_t firstBlock = target.Blocks().size();
    const std::int64_t firstRow = target.LocalRows();
    const Blocks blocks = BlocksOf(mine, old), more = BlocksOf(added, fresh);
    if (mine && added && old.partitions->order->HasColumns()) {
      RETURN_IF_FAILED(MergeRows(blocks, more, *old.partitions->order, target));
    } else {
      for (const TableFile::Place& place : blocks) target.ShareBlock(place.block, place.marks);
      RETURN_IF_FAILED(AddRows(more, target, firstBlock));
    }
    index.partitions.push_back({.key = mine ? mine->key : added->key,
                                .firstBlock = firstBlock,
                                .blockCount = target.Blocks().size() - firstBlock,
                                .rows = target.LocalRows() - firstRow});
    return {};
  }

  const ServerTable& old;
  const ServerTable& fresh;
  TableFile& target;
  PartitionIndex& index;
};

}  // namespace

Status AppendRows(ThreadPool& threads, ServerTable& table, const std::shared_ptr<TableFile>& added,
                  std::size_t blockBytes) {
  if (added->LocalRows() == 0) return {};
  if (!table.partitions) {
    std::shared_ptr<TableFile> next = table.file->Share();
    RETURN_IF_FAILED(AddRows(added->Blocks(), *next, 0, table.file->globalRows));
    table.file = std::move(next);
    return {};
  }
  // Partitioning works on a copy, so that `table` still has its old file and index for the merge.
  ServerTable fresh = table;
  fresh.file = added;
  RETURN_IF_FAILED(PartitionTable(threads, fresh, table.partitions->order, false));
  const std::size_t addedBlocks = fresh.file->Blocks().size();
  // Old blocks count with their list entries only, added ones with a record as well: 30,000 old
  // and 10,000 added make 40,000 * 350 + 10,000 * 350 = 17,500,000 bytes, enough for the limit to
  // be asked.
  RETURN_IF_FAILED(
      CheckBlockMemory(table.file->Limit(), table.file->Blocks().size() + addedBlocks, addedBlocks));
  auto next =
      std::make_shared<TableFile>(table.file->RowLength(), table.file->Limit(), table.file->IsCompressed());
  next->minBlockSize = blockBytes;
  auto index = std::make_shared<PartitionIndex>();
  index->keyLength = table.partitions->keyLength;
  index->order = table.partitions->order;
  RETURN_IF_FAILED(PartitionMerger(table, fresh, *next, *index).Merge());
  // File and index change together, as firstBlock counts the blocks of this very file.
  table.file = std::move(next);
  table.partitions = std::move(index);
  return {};
}

}  // namespace zolt
