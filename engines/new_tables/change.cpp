#include "engines/new_tables/change.h"

#include <algorithm>
#include <atomic>
#include <utility>
#include <vector>

#include "request/finish_table.h"
#include "request/tables.h"
#include "runtime/process/clock.h"
#include "scan/computed.h"
#include "tables/partitions.h"

namespace zolt {
namespace {

using Places = std::vector<TableFile::Place>;

std::span<TableFile::Place> ChosenBlocks(const Work& work, Places& places) {
  if (work.file == work.table->file) return places;
  const Partition* const only = work.table->partitions->Find(work.partitionKey);
  if (!only) return {};
  return std::span(places).subspan(only->firstBlock, only->blockCount);
}

// Partitions keep the blocks that are left of theirs.
std::shared_ptr<const PartitionIndex> CountBlocks(const PartitionIndex& old, const Places& places) {
  auto index = std::make_shared<PartitionIndex>(old);
  std::size_t nextBlock = 0;
  for (Partition& partition : index->partitions) {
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

}  // namespace

Status ChangeBlocks(WorkerPool& pool, const Work& work,
                    const std::function<ChangeBlock(Worker& worker)>& begin, ServerTable& next,
                    std::size_t workers) {
  const TableFile& old = *work.table->file;
  Places places(old.Blocks().begin(), old.Blocks().end());
  const std::span<TableFile::Place> chosen = ChosenBlocks(work, places);
  std::atomic<std::size_t> turn = 0;
  const auto task = [&](Worker& worker) -> Status {
    const ChangeBlock change = begin(worker);
    for (std::size_t i; (i = turn++) < chosen.size() && !worker.MustStop();) {
      RETURN_IF_FAILED(change(chosen[i]));
    }
    return {};
  };
  RETURN_IF_FAILED(pool.Run(std::clamp(chosen.size(), std::size_t{1}, workers), task));

  next.file = std::make_shared<TableFile>(old.RowLength(), old.Limit(), old.IsCompressed());
  for (const TableFile::Place& place : places) {
    if (place.block) next.file->ShareBlock(place.block, place.marks, place.numbers);
  }
  if (next.partitions) next.partitions = CountBlocks(*next.partitions, places);
  return {};
}

Status PublishRows(RequestContext& ccx, const std::shared_ptr<ServerTable>& next) {
  // A formula that never ends for a new row fails here, not for all who want its column later. One that goes
  // from row to row has to begin anew, and so waits for its readers.
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    const bool isSoon = next->computed && !next->computed->program->HasOrder();
    // Nothing new has come to this process, but others read this file as one of the table as it was.
    if (next->file == ccx.work.table->file) next->file = next->file->Share();
    return isSoon ? ComputeColumns(ccx, *next) : Status();
  }));
  FinishTable(ccx, *next);
  next->levels = nullptr;  // of the rows as they were
  next->modified = qjzdttme();
  return ReplaceTable(ccx, next);
}

}  // namespace zolt
