#include "actions/tables/copy_rows.h"

#include <atomic>
#include <cstring>
#include <utility>
#include <vector>

#include "tables/partitions.h"
#include "threads/columns.h"
#include "threads/pool.h"
#include "threads/row_reader.h"
#include "threads/tables.h"

namespace zolt {
namespace {

bool IsStored(const qjVar& column) { return column.offset >= 0; }

// Takes rows of one table to the places where another one has its columns.
class RowMover {
 public:
  RowMover(const ServerTable& source, const ServerTable& target)
      : sourceLength(source.file->RowLength()), targetLength(target.file->RowLength()) {
    auto to = target.columns->begin();
    for (const qjVar& from : *source.columns) {
      if (!IsStored(from)) continue;
      moves.push_back({from.offset, to->offset, static_cast<std::size_t>(from.length)});
      staysInPlace &= from.offset == to->offset;
      ++to;
    }
    staysInPlace &= sourceLength == targetLength;
  }

  std::byte* Move(const SelectedRows& rows, std::byte* target) const {
    const std::size_t count = rows.Size();
    if (count == 0) return target;
    const char* const first = rows.Row(0);
    if (staysInPlace && rows.Row(count - 1) == first + (count - 1) * sourceLength) {
      std::memcpy(target, first, count * targetLength);
      return target + count * targetLength;
    }
    for (std::size_t i = 0; i < count; ++i, target += targetLength) {
      std::memset(target, 0, targetLength);  // what lies between the columns
      for (const auto& [from, to, length] : moves) std::memcpy(target + to, rows.Row(i) + from, length);
    }
    return target;
  }

 private:
  struct ColumnMove {
    std::int32_t from;
    std::int32_t to;
    std::size_t length;
  };
  const std::size_t sourceLength;
  const std::size_t targetLength;
  std::vector<ColumnMove> moves;
  bool staysInPlace = true;
};

struct CopiedBlock {
  std::shared_ptr<const FileBlock> block;  // null when no row was taken
  TableSize bytes;
};

// Serves one worker.
class BlockCopier {
 public:
  BlockCopier(RequestContext& ccx, const ServerTable& target)
      : limit(TablesOf(ccx).limit),
        reader({ccx.work.file.get(), ccx.work.clause.get()}),
        mover(*ccx.work.table, target),
        file(*target.file),
        packer(file.RowLength(), limit, true) {}

  Status Copy(Worker& worker, const TableFile::Place& place, CopiedBlock& copied) {
    const FileBlock& source = *place.block;
    const std::size_t most = static_cast<std::size_t>(source.rows) * file.RowLength();
    RETURN_IF_FAILED(limit.CheckMemLimit(static_cast<double>(most)));
    if (rows.size() < most) rows = RowMemory(most);

    std::byte* end = rows.data();
    RETURN_IF_FAILED(reader.Open({&place, 0, source.rows}));
    while (const SelectedRows* some = reader.Next()) {
      if (worker.MustStop()) return {};
      end = mover.Move(*some, end);
    }
    const std::span<const std::byte> taken(rows.data(), end);
    copied.block = file.MakeBlock(taken);
    if (copied.block) copied.bytes = Measure(source, taken, *copied.block);
    return {};
  }

 private:
  TableSize Measure(const FileBlock& source, std::span<const std::byte> taken, const FileBlock& made) const {
    const bool isKnown = file.IsCompressed() || (source.compressed && source.bytes == taken.size());
    const FileBlock& compressed = file.IsCompressed() ? made : source;
    const std::size_t size = isKnown ? compressed.stored.size() : packer.MakeBlock(taken)->stored.size();
    return {static_cast<std::int64_t>(taken.size()), static_cast<std::int64_t>(size)};
  }

  const MemoryLimit& limit;
  RowReader reader;
  const RowMover mover;
  const TableFile& file;
  const TableFile packer;  // tells how long blocks would be
  RowMemory rows;
};

// Those that the request works on, by the blocks of its file.
std::vector<Partition> PartitionsOf(const RequestContext& ccx) {
  const PartitionIndex& index = *ccx.work.table->partitions;
  if (ccx.work.file == ccx.work.table->file) return index.partitions;
  const Partition* const only = index.Find(ccx.body.partitionKey);
  if (!only) return {};
  Partition partition = *only;
  partition.firstBlock = 0;
  return {partition};
}

// Each partition consists of the blocks that were made from its own.
std::shared_ptr<const PartitionIndex> CopyPartitions(const RequestContext& ccx,
                                                     const std::vector<CopiedBlock>& copies) {
  auto index = std::make_shared<PartitionIndex>();
  index->keyLength = ccx.work.table->partitions->keyLength;
  std::size_t nextBlock = 0;
  for (Partition partition : PartitionsOf(ccx)) {
    const std::span blocks = std::span(copies).subspan(partition.firstBlock, partition.blockCount);
    partition.firstBlock = nextBlock;
    partition.rows = 0;
    for (const CopiedBlock& copy : blocks) {
      if (!copy.block) continue;
      partition.rows += copy.block->rows;
      ++nextBlock;
    }
    partition.blockCount = nextBlock - partition.firstBlock;
    if (partition.rows > 0) index->partitions.push_back(std::move(partition));
  }
  return index;
}

Status CopyHere(RequestContext& ccx, ServerTable& target, TableSize& copied) {
  const std::span<const TableFile::Place> blocks = ccx.work.file->Blocks();
  std::vector<CopiedBlock> copies(blocks.size());
  std::atomic<std::size_t> next = 0;
  const auto task = [&](Worker& worker) -> Status {
    BlockCopier copier(ccx, target);
    for (std::size_t i; (i = next++) < blocks.size() && !worker.MustStop();) {
      RETURN_IF_FAILED(copier.Copy(worker, blocks[i], copies[i]));
    }
    return {};
  };
  RETURN_IF_FAILED(ccx.Workers().Run(task));
  for (const CopiedBlock& copy : copies) {
    if (copy.block) target.file->ShareBlock(copy.block);
    copied.plain += copy.bytes.plain;
    copied.compressed += copy.bytes.compressed;
  }
  if (ccx.work.table->partitions) target.partitions = CopyPartitions(ccx, copies);
  return {};
}

}  // namespace

Status LayOutCopy(RequestContext& ccx, RowLayout& layout) {
  const ServerTable& source = *ccx.work.table;
  if (AllColumns(ccx).size() < source.columns->size()) return ZOLT_E_NOT_AUTHORIZED;
  for (const qjVar& column : *source.columns) {
    if (IsStored(column)) layout.AddRawVar(column);
  }
  return {};
}

Status CopyRows(RequestContext& ccx, ServerTable& target, TableSize& copied) {
  target.partitionBy = ccx.work.table->partitionBy;
  target.orderBy = ccx.work.table->orderBy;
  const Status status = Agreed(ccx, [&] { return CopyHere(ccx, target, copied); });
  RETURN_IF_FAILED(status);
  copied.plain = ccx.Grid().Sum(copied.plain);
  copied.compressed = ccx.Grid().Sum(copied.compressed);
  return {};
}

}  // namespace zolt
