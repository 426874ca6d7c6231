#include "engines/new_tables/copy.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "engines/new_tables/turns.h"
#include "request/columns.h"
#include "request/copied_columns.h"
#include "request/tables.h"
#include "scan/computed.h"
#include "scan/row_reader.h"
#include "tables/partitions.h"

namespace zolt {
namespace {

bool IsStored(const qjVar& column) { return column.offset >= 0; }

// Maps the columns of a table to those of its copy.
RowMap MapCopy(const ServerTable& source, const ServerTable& target) {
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
  RowMover(const RowMap& itsMap, std::size_t sourceLength)
      : map(itsMap), isWhole(map.KeepsRows(sourceLength)) {}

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

using NewMaker = std::function<std::unique_ptr<RowMaker>(Worker& thread)>;

// Source rows of a block, and the new block made from them.
struct CopiedPiece {
  RowRun rows;
  std::shared_ptr<const FileBlock> copy{};  // null if there are no new rows
  TableSize size{};
};

// Not thread-safe.
class BlockCopier {
 public:
  BlockCopier(const RowSource& itsSource, const TableFile& target, std::unique_ptr<RowMaker> itsMaker)
      : from(itsSource),
        limit(target.Limit()),
        reader(from),
        maker(std::move(itsMaker)),
        file(target),
        packer(file.RowLength(), limit, true),
        newRows(file) {}

  Status Begin(std::span<const CopiedPiece> pieces) {
    Share rows;
    for (const CopiedPiece& piece : pieces) rows.push_back(piece.rows);
    return maker->Begin(from, rows);
  }

  Status Copy(Worker& thread, CopiedPiece& piece, bool isMeasured) {
    newRows.Clear();
    RETURN_IF_FAILED(reader.Open(piece.rows));
    while (const SelectedRows* some = reader.Next()) {
      if (thread.MustStop()) return {};
      RETURN_IF_FAILED(maker->Make(*some, newRows));
    }
    const std::span<const std::byte> taken = newRows.Bytes();
    RETURN_IF_FAILED(limit.CheckMemLimit(static_cast<double>(taken.size())));
    piece.copy = file.MakeBlock(taken);
    if (piece.copy && isMeasured) piece.size = Measure(*piece.rows.place->block, taken, *piece.copy);
    return {};
  }

 private:
  TableSize Measure(const FileBlock& source, std::span<const std::byte> taken, const FileBlock& made) const {
    const bool isKnown = file.IsCompressed() || (source.IsStream() && source.bytes == taken.size());
    const FileBlock& compressed = file.IsCompressed() ? made : source;
    const std::size_t size = isKnown ? compressed.stored.size() : packer.MakeBlock(taken)->stored.size();
    return {static_cast<std::int64_t>(taken.size()), static_cast<std::int64_t>(size)};
  }

  const RowSource& from;
  const MemoryLimit limit;
  RowReader reader;
  const std::unique_ptr<RowMaker> maker;
  const TableFile& file;
  const TableFile packer;  // measures the compressed size of blocks
  NewRows newRows;
};

// The partitions that the request uses, by the blocks of its file.
std::vector<Partition> PartitionsOf(const Work& work) {
  const PartitionIndex& index = *work.table->partitions;
  if (work.file == work.table->file) return index.partitions;
  const Partition* const only = index.Find(work.partitionKey);
  if (!only) return {};
  Partition partition = *only;
  partition.firstBlock = 0;
  return {partition};
}

// Each partition consists of the blocks made from its old ones.
std::shared_ptr<const PartitionIndex> CopyPartitions(const Work& work, const ServerTable& target,
                                                     std::span<const CopiedPiece> pieces) {
  const TableFile::Place* const places = work.file->Blocks().data();
  auto index = std::make_shared<PartitionIndex>();
  index->keyLength = work.table->partitions->keyLength;
  index->order = std::make_shared<const RowOrder>(*target.columns, target.orderBy,
                                                  work.table->partitions->order->TextOrder());
  std::size_t nextBlock = 0;
  for (Partition partition : PartitionsOf(work)) {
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

std::vector<std::span<CopiedPiece>> Group(const Work& work, std::vector<CopiedPiece>& pieces,
                                          Together together) {
  std::vector<std::span<CopiedPiece>> groups;
  if (together == Together::All) {
    groups.emplace_back(pieces);
  } else if (together == Together::Partition) {
    std::span<CopiedPiece> rest = pieces;
    const TableFile::Place* const places = work.file->Blocks().data();
    for (const Partition& partition : PartitionsOf(work)) {
      const TableFile::Place* const end = places + partition.firstBlock + partition.blockCount;
      const auto next =
          std::ranges::find_if(rest, [&](const CopiedPiece& piece) { return piece.rows.place >= end; });
      groups.push_back(rest.first(static_cast<std::size_t>(next - rest.begin())));
      rest = rest.subspan(groups.back().size());
    }
  } else {
    for (CopiedPiece& piece : pieces) groups.emplace_back(&piece, 1);
  }
  return groups;
}

void ShareCopies(std::span<const CopiedPiece> pieces, TableFile& target) {
  for (const auto& [rows, copy, size] : pieces) {
    if (copy) target.ShareBlock(copy, nullptr, rows.place->NumbersOf(rows.begin, rows.end));
  }
}

// `copied` may be null if the size isn't needed.
Status MakePieces(RequestContext& ccx, const Work& work, TableFile& target, const NewMaker& newMaker,
                  TableSize* copied, std::vector<CopiedPiece>& pieces, Together together = Together::Some) {
  RowSource source;
  RETURN_IF_FAILED(FindRows(ccx, work, source));
  for (const RowRun& run : CutBlocks(*work.file)) pieces.push_back({run});
  const std::vector<std::span<CopiedPiece>> groups = Group(work, pieces, together);
  std::atomic<std::size_t> next = 0;
  const auto task = [&](Worker& thread) -> Status {
    BlockCopier copier(source, target, newMaker(thread));
    for (std::size_t i; (i = next++) < groups.size() && !thread.MustStop();) {
      RETURN_IF_FAILED(copier.Begin(groups[i]));
      for (CopiedPiece& piece : groups[i]) RETURN_IF_FAILED(copier.Copy(thread, piece, copied != nullptr));
    }
    return {};
  };
  RETURN_IF_FAILED(ccx.Workers().Run(std::clamp(groups.size(), std::size_t{1}, ccx.Workers().Size()), task));
  ShareCopies(pieces, target);
  for (const CopiedPiece& piece : pieces) {
    if (!copied) break;
    copied->plain += piece.size.plain;
    copied->compressed += piece.size.compressed;
  }
  return {};
}

Status MakeHere(RequestContext& ccx, const Work& work, ServerTable& target, const NewMaker& newMaker,
                TableSize* copied, Together together) {
  std::vector<CopiedPiece> pieces;
  RETURN_IF_FAILED(MakePieces(ccx, work, *target.file, newMaker, copied, pieces, together));
  const bool keepsPartitions = work.table->partitions && !target.partitionBy.empty();
  if (keepsPartitions) target.partitions = CopyPartitions(work, target, pieces);
  return {};
}

class PieceWalker final : public BlockWalker {
 public:
  PieceWalker(Worker& itsThread, const RowSource& source, const TableFile& target,
              std::unique_ptr<RowMaker> itsMaker, std::span<CopiedPiece> pieces)
      : thread(itsThread),
        blocks(source.file->Blocks().data()),
        maker(*itsMaker),
        copier(source, target, std::move(itsMaker)),
        left(pieces) {}

  Status Begin() { return copier.Begin(left); }

  Status Take(std::size_t block) override {
    for (; !left.empty() && left.front().rows.place == blocks + block; left = left.subspan(1)) {
      RETURN_IF_FAILED(copier.Copy(thread, left.front(), false));
    }
    return {};
  }
  std::string Kept() const override { return maker.Kept(); }
  void GoOn(std::string_view kept) override { maker.GoOn(kept); }

 private:
  Worker& thread;
  const TableFile::Place* const blocks;
  RowMaker& maker;
  BlockCopier copier;
  std::span<CopiedPiece> left;
};

// Collective.
Status MakeInTurns(RequestContext& ccx, const Work& work, ServerTable& target, const NewMaker& newMaker) {
  RowSource source;
  std::vector<CopiedPiece> pieces;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    for (const RowRun& run : CutBlocks(*work.file)) pieces.push_back({run});
    return FindRows(ccx, work, source);
  }));
  const auto begin = [&](Worker& thread, std::unique_ptr<BlockWalker>& walker) {
    auto made = std::make_unique<PieceWalker>(thread, source, *target.file, newMaker(thread), pieces);
    PieceWalker& its = *made;
    walker = std::move(made);
    return its.Begin();
  };
  const Status status = WalkInTurns(ccx, *work.file, begin);
  return Agreed(ccx, [&] {
    RETURN_IF_FAILED(status);
    ShareCopies(pieces, *target.file);
    return Status();
  });
}

Status Refuse(RequestContext& ccx, const Work& work, const RowMap::Unfit& unfit) {
  ccx.journal->Message(StatusLevel::Error,
                       U'"' + unfit.text + U"\" of table \"" + work.table->wideName +
                           U"\" is too long for the other table, or has characters that " +
                           FromAscii(unfit.encoding) + U" lacks.");
  return ZOLT_E_VARS_DIFFER_BETWEEN_TABLES;
}

}  // namespace

Status LayOutCopy(RequestContext& ccx, const Work& work, RowLayout& layout) {
  for (const qjVar& column : *work.table->columns) {
    if (!IsStored(column)) continue;
    RETURN_IF_FAILED(CheckVarWithSig(ccx, work, column));
    layout.AddVar(column, column.name, CountValues(*work.table->columns, column, work.file->RowLength()));
  }
  return {};
}

Status NewRows::Add(std::size_t count, std::byte*& first) {
  const std::size_t bytes = count * rowLength;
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

Status CopyRows(RequestContext& ccx, const Work& work, ServerTable& target, TableSize& copied) {
  target.partitionBy = work.table->partitionBy;
  target.orderBy = work.table->orderBy;
  const Status status = Agreed(ccx, [&] {
    const RowMap map = MapCopy(*work.table, target);
    const std::size_t length = work.file->RowLength();
    return MakeHere(
        ccx, work, target, [&](Worker&) { return std::make_unique<RowMover>(map, length); }, &copied,
        Together::Some);
  });
  RETURN_IF_FAILED(status);
  copied.plain = ccx.Grid().Sum(copied.plain);
  copied.compressed = ccx.Grid().Sum(copied.compressed);
  return {};
}

Status CopyRows(RequestContext& ccx, const Work& work, ServerTable& target, const RowMap& map) {
  const std::size_t length = work.file->RowLength();
  return MakeRows(ccx, work, target, [&](Worker&) { return std::make_unique<RowMover>(map, length); });
}

Status MakeRows(RequestContext& ccx, const Work& work, ServerTable& target, const NewMaker& newMaker,
                Together together) {
  if (together == Together::All && ccx.Grid().Size() > 2) return MakeInTurns(ccx, work, target, newMaker);
  return Agreed(ccx, [&] { return MakeHere(ccx, work, target, newMaker, nullptr, together); });
}

Status CollectRows(RequestContext& ccx, const Work& work, const RowMap& map, TableFile& target) {
  std::vector<CopiedPiece> pieces;
  const std::size_t length = work.file->RowLength();
  RETURN_IF_FAILED(MakePieces(
      ccx, work, target, [&](Worker&) { return std::make_unique<RowMover>(map, length); }, nullptr, pieces));
  const std::optional<RowMap::Unfit> unfit = map.FindUnfit();
  return unfit ? Refuse(ccx, work, *unfit) : Status();
}

}  // namespace zolt
