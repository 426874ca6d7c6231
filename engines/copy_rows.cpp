/*
 * Copies selected rows block by block into a new table file, with several workers at once.
 * MakePieces cuts the source into pieces, and each worker turns pieces into finished blocks with
 * its own BlockCopier and RowMaker. The blocks then join the target in the order of the source,
 * whichever worker was first. MakeHere derives the partitions from the finished pieces, so that
 * step comes after the copy. CopyRows and MakeRows wrap all this in an agreement between the
 * processes, while CollectRows runs MakePieces alone.
 */
#include "engines/copy_rows.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <utility>
#include <vector>

#include "request/columns.h"
#include "request/tables.h"
#include "scan/computed.h"
#include "scan/row_reader.h"
#include "tables/partitions.h"
#include "workers/pool.h"

namespace zolt {
namespace {

// Columns with a negative offset have no bytes in the row. LayOutCopy and MapCopy must skip the
// same ones.
bool IsStored(const qjVar& column) { return column.offset >= 0; }

// Copies the columns of a table one by one to those of its copy.
RowMap MapCopy(const ServerTable& source, const ServerTable& target) {
  std::vector<RowMap::Move> moves;
  // Moves on only for stored columns: source offsets 0, -1 and 8 fill the first and second columns
  // of the target. This needs a target laid out in the same order, as LayOutCopy does it.
  auto to = target.columns->begin();
  for (const qjVar& from : *source.columns) {
    if (!IsStored(from)) continue;
    moves.push_back({false, from.offset, to->offset, static_cast<std::size_t>(from.length)});
    ++to;
  }
  return {*target.columns, target.file->RowLength(), std::move(moves)};
}

// Rows that need no change go over as they are.
RowMaker MakeMover(const RowMap& map, std::size_t sourceLength) {
  // Holds `map` by reference, so the map must outlive the maker.
  return [&map, isWhole = map.KeepsRows(sourceLength)](const SelectedRows& rows, std::byte* target) {
    if (isWhole) return rows.Copy(target);
    for (std::size_t i = 0; i < rows.Size(); ++i, target += map.RowLength()) {
      const char* const computed = rows.computed ? rows.Computed(i) : nullptr;
      map.MakeRow(rows.Row(i), computed, reinterpret_cast<char*>(target));
    }
    return target;
  };
}

// Rows of a block of the source, and the new block that takes them.
struct Piece {
  RowRun rows;
  std::shared_ptr<const FileBlock> copy{};  // null when no row was taken
  TableSize size{};
};

// Serves one worker.
class BlockCopier {
 public:
  BlockCopier(const RowSource& source, const TableFile& target, RowMaker itsMaker)
      : limit(target.Limit()),
        reader(source),
        maker(std::move(itsMaker)),
        file(target),
        packer(file.RowLength(), limit, true) {}

  Status Copy(Worker& worker, Piece& piece, bool isMeasured) {
    // Room for the case that each row of the piece is taken: 1000 rows of 80 bytes need 80000. The
    // buffer stays with the worker and is replaced only for a larger piece.
    const std::size_t most = static_cast<std::size_t>(piece.rows.end - piece.rows.begin) * file.RowLength();
    RETURN_IF_FAILED(limit.CheckMemLimit(static_cast<double>(most)));
    if (buffer.size() < most) buffer = RowMemory(most);

    std::byte* end = buffer.data();
    RETURN_IF_FAILED(reader.Open(piece.rows));
    while (const SelectedRows* some = reader.Next()) {
      if (worker.MustStop()) return {};
      end = maker(*some, end);
    }
    const std::span<const std::byte> taken(buffer.data(), end);
    piece.copy = file.MakeBlock(taken);
    if (piece.copy && isMeasured) piece.size = Measure(*piece.rows.place->block, taken, *piece.copy);
    return {};
  }

 private:
  // Finds the compressed size with as little work as it can. A compressed target tells it from the
  // new block. A compressed source tells it if as many bytes were taken as its block has, such as
  // 80000 of 80000. With 40000 of them the rows are packed once more, just for the length.
  TableSize Measure(const FileBlock& source, std::span<const std::byte> taken, const FileBlock& made) const {
    const bool isKnown = file.IsCompressed() || (source.compressed && source.bytes == taken.size());
    const FileBlock& compressed = file.IsCompressed() ? made : source;
    const std::size_t size = isKnown ? compressed.stored.size() : packer.MakeBlock(taken)->stored.size();
    return {static_cast<std::int64_t>(taken.size()), static_cast<std::int64_t>(size)};
  }

  const MemoryLimit limit;
  RowReader reader;
  const RowMaker maker;
  const TableFile& file;
  const TableFile packer;  // tells how long blocks would be
  RowMemory buffer;
};

// Those that the request works on, by the blocks of its file.
std::vector<Partition> PartitionsOf(const RequestContext& ccx) {
  const PartitionIndex& index = *ccx.work.table->partitions;
  if (ccx.work.file == ccx.work.table->file) return index.partitions;
  const Partition* const only = index.Find(ccx.body.partitionKey);
  if (!only) return {};
  Partition partition = *only;
  // The file holds this partition alone, so its blocks count from 0 and not from where they lie in
  // the table.
  partition.firstBlock = 0;
  return {partition};
}

// Each partition consists of the blocks that were made from its own.
std::shared_ptr<const PartitionIndex> CopyPartitions(const RequestContext& ccx, const ServerTable& target,
                                                     std::span<const Piece> pieces) {
  const TableFile::Place* const places = ccx.work.file->Blocks().data();
  auto index = std::make_shared<PartitionIndex>();
  index->keyLength = ccx.work.table->partitions->keyLength;
  index->order = std::make_shared<const RowOrder>(*target.columns, target.orderBy,
                                                  ccx.work.table->partitions->order->TextOrder());
  // Counts the blocks that the target really gets, which must have been empty before. If each
  // block is one piece and nothing is taken from block 1 of 0 to 2, the partition gets firstBlock
  // 0 and blockCount 2, and the next one starts at 2.
  std::size_t nextBlock = 0;
  for (Partition partition : PartitionsOf(ccx)) {
    const TableFile::Place* const end = places + partition.firstBlock + partition.blockCount;
    partition.firstBlock = nextBlock;
    partition.rows = 0;
    for (; !pieces.empty() && pieces.front().rows.place < end; pieces = pieces.subspan(1)) {
      if (!pieces.front().copy) continue;
      partition.rows += pieces.front().copy->rows;
      ++nextBlock;
    }
    partition.blockCount = nextBlock - partition.firstBlock;
    if (partition.rows > 0) index->partitions.push_back(std::move(partition));
  }
  return index;
}

// Without `copied` nobody wants to know how much it was.
Status MakePieces(RequestContext& ccx, const Work& work, TableFile& target,
                  const std::function<RowMaker()>& makeMaker, TableSize* copied, std::vector<Piece>& pieces) {
  RowSource source;
  RETURN_IF_FAILED(FindRows(ccx, work, source));
  // The list is complete before the workers start, as they hold references into it.
  for (const RowRun& run : CutBlocks(*work.file)) pieces.push_back({run});
  std::atomic<std::size_t> next = 0;
  const auto task = [&](Worker& worker) -> Status {
    // Each worker calls makeMaker, so it must bear calls from several threads at once.
    BlockCopier copier(source, target, makeMaker());
    for (std::size_t i; (i = next++) < pieces.size() && !worker.MustStop();) {
      RETURN_IF_FAILED(copier.Copy(worker, pieces[i], copied != nullptr));
    }
    return {};
  };
  // At least one worker runs, even without pieces, and otherwise no more than there are pieces: 3
  // for 3 pieces in a pool of 8.
  RETURN_IF_FAILED(ccx.Workers().Run(std::clamp(pieces.size(), std::size_t{1}, ccx.Workers().Size()), task));
  for (const Piece& piece : pieces) {
    if (piece.copy) target.ShareBlock(piece.copy);
    if (!copied) continue;
    copied->plain += piece.size.plain;
    copied->compressed += piece.size.compressed;
  }
  return {};
}

Status MakeHere(RequestContext& ccx, ServerTable& target, const std::function<RowMaker()>& makeMaker,
                TableSize* copied) {
  std::vector<Piece> pieces;
  RETURN_IF_FAILED(MakePieces(ccx, ccx.work, *target.file, makeMaker, copied, pieces));
  const ServerTable& table = *ccx.work.table;
  if (!table.partitions) return {};
  target.partitionBy = table.partitionBy;
  // Must be set before CopyPartitions, which reads it from the target.
  target.orderBy = table.orderBy;
  target.partitions = CopyPartitions(ccx, target, pieces);
  return {};
}

}  // namespace

Status LayOutCopy(RequestContext& ccx, RowLayout& layout) {
  for (const qjVar& column : *ccx.work.table->columns) {
    if (!IsStored(column)) continue;
    RETURN_IF_FAILED(CheckVarWithSig(ccx, column));
    layout.AddRawVar(column);
  }
  return {};
}

Status CopyRows(RequestContext& ccx, ServerTable& target, TableSize& copied) {
  const Status status = Agreed(ccx, [&] {
    const RowMap map = MapCopy(*ccx.work.table, target);
    return MakeHere(
        ccx, target, [&] { return MakeMover(map, ccx.work.file->RowLength()); }, &copied);
  });
  RETURN_IF_FAILED(status);
  // Reached only when all processes have succeeded, so none waits in a sum that others skip.
  copied.plain = ccx.Grid().Sum(copied.plain);
  copied.compressed = ccx.Grid().Sum(copied.compressed);
  return {};
}

Status MakeRows(RequestContext& ccx, ServerTable& target, const std::function<RowMaker()>& makeMaker) {
  return Agreed(ccx, [&] { return MakeHere(ccx, target, makeMaker, nullptr); });
}

// The new blocks go behind those that the file has, and no partitions are made. A failure is known
// to this process alone.
Status CollectRows(RequestContext& ccx, const Work& work, const RowMap& map, TableFile& target) {
  std::vector<Piece> pieces;
  const auto makeMover = [&] { return MakeMover(map, work.file->RowLength()); };
  return MakePieces(ccx, work, target, makeMover, nullptr, pieces);
}

}  // namespace zolt
