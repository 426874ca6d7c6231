/*
 * Applies changes to the rows of a table block by block and puts the result in place of the old
 * table. Both ways of changing start from a private list of the old blocks, let changers edit the
 * visible part of it, and build a new file from what remains. One hands out blocks to threads in
 * parallel, the other walks them in row order across processes. The old table keeps its own list
 * and file until the separate publishing step replaces it.
 */
#include "engines/new_tables/change.h"

#include <algorithm>
#include <atomic>
#include <utility>
#include <vector>

#include "engines/new_tables/in_row_order.h"
#include "request/finish_table.h"
#include "request/tables.h"
#include "runtime/process/clock.h"
#include "scan/visible_rows.h"
#include "tables/block_memory.h"
#include "tables/partitions.h"

namespace zolt {
namespace {

using Places = std::vector<TableFile::Place>;

// Returns the part of `places` that the request may change, as a span into the caller's vector, so
// that edits land there directly. It is numbered like the blocks of visible.file: if the partition
// starts at block 7, element 0 is places[7]. A key without a partition gives an empty span, and
// nothing is changed.
std::span<TableFile::Place> VisibleBlocks(const VisibleTable& visible, Places& places) {
  if (visible.file == visible.table->file) return places;
  const Partition* const only = visible.table->partitions->Find(visible.partitionKey);
  if (!only) return {};
  return std::span(places).subspan(only->firstBlock, only->blockCount);
}

// Updates partitions after blocks have been removed.
std::shared_ptr<const PartitionIndex> CountBlocks(const PartitionIndex& old, const Places& places) {
  auto index = std::make_shared<PartitionIndex>(old);
  std::size_t nextBlock = 0;
  for (Partition& partition : index->partitions) {
    // The range must be taken from the old numbers before they are overwritten, because `places`
    // still holds removed blocks as null entries. If the partitions had blocks 0-2 and 3-4, and 1
    // and 4 are gone, they now get 0-1 and 2.
    const auto first = places.begin() + static_cast<std::ptrdiff_t>(partition.firstBlock);
    const auto end = first + static_cast<std::ptrdiff_t>(partition.blockCount);
    partition.firstBlock = nextBlock;
    partition.rows = 0;
    for (auto place = first; place != end; ++place) {
      if (!place->block) continue;
      partition.rows += place->block->rows;
      ++nextBlock;
    }
    partition.blockCount = nextBlock - partition.firstBlock;
  }
  std::erase_if(index->partitions, [](const Partition& partition) { return partition.rows == 0; });
  return index;
}

Status StoreChangedBlocks(const TableFile& old, const Places& places, ServerTable& next) {
  RETURN_IF_FAILED(CheckBlockMemory(old.Limit(), places.size(), 0));
  next.file = std::make_shared<TableFile>(old.RowLength(), old.Limit(), old.IsCompressed());
  for (const TableFile::Place& place : places) {
    // Skips the same null entries as CountBlocks, so that the new partition numbers fit this file.
    if (place.block) next.file->ShareBlock(place.block, place.marks, place.numbers);
  }
  if (next.partitions) next.partitions = CountBlocks(*next.partitions, places);
  return {};
}

// Applies a BlockChanger to the blocks in row order.
class OrderedBlockChanger final : public OrderedBlockProcessor {
 public:
  OrderedBlockChanger(std::unique_ptr<BlockChanger> its, std::span<TableFile::Place> places)
      : changer(std::move(its)), blocks(places) {}

  Status Process(std::size_t block) override { return changer->Change(blocks[block]); }
  std::string SaveState() const override { return changer->SaveState(); }
  void RestoreState(std::string_view state) override { changer->RestoreState(state); }

 private:
  const std::unique_ptr<BlockChanger> changer;
  const std::span<TableFile::Place> blocks;
};

}  // namespace

Status ChangeBlocks(ThreadPool& pool, const VisibleTable& visible, const NewChanger& begin,
                    ServerTable& next) {
  const TableFile& old = *visible.table->file;
  Places places(old.Blocks().begin(), old.Blocks().end());
  const std::span<TableFile::Place> chosen = VisibleBlocks(visible, places);
  // Threads draw block numbers from this counter, so each entry of `chosen` is edited by one
  // thread at most and needs no lock.
  std::atomic<std::size_t> turn = 0;
  const auto task = [&](PoolThread& thread) -> Status {
    const std::unique_ptr<BlockChanger> changer = begin(thread);
    for (std::size_t i; (i = turn++) < chosen.size() && !thread.MustStop();) {
      RETURN_IF_FAILED(changer->Change(chosen[i]));
    }
    return {};
  };
  // Three blocks occupy no more than three threads; without blocks one thread still runs and finds
  // nothing to do.
  RETURN_IF_FAILED(pool.Run(std::clamp(chosen.size(), std::size_t{1}, pool.Size()), task));
  return StoreChangedBlocks(old, places, next);
}

Status ChangeInOrder(RequestContext& ccx, const VisibleTable& visible, const NewChanger& begin,
                     ServerTable& next) {
  const TableFile& old = *visible.table->file;
  Places places(old.Blocks().begin(), old.Blocks().end());
  const auto walk = [&](PoolThread& thread, std::unique_ptr<OrderedBlockProcessor>& processor) {
    processor = std::make_unique<OrderedBlockChanger>(begin(thread), VisibleBlocks(visible, places));
    return Status();
  };
  const Status status = ProcessInRowOrder(ccx, *visible.file, walk);
  // A failed walk isn't returned at once: its status goes through Agreed, so that this process
  // still takes part in the collective step.
  return Agreed(ccx, [&] {
    RETURN_IF_FAILED(status);
    return StoreChangedBlocks(old, places, next);
  });
}

Status PublishRows(RequestContext& ccx, const std::shared_ptr<ServerTable>& next) {
  // Computed columns are evaluated now, so that an endless formula for a new row fails here and not in
  // each later request that reads the column. Formulas that carry values from row to row must start again,
  // which is left to the first reader.
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    const bool isComputedNow = next->computed && !next->computed->program->NeedsRowOrder();
    // This process has no new rows, but other requests read the same file as part of the old table.
    if (next->file == ccx.visible.table->file) next->file = next->file->Share();
    return isComputedNow ? ComputeColumns(ccx, *next) : Status();
  }));
  FinishTable(ccx, *next);
  next->levels = nullptr;  // they belong to the old rows
  next->modified = qjzdttme();
  return ReplaceTable(ccx, next);
}

}  // namespace zolt
