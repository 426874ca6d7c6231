/*
 * Builds the blocks of a new table from the rows that a request sees in another one. The visible
 * file is cut into chunks, these are grouped by how their rows depend on each other, and each
 * group is fed to one row maker, whose output is packed into new blocks. Threads work on groups in
 * parallel, and the finished blocks are added to the target in source order afterwards. If all
 * rows depend on each other and several processes have some, the processes take turns instead and
 * pass on the maker's state.
 */
#include "engines/new_tables/copy.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "engines/new_tables/in_row_order.h"
#include "request/columns.h"
#include "request/copied_columns.h"
#include "request/tables.h"
#include "scan/row_reader.h"
#include "scan/visible_rows.h"
#include "tables/block_memory.h"
#include "tables/partitions.h"
#include "tables/reserved_memory.h"
#include "tables/rows_to_store.h"

namespace zolt {
namespace {

// A negative offset means that the column has no bytes in the row.
bool IsStored(const qjVar& column) { return column.offset >= 0; }

// Maps the columns of a table to those of its copy.
RowMap MapCopy(const ServerTable& source, const ServerTable& target) {
  // Columns are paired by position, so the target must have one for each stored source column, in
  // the same order, as LayOutCopy creates them. Source offsets 0, -1, 8 and target offsets 0, 8
  // give the moves 0 to 0 and 8 to 8.
  std::vector<RowMap::Move> moves;
  auto to = target.columns->begin();
  for (const qjVar& from : *source.columns) {
    if (!IsStored(from)) continue;
    moves.push_back({false, from.offset, to->offset, BytesInRow(source, from)});
    ++to;
  }
  return {*target.columns, target.file->RowLength(), std::move(moves)};
}

// Copies rows, without conversion if the layout is the same.
class RowMover final : public RowMaker {
 public:
  // Keeps a reference to the map, which must outlive the mover.
  RowMover(const RowMap& itsMap, std::size_t sourceLength)
      : map(itsMap), isWhole(map.CopiesWholeRows(sourceLength)) {}

  Status Make(const SelectedRows& rows, NewRows& made) override {
    std::byte* target;
    RETURN_IF_FAILED(made.Add(rows.Size(), target));
    if (isWhole) {
      rows.Copy(target);
      return {};
    }
    for (std::size_t i = 0; i < rows.Size(); ++i, target += map.RowLength()) {
      const char* const computed = rows.computed ? rows.Computed(i) : nullptr;
      map.MakeRow(rows.Row(i), computed, reinterpret_cast<char*>(target));
    }
    return {};
  }

 private:
  const RowMap& map;
  const bool isWhole;
};

using NewMaker = std::function<std::unique_ptr<RowMaker>(PoolThread& thread)>;

// Source rows of a block, and the new block made from them.
struct CopiedBlock {
  BlockRowRange rows;
  std::shared_ptr<const FileBlock> copy{};  // null if there are no new rows
  TableSize size{};
};

// Makes new blocks from the source rows of old ones. Not thread-safe.
class BlockCopier {
 public:
  BlockCopier(const RowSource& itsSource, const TableFile& target, std::unique_ptr<RowMaker> itsMaker,
              ReservedMemory& itsMemory)
      : from(itsSource),
        limit(target.Limit()),
        reserved(itsMemory),
        reader(from),
        maker(std::move(itsMaker)),
        file(target),
        packer(file.RowLength(), limit, true),
        newRows(file) {}

  Status Begin(std::span<const CopiedBlock> chunks) {
    RowChunk rows;
    for (const CopiedBlock& chunk : chunks) rows.push_back(chunk.rows);
    return maker->Begin(from, rows);
  }

  // Makes one new block from one chunk. The row buffer is reused, so `taken` is valid only until
  // the next call. After an early stop the chunk's copy remains null, the same as for a chunk
  // without new rows.
  Status Copy(PoolThread& thread, CopiedBlock& chunk, bool isMeasured) {
    newRows.Clear();
    RETURN_IF_FAILED(reader.Open(chunk.rows));
    while (const SelectedRows* some = reader.Next()) {
      if (thread.MustStop()) return {};
      RETURN_IF_FAILED(maker->Make(*some, newRows));
    }
    const std::span<const std::byte> taken = newRows.Bytes();
    const RowsToStore packed = Pack(taken, file);
    // Memory is accounted for before the block is made, so that a request over its limit fails
    // first.
    RETURN_IF_FAILED(reserved.Take(limit, packed.stored.size()));
    chunk.copy = MakeBlock(packed, file);
    if (chunk.copy && isMeasured) chunk.size = Measure(*chunk.rows.place->block, taken, *chunk.copy);
    return {};
  }

 private:
  // Finds the compressed size with as little work as possible. A compressed target has it already.
  // Otherwise the source block's size serves if that is compressed and has as many bytes as were
  // taken: 1000 bytes stored as 300 give {1000, 300}. If only 600 of them were taken, these are
  // packed once more, just to be measured.
  TableSize Measure(const FileBlock& source, std::span<const std::byte> taken, const FileBlock& made) const {
    const bool isKnown = file.IsCompressed() || (source.IsStream() && source.bytes == taken.size());
    const FileBlock& compressed = file.IsCompressed() ? made : source;
    const std::size_t size = isKnown ? compressed.stored.size() : Pack(taken, packer).stored.size();
    return {static_cast<std::int64_t>(taken.size()), static_cast<std::int64_t>(size)};
  }

  // Members are initialized in this order, which matters: the reader needs `from`, the packer
  // needs `file` and `limit`, and the buffer needs `file`.
  const RowSource& from;
  const MemoryLimit limit;
  ReservedMemory& reserved;  // of all threads
  RowReader reader;
  const std::unique_ptr<RowMaker> maker;
  const TableFile& file;
  const TableFile packer;  // measures the compressed size of blocks
  NewRows newRows;
};

// The partitions that the request uses, by the blocks of its file.
std::vector<Partition> PartitionsOf(const VisibleTable& visible) {
  const PartitionIndex& index = *visible.table->partitions;
  if (visible.file == visible.table->file) return index.partitions;
  const Partition* const only = index.Find(visible.partitionKey);
  if (!only) return {};
  // Blocks are counted in visible.file here, which has just this partition: one with blocks 7 to 9
  // of the table starts at 0.
  Partition partition = *only;
  partition.firstBlock = 0;
  return {partition};
}

// Each partition consists of the blocks made from its old ones.
std::shared_ptr<const PartitionIndex> CopyPartitions(const VisibleTable& visible, const ServerTable& target,
                                                     std::span<const CopiedBlock> chunks) {
  const TableFile::Place* const places = visible.file->Blocks().data();
  auto index = std::make_shared<PartitionIndex>();
  index->keyLength = visible.table->partitions->keyLength;
  // The order is built anew from the target's columns, whose offsets may differ, so target.orderBy
  // must be set before.
  index->order = std::make_shared<const RowOrder>(*target.columns, target.orderBy,
                                                  visible.table->partitions->order->TextOrder());
  std::size_t nextBlock = 0;
  for (Partition partition : PartitionsOf(visible)) {
    // The end must be computed before firstBlock is overwritten. Chunks are in file order, so
    // those before it that are still left belong to this partition. If the partitions have blocks
    // 0-1 and 2, and block 1 yields no rows, the first gets new block 0 and the second new block
    // 1. Chunks without a copy aren't counted, since ShareCopies doesn't add them either.
    const TableFile::Place* const end = places + partition.firstBlock + partition.blockCount;
    partition.firstBlock = nextBlock;
    partition.rows = 0;
    for (; !chunks.empty() && chunks.front().rows.place < end; chunks = chunks.subspan(1)) {
      if (!chunks.front().copy) continue;
      partition.rows += chunks.front().copy->rows;
      ++nextBlock;
    }
    partition.blockCount = nextBlock - partition.firstBlock;
    if (partition.rows > 0) index->partitions.push_back(std::move(partition));
  }
  return index;
}

// Returns the groups of blocks that a single RowMaker processes in order.
std::vector<std::span<CopiedBlock>> Group(const VisibleTable& visible, std::vector<CopiedBlock>& chunks,
                                          RowDependency dependency) {
  // The groups point into `chunks`, which must not grow afterwards.
  std::vector<std::span<CopiedBlock>> groups;
  if (dependency == RowDependency::All) {
    groups.emplace_back(chunks);
  } else if (dependency == RowDependency::Partition) {
    std::span<CopiedBlock> rest = chunks;
    const TableFile::Place* const places = visible.file->Blocks().data();
    for (const Partition& partition : PartitionsOf(visible)) {
      const TableFile::Place* const end = places + partition.firstBlock + partition.blockCount;
      // Takes the chunks up to the end of the partition off the front of `rest`. This is an empty
      // group if the partition has none, so groups and partitions still correspond.
      const auto next =
          std::ranges::find_if(rest, [&](const CopiedBlock& chunk) { return chunk.rows.place >= end; });
      groups.push_back(rest.first(static_cast<std::size_t>(next - rest.begin())));
      rest = rest.subspan(groups.back().size());
    }
  } else {
    for (CopiedBlock& chunk : chunks) groups.emplace_back(&chunk, 1);
  }
  return groups;
}

// Adds the new blocks in the order of the chunks, whichever thread made them. They get the numbers
// of the source rows they were made from.
void ShareCopies(std::span<const CopiedBlock> chunks, TableFile& target) {
  for (const auto& [rows, copy, size] : chunks) {
    if (copy) target.ShareBlock(copy, nullptr, rows.place->NumbersOf(rows.begin, rows.end));
  }
}

// Lists the blocks to copy if there is memory for as many new ones.
Status ListChunks(const TableFile& file, const TableFile& target, std::vector<CopiedBlock>& chunks) {
  const std::size_t blocks = file.Blocks().size();
  RETURN_IF_FAILED(CheckBlockMemory(target.Limit(), blocks, blocks));
  // Rows that become much longer are copied in smaller parts.
  constexpr std::int64_t kBytes = std::int64_t{1} << 20, kMuch = 16;
  const auto length = static_cast<std::int64_t>(target.RowLength());
  // With source rows of 100 bytes and target rows of 4096, 4096 / 16 = 256 exceeds 100, so the
  // step is 1 MiB / 4096 = 256 rows, and a run of 1000 rows becomes chunks of 256, 256, 256 and
  // 232. A target length of 1600 isn't enough for that, and the run stays whole. Target rows of
  // more than 1 MiB go one by one, as a step of 0 would never end.
  const bool getLong = std::cmp_greater(length / kMuch, file.RowLength());
  for (const BlockRowRange& run : SplitBlocks(file)) {
    const std::int64_t step = getLong ? std::max(kBytes / length, std::int64_t{1}) : run.end - run.begin;
    for (std::int64_t begin = run.begin; begin < run.end; begin += step) {
      chunks.push_back({{run.place, begin, std::min(begin + step, run.end)}});
    }
  }
  return {};
}

// Reserves memory for as many new rows as there will be at least.
Status ReserveRows(const VisibleTable& visible, const TableFile& target, RowYield yield,
                   ReservedMemory& reserved) {
  // A lower bound is known only if each live row yields at least one new row of fixed size.
  // Otherwise nothing is reserved here, and memory is taken block by block in BlockCopier::Copy.
  if (yield == RowYield::Any || visible.clause || target.IsCompressed()) return {};
  const auto rows = static_cast<std::size_t>(visible.file->LocalLiveRows());
  return reserved.Reserve(target.Limit(), rows * target.RowLength());
}

// `copied` may be null if the size isn't needed.
Status MakeChunks(RequestContext& ccx, const VisibleTable& visible, TableFile& target,
                  const NewMaker& newMaker, TableSize* copied, std::vector<CopiedBlock>& chunks,
                  RowDependency dependency, RowYield yield) {
  RowSource source;
  RETURN_IF_FAILED(OpenVisibleRows(ccx, visible, source));
  RETURN_IF_FAILED(ListChunks(*visible.file, target, chunks));
  ReservedMemory reserved;
  RETURN_IF_FAILED(ReserveRows(visible, target, yield, reserved));
  const std::vector<std::span<CopiedBlock>> groups = Group(visible, chunks, dependency);
  std::atomic<std::size_t> next = 0;
  const auto task = [&](PoolThread& thread) -> Status {
    BlockCopier copier(source, target, newMaker(thread), reserved);
    for (std::size_t i; (i = next++) < groups.size() && !thread.MustStop();) {
      RETURN_IF_FAILED(copier.Begin(groups[i]));
      // One thread handles the whole group, in order and with the same maker, so that state can
      // carry over from chunk to chunk.
      for (CopiedBlock& chunk : groups[i]) RETURN_IF_FAILED(copier.Copy(thread, chunk, copied != nullptr));
    }
    return {};
  };
  RETURN_IF_FAILED(ccx.Threads().Run(std::clamp(groups.size(), std::size_t{1}, ccx.Threads().Size()), task));
  ShareCopies(chunks, target);
  // The sizes were stored per chunk, so they can be added up here without a lock once the threads
  // are done.
  for (const CopiedBlock& chunk : chunks) {
    if (!copied) break;
    copied->plain += chunk.size.plain;
    copied->compressed += chunk.size.compressed;
  }
  return {};
}

// Makes the new rows of this process.
Status MakeHere(RequestContext& ccx, const VisibleTable& visible, ServerTable& target,
                const NewMaker& newMaker, TableSize* copied, RowDependency dependency, RowYield yield) {
  std::vector<CopiedBlock> chunks;
  RETURN_IF_FAILED(MakeChunks(ccx, visible, *target.file, newMaker, copied, chunks, dependency, yield));
  const bool keepsPartitions = visible.table->partitions && !target.partitionBy.empty();
  if (keepsPartitions) target.partitions = CopyPartitions(visible, target, chunks);
  return {};
}

// Copies blocks in row order.
class OrderedBlockCopier final : public OrderedBlockProcessor {
 public:
  OrderedBlockCopier(PoolThread& itsThread, const RowSource& source, const TableFile& target,
                     std::unique_ptr<RowMaker> itsMaker, std::span<CopiedBlock> chunks)
      : thread(itsThread),
        blocks(source.file->Blocks().data()),
        maker(*itsMaker),
        copier(source, target, std::move(itsMaker), reserved),
        left(chunks) {}

  Status Begin() { return copier.Begin(left); }

  Status Process(std::size_t block) override {
    // A block may have been cut into several chunks, or have none. Since chunks are only taken off
    // the front, blocks must come in ascending order.
    for (; !left.empty() && left.front().rows.place == blocks + block; left = left.subspan(1)) {
      RETURN_IF_FAILED(copier.Copy(thread, left.front(), false));
    }
    return {};
  }
  std::string SaveState() const override { return maker.SaveState(); }
  void RestoreState(std::string_view state) override { maker.RestoreState(state); }

 private:
  PoolThread& thread;
  const TableFile::Place* const blocks;
  // Bound before the pointer moves into `copier`, which then owns the maker. This member and
  // `reserved` must therefore stay declared before `copier`.
  RowMaker& maker;
  ReservedMemory reserved;
  BlockCopier copier;
  std::span<CopiedBlock> left;
};

// Processes take turns, in row order. Collective.
Status MakeInTurns(RequestContext& ccx, const VisibleTable& visible, ServerTable& target,
                   const NewMaker& newMaker) {
  RowSource source;
  std::vector<CopiedBlock> chunks;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    const Status listed = ListChunks(*visible.file, *target.file, chunks);
    return listed.Ok() ? OpenVisibleRows(ccx, visible, source) : listed;
  }));
  const auto begin = [&](PoolThread& thread, std::unique_ptr<OrderedBlockProcessor>& processor) {
    auto made = std::make_unique<OrderedBlockCopier>(thread, source, *target.file, newMaker(thread), chunks);
    // The reference is taken before ownership moves to `processor`, because Begin is still to be
    // called.
    OrderedBlockCopier& its = *made;
    processor = std::move(made);
    return its.Begin();
  };
  const Status status = ProcessInRowOrder(ccx, *visible.file, begin);
  // A failure on this process is shared before any copies are added to the target.
  return Agreed(ccx, [&] {
    RETURN_IF_FAILED(status);
    ShareCopies(chunks, *target.file);
    return Status();
  });
}

Status ReportUnencodable(RequestContext& ccx, const VisibleTable& visible,
                         const RowMap::UnencodableText& unfit) {
  ccx.journal->Message(StatusLevel::Error,
                       U'"' + unfit.text + U"\" of table \"" + visible.table->wideName +
                           U"\" is too long for the target table, or has characters that its encoding, " +
                           FromAscii(unfit.encoding) + U", doesn't support.");
  return ZOLT_E_VARS_DIFFER_BETWEEN_TABLES;
}

}  // namespace

Status LayOutCopy(RequestContext& ccx, const VisibleTable& visible, RowLayout& layout) {
  for (const qjVar& column : *visible.table->columns) {
    if (!IsStored(column)) continue;
    RETURN_IF_FAILED(CheckVarWithSig(ccx, visible, column));
    layout.AddVar(column, column.name,
                  CountValues(*visible.table->columns, column, visible.file->RowLength()));
  }
  return {};
}

Status NewRows::Add(std::size_t count, std::byte*& first) {
  const std::size_t bytes = count * rowLength;
  // Grows to twice the old size plus the new bytes, and to 1 MiB at least, so that many small
  // additions cause few copies. A first request for 20000 bytes takes 1 MiB; when less than 20000
  // bytes of that are left, the next buffer has 2 * 1048576 + 20000 = 2117152. If the limit
  // refuses it, the old rows remain as they were.
  if (memory.size() - used < bytes) {
    constexpr std::size_t kUsual = std::size_t{1} << 20;
    RowMemory longer;
    RETURN_IF_FAILED(limit.Take(std::max(2 * memory.size() + bytes, kUsual), longer));
    std::copy_n(memory.data(), used, longer.data());
    memory = std::move(longer);
  }
  first = memory.data() + used;
  used += bytes;
  return {};
}

Status CopyRows(RequestContext& ccx, const VisibleTable& visible, ServerTable& target, TableSize& copied) {
  // Both must be set before MakeHere, which keeps partitions only if partitionBy isn't empty and
  // builds their order from orderBy.
  target.partitionBy = visible.table->partitionBy;
  target.orderBy = visible.table->orderBy;
  const Status status = Agreed(ccx, [&] {
    const RowMap map = MapCopy(*visible.table, target);
    const std::size_t length = visible.file->RowLength();
    return MakeHere(
        ccx, visible, target, [&](PoolThread&) { return std::make_unique<RowMover>(map, length); }, &copied,
        RowDependency::None, RowYield::AtLeastOne);
  });
  RETURN_IF_FAILED(status);
  // Reached only after the processes agreed on success, so that all of them take part in the sums.
  // The sizes are added to what `copied` held before, so it must start at zero.
  copied.plain = ccx.Grid().Sum(copied.plain);
  copied.compressed = ccx.Grid().Sum(copied.compressed);
  return {};
}

Status CopyRows(RequestContext& ccx, const VisibleTable& visible, ServerTable& target, const RowMap& map) {
  const std::size_t length = visible.file->RowLength();
  const auto newMover = [&](PoolThread&) { return std::make_unique<RowMover>(map, length); };
  return MakeRows(ccx, visible, target, newMover, RowDependency::None, RowYield::AtLeastOne);
}

Status MakeRows(RequestContext& ccx, const VisibleTable& visible, ServerTable& target,
                const NewMaker& newMaker, RowDependency dependency, RowYield yield) {
  // In a grid the process that talks to the client has no rows, so with two processes a single one
  // has them all. MakeHere then suffices, with one group of all chunks; only with more must state
  // travel between processes.
  if (dependency == RowDependency::All && ccx.Grid().Size() > 2)
    return MakeInTurns(ccx, visible, target, newMaker);
  return Agreed(ccx, [&] { return MakeHere(ccx, visible, target, newMaker, nullptr, dependency, yield); });
}

Status CollectRows(RequestContext& ccx, const VisibleTable& visible, const RowMap& map, TableFile& target) {
  std::vector<CopiedBlock> chunks;
  const std::size_t length = visible.file->RowLength();
  // Calls MakeChunks without Agreed, because other processes may not be taking part.
  RETURN_IF_FAILED(MakeChunks(
      ccx, visible, target, [&](PoolThread&) { return std::make_unique<RowMover>(map, length); }, nullptr,
      chunks, RowDependency::None, RowYield::AtLeastOne));
  // Checked after all rows were converted. The target already has the new blocks by then, so it
  // isn't unchanged if this fails.
  const std::optional<RowMap::UnencodableText> unfit = map.FindUnencodable();
  return unfit ? ReportUnencodable(ccx, visible, *unfit) : Status();
}

}  // namespace zolt
