#include "actions/files/save_rows.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "actions/files/block_offsets.h"
#include "actions/files/storage.h"
#include "engines/hadoop/table_part.h"
#include "host/api/compression.h"
#include "host/api/fast_compression.h"
#include "request/columns.h"
#include "request/grants.h"
#include "request/tables.h"
#include "scan/row_counts.h"
#include "scan/scan.h"
#include "scan/visible_rows.h"
#include "tables/row_ranges.h"
#include "tables/saved/block_rows.h"
#include "tables/saved/block_writer.h"
#include "tables/saved/table_file_names.h"

namespace zolt {
namespace {

constexpr std::size_t kMebibyte = std::size_t{1} << 20;
constexpr std::int64_t kMostTogether = std::int64_t{64} << 20;  // larger partitions are split

bool IsWholeTable(const RequestContext& ccx) { return ccx.visible.file == ccx.visible.table->file; }

StoredTable Describe(const RequestContext& ccx, const SaveOptions& options, const FileKey& key) {
  const ServerTable& table = *ccx.visible.table;
  StoredTable stored;
  if (options.existing == Folder::Existing::Replace) stored.flags |= BlockHead::kReplaced;
  if (options.compress) stored.flags |= BlockHead::kCompressed;
  if (!key.secret.IsEmpty()) stored.flags |= BlockHead::kEncrypted;
  stored.passwordSalt = key.salt;
  if (table.partitions) {
    stored.flags |= BlockHead::kPartitioned;
    stored.partitionBy = table.partitionBy;
    stored.orderBy = table.orderBy;
  }
  stored.encoding = table.encoding->Id();
  stored.recordLength = ccx.visible.file->RowLength();
  stored.label = table.label;
  for (const qjVar& column : *table.columns) {
    if (column.offset >= 0) stored.columns.AddVar(column);
  }
  return stored;
}

// Rows from one block of the table. In the first chunk of a partition, `together` is the size of the rows
// that must be stored together.
struct Chunk {
  BlockRowRange rows;
  std::size_t together = 0;
  std::int64_t number = -1;  // number of the first written row, if the file contains row numbers
};

// The last chunks are smaller, so that all threads finish at about the same time.
std::vector<Chunk> SplitIntoChunks(const TableFile& file, std::size_t threads) {
  const auto least = static_cast<std::int64_t>(std::max(kMebibyte / 4 / file.RowLength(), std::size_t{1}));
  std::int64_t left = file.LocalRows();
  std::vector<Chunk> chunks;
  for (const BlockRowRange& blockRange : SplitBlocks(file)) {
    const std::int64_t chunkRows = std::max(left / static_cast<std::int64_t>(2 * threads), least);
    const std::int64_t most = blockRange.place->block->compressed ? blockRange.end : chunkRows;
    for (std::int64_t begin = blockRange.begin; begin < blockRange.end; begin += most) {
      chunks.push_back({{blockRange.place, begin, std::min(begin + most, blockRange.end)}});
    }
    left -= blockRange.end - blockRange.begin;
  }
  return chunks;
}

// Lists partitions with the number of their visible rows.
Status VisiblePartitions(RequestContext& ccx, std::vector<Partition>& partitions) {
  const ServerTable& table = *ccx.visible.table;
  if (table.partitions) partitions = table.partitions->partitions;
  if (partitions.empty() || !HidesRows(ccx.visible)) return {};
  RowSource source;
  RETURN_IF_FAILED(OpenVisibleRows(ccx, source));
  const std::vector<RowChunk> rowsOfPartitions = WholePartitions(table, *table.file);
  for (std::size_t i = 0; i < partitions.size(); ++i) {
    RETURN_IF_FAILED(CountSelectedRows(source, rowsOfPartitions[i], partitions[i].rows));
  }
  return {};
}

std::vector<Chunk> FindChunks(RequestContext& ccx, std::span<const Partition> partitions) {
  std::vector<Chunk> chunks = SplitIntoChunks(*ccx.visible.file, ccx.Threads().Size());
  if (!IsWholeTable(ccx)) return chunks;
  auto chunk = chunks.begin();
  for (const Partition& partition : partitions) {
    const TableFile::Place* const first = &ccx.visible.file->Blocks()[partition.firstBlock];
    chunk =
        std::find_if(chunk, chunks.end(), [first](const Chunk& some) { return some.rows.place == first; });
    chunk->together = static_cast<std::size_t>(partition.rows) * ccx.visible.file->RowLength();
  }
  return chunks;
}

// Determines row numbers for the file if rows of different processes are interleaved. Hidden rows are
// excluded and leave no gaps. Collective.
Status NumberRows(RequestContext& ccx, std::vector<std::int64_t>& numbers, StoredTable& stored) {
  constexpr int kSeveral = 3;  // processes, one of which has no rows
  if (ccx.Grid().Size() < kSeveral || ccx.visible.table->partitions) return {};
  std::vector<ProcessRowRange> rowRanges;
  struct Place {
    std::size_t rowRange;
    std::int64_t before;  // rows in the range before the chunk
  };
  std::vector<Place> places;  // of the chunks
  const Status counted = Agreed(ccx, [&]() -> Status {
    RowSource source;
    RETURN_IF_FAILED(OpenVisibleRows(ccx, source));
    const std::vector<Chunk> chunks = SplitIntoChunks(*ccx.visible.file, ccx.Threads().Size());
    std::vector<std::int64_t> rows(chunks.size());
    RETURN_IF_FAILED(RunJobs(ccx.Threads(), chunks.size(), chunks.size(), [&](std::size_t i) {
      const BlockRowRange& blockRange = chunks[i].rows;
      rows[i] = blockRange.end - blockRange.begin;
      return source.where || blockRange.place->marks ? CountSelectedRows(source, {blockRange}, rows[i])
                                                     : Status();
    }));
    for (std::size_t i = 0; i < chunks.size(); ++i) {
      const auto& [place, begin, end] = chunks[i].rows;
      AddRowRange(rowRanges, place->NumbersOf(begin, end), rows[i]);
      places.push_back({rowRanges.size() - 1, rowRanges.back().rows - rows[i]});
    }
    return {};
  });
  RETURN_IF_FAILED(counted);
  std::vector<std::int64_t> firsts(rowRanges.size());
  for (const PlacedRowRange& rowRange : OrderRowRanges(ccx.Grid(), rowRanges)) {
    if (rowRange.owner == ccx.Grid().Rank()) firsts[rowRange.index] = rowRange.first;
  }
  for (const auto& [rowRange, before] : places) numbers.push_back(firsts[rowRange] + before);
  // Ranges with hidden rows only don't count, because this would reveal how many there are.
  const std::int64_t rangeCount =
      std::ranges::count_if(rowRanges, [](const ProcessRowRange& each) { return each.rows > 0; });
  stored.mostRuns = static_cast<std::size_t>(ccx.Grid().Maximum(rangeCount));
  return {};
}

// The smallest block size with space for any row and any partition of normal size.
Status FindLeastBlock(RequestContext& ccx, bool compress, std::int64_t& least) {
  const auto rowLength = static_cast<std::int64_t>(ccx.visible.file->RowLength());
  std::vector<Partition> partitions;
  RETURN_IF_FAILED(VisiblePartitions(ccx, partitions));
  least = rowLength;
  for (const Partition& partition : partitions) {
    const std::int64_t bytes = partition.rows * rowLength;
    if (bytes <= kMostTogether) least = std::max(least, bytes);
  }
  const std::size_t bound = ChunkBound(static_cast<std::size_t>(least)) + kChunkEnd;
  if (compress) least = static_cast<std::int64_t>(bound);
  return {};
}

// In Hadoop, blocks contain their headers.
Status ChooseBlockSize(RequestContext& ccx, bool hasHeader, SaveOptions& options, StoredTable& stored) {
  constexpr std::int64_t kLeast = 1024, kMost = 16 << 20, kLargest = std::int64_t{1} << 30;
  const std::int64_t unit = hasHeader ? 4096 : 512;
  std::int64_t rows = 0, least = 0;
  RETURN_IF_FAILED(CountRows(ccx, rows));
  RETURN_IF_FAILED(Agreed(ccx, [&] { return FindLeastBlock(ccx, options.compress, least); }));
  least = ccx.Grid().Maximum(least);
  const std::int64_t bytes = rows * static_cast<std::int64_t>(stored.recordLength);
  const std::int64_t defaultSize = std::clamp(bytes / (ccx.Grid().Size() - 1) / 5, kLeast, kMost);
  const auto whole = [unit](std::int64_t size) { return (size + unit - 1) / unit * unit; };
  const bool isTooSmall = ccx.visible.table->partitions && options.blockSize > 0 &&
                          whole(std::min(options.blockSize, least)) < least;
  if (isTooSmall) return ccx.journal->Report(ZOLT_E_BLOCK_SIZE_TOO_SMALL, {least});
  const std::int64_t room = std::max(options.blockSize > 0 ? options.blockSize : defaultSize, least);
  const auto header = static_cast<std::int64_t>(hasHeader ? WriteFileHeader(stored).size() : 0);
  if (room > kLargest || header > kLargest) return ZOLT_E_INVALID_OPTION;
  options.blockSize = whole(room);
  stored.blockSize = static_cast<std::size_t>(whole(options.blockSize + header));
  return {};
}

using Buffer = std::unique_ptr<std::byte[]>;
Buffer NewBuffer(std::size_t bytes) { return std::make_unique_for_overwrite<std::byte[]>(bytes); }

// Chooses the number of bytes that are compressed together. If data hardly repeats, short streams lose
// little: they take less time and leave less space unused at the end of blocks.
std::size_t ChooseStream(const TableFile& file) {
  constexpr std::size_t kShort = std::size_t{64} << 10, kLong = std::size_t{1} << 20;
  if (file.Blocks().empty()) return kLong;
  const FileBlock& block = *file.Blocks()[file.Blocks().size() / 2].block;
  std::size_t plain = block.bytes, compressed = block.stored.size();
  if (!block.compressed) {
    plain = std::min(plain, kShort);
    std::vector<std::byte> stream(CompressBound(plain));
    compressed = Compress({block.stored.data(), plain}, stream);
  }
  return compressed > plain / 3 ? kShort : kLong;
}

// Packs rows for the block writer. Not thread-safe.
class RowPacker {
 public:
  // `itsStream`: number of bytes that are compressed together; 0: no compression.
  RowPacker(const RowSource& rows, BlockWriter& target, std::size_t itsStream)
      : source(rows), reader(rows), writer(target), stream(itsStream), compress(stream > 0) {}

  Status Pack(PoolThread& thread, std::size_t turn, const Chunk& chunk, std::int64_t& rows) {
    if (CanWriteUnchanged(*chunk.rows.place)) return WriteUnchanged(turn, chunk, rows);
    const std::size_t rowLength = source.file->RowLength();
    const std::size_t most = static_cast<std::size_t>(chunk.rows.end - chunk.rows.begin) * rowLength;
    std::span<const std::byte> taken;
    Buffer copy;
    if (IsPlain(*chunk.rows.place)) {
      const std::byte* const first = chunk.rows.place->block->stored.data();
      taken = {first + static_cast<std::size_t>(chunk.rows.begin) * rowLength, most};
    } else {
      copy = NewBuffer(most);
      std::byte* end = copy.get();
      RETURN_IF_FAILED(reader.Open(chunk.rows));
      while (const SelectedRows* some = reader.Next()) {
        if (thread.MustStop()) return {};
        end = some->Copy(end);
      }
      taken = {copy.get(), end};
    }
    rows += static_cast<std::int64_t>(taken.size() / rowLength);
    BlockWriter::Rows packed{.chunks = {{taken, 0}}, .memory = std::move(copy)};
    if (compress) packed = Compressed(taken);
    packed.together = chunk.together;
    packed.number = chunk.number;
    return writer.Add(turn, std::move(packed));
  }

 private:
  bool SelectsAll(const TableFile::Place& place) const { return !source.where && !place.marks; }
  // Returns whether rows can be written without a copy.
  bool IsPlain(const TableFile::Place& place) const { return SelectsAll(place) && !place.block->compressed; }
  // Returns whether the block is compressed already and can be copied as it is. In memory, reading fast may
  // matter more than the size.
  bool CanWriteUnchanged(const TableFile::Place& place) const {
    const RowMemory& stored = place.block->stored;
    return compress && place.block->IsStream() && SelectsAll(place) &&
           stored.size() + sizeof(ChunkHead) <= writer.Capacity() && !IsFast({stored.data(), stored.size()});
  }
  Status WriteUnchanged(std::size_t turn, const Chunk& chunk, std::int64_t& rows) {
    const FileBlock& block = *chunk.rows.place->block;
    const ChunkHead head{block.stored.size(), block.bytes};
    const std::size_t bytes = sizeof head + block.stored.size();
    Buffer packed = NewBuffer(bytes);
    std::memcpy(packed.get(), &head, sizeof head);
    std::memcpy(packed.get() + sizeof head, block.stored.data(), block.stored.size());
    rows += block.rows;
    return writer.Add(
        turn, {{{{packed.get(), bytes}, block.rows}}, chunk.together, std::move(packed), chunk.number});
  }
  BlockWriter::Rows Compressed(std::span<const std::byte> rows) const {
    const std::size_t rowLength = source.file->RowLength(), most = RowsPerStream() * rowLength;
    const std::size_t streams = (rows.size() + most - 1) / most;
    const std::size_t room = ChunkBound(std::min(most, rows.size()));
    BlockWriter::Rows packed{.memory = NewBuffer(streams * room)};
    for (std::byte* end = packed.memory.get(); !rows.empty();) {
      const std::span some = rows.first(std::min(most, rows.size()));
      rows = rows.subspan(some.size());
      const std::span written = WriteChunk(some, {end, room});
      packed.chunks.push_back({written, static_cast<std::int64_t>(some.size() / rowLength)});
      end += written.size();
    }
    return packed;
  }
  // The largest number that is certain to fit into an empty block.
  std::size_t RowsPerStream() const {
    const std::size_t rowLength = source.file->RowLength();
    std::size_t rows = std::max(std::min(writer.Capacity(), stream) / rowLength, std::size_t{1});
    while (rows > 1 && ChunkBound(rows * rowLength) > writer.Capacity()) {
      rows -= std::max(rows / 16, std::size_t{1});
    }
    return rows;
  }

  const RowSource& source;
  RowReader reader;
  BlockWriter& writer;
  const std::size_t stream;
  const bool compress;
};

// Writes the rows of this process.
Status WriteRows(RequestContext& ccx, BlockWriter& writer, bool compress,
                 std::span<const std::int64_t> numbers, std::int64_t& rows) {
  RowSource source;
  RETURN_IF_FAILED(OpenVisibleRows(ccx, source));
  std::vector<Partition> partitions;
  RETURN_IF_FAILED(VisiblePartitions(ccx, partitions));
  std::vector<Chunk> chunks = FindChunks(ccx, partitions);
  for (std::size_t i = 0; i < numbers.size(); ++i) chunks[i].number = numbers[i];
  const std::size_t stream = compress ? ChooseStream(*ccx.visible.file) : 0;
  std::atomic<std::size_t> next = 0;
  std::atomic<std::int64_t> written = 0;
  const auto pack = [&](PoolThread& thread) -> Status {
    RowPacker packer(source, writer, stream);
    std::int64_t bytesWritten = 0;
    for (std::size_t turn; (turn = next++) < chunks.size();) {
      RETURN_IF_FAILED(packer.Pack(thread, turn, chunks[turn], bytesWritten));
      if (thread.MustStop()) return ZOLT_E_CLIENT_IO;  // the pool knows the reason
    }
    written += bytesWritten;
    return {};
  };
  const auto task = [&](PoolThread& thread) {
    const Status status = Attempt([&] { return pack(thread); });
    if (status.Failed()) writer.GiveUp();
    return status;
  };
  const std::size_t count = std::clamp(chunks.size(), std::size_t{1}, ccx.Threads().Size());
  RETURN_IF_FAILED(ccx.Threads().Run(count, task));
  rows = written;
  return writer.Finish();
}

// Typical for tables with many partitions.
bool AreInSmallBlocks(const TableFile& file) {
  constexpr std::size_t kSmall = std::size_t{64} << 10;
  return static_cast<std::size_t>(file.LocalRows()) * file.RowLength() / kSmall < file.Blocks().size();
}

// Writes the part of this process.
Status WriteFile(RequestContext& ccx, const StoredTable& stored, BlockFileWriter& blocks, const Secret& key,
                 std::span<const std::int64_t> numbers, std::int64_t& rows) {
  BlockWriter::Callbacks callbacks{
      .headerLength = blocks.HeaderLength(),
      .secret = key,
      .nextPlace = [] { return 0; },
      .newSalt = [&] { return MakeSalt(key, ccx.instance.host.NewSalt()); },
      .put = [&](const BlockWriter::Finished& block) { return blocks.Put(block); },
      .write = [&](std::int64_t place, std::size_t offset,
                   std::span<const std::byte> some) { return blocks.Write(place, offset, some); }};
  if (ccx.instance.role == Role::Captain) {
    BlockOffsets places(ccx.Grid());
    callbacks.nextPlace = [&] { return places.Next(); };
    // The system is slow with short writes.
    if (AreInSmallBlocks(*ccx.visible.file)) callbacks.write = nullptr;
    BlockWriter writer(stored, callbacks);
    return WriteRows(ccx, writer, stored.Has(BlockHead::kCompressed), numbers, rows);
  }
  const bool isEmpty = DistributeOffsets(ccx.Grid(), static_cast<std::int64_t>(stored.blockSize)) == 0;
  return isEmpty ? BlockWriter(stored, callbacks).AddEmptyBlock() : Status();
}

Status WriteIntoFolder(RequestContext& ccx, const Folder& folder, const SaveOptions& options,
                       const StoredTable& stored, const Secret& key, std::span<const std::int64_t> numbers,
                       std::int64_t& rows) {
  NewFile file;
  RETURN_IF_FAILED(CreateCollectively(ccx, folder, TableFileName(options.path), options.existing, file));
  std::optional<BlockFileWriter> blocks;
  RETURN_IF_FAILED(WriteCollectively(
      ccx, [&] { return WriteFile(ccx, stored, blocks.emplace(stored, file.File()), key, numbers, rows); }));
  rows = ccx.Grid().Sum(rows);
  const std::int64_t allBlocks = ccx.Grid().Sum(blocks->Count());
  RETURN_IF_FAILED(WriteCollectively(ccx, [&] { return blocks->Finish(rows, allBlocks); }));
  return PublishTogether(ccx, file);
}

Status WritePart(RequestContext& ccx, const HadoopFile& file, const StoredTable& stored, const Secret& key,
                 std::int64_t& rows, HadoopPart& part) {
  if (ccx.instance.TalksToClients()) return CheckHelper(ccx, stored);
  TablePart blocks(ccx, file, stored);
  std::int64_t next = 0;
  BlockWriter writer(stored, {.headerLength = 0,
                              .secret = key,
                              .nextPlace = [&] { return next++; },
                              .newSalt = [&] { return MakeSalt(key, ccx.instance.host.NewSalt()); },
                              .put = [&](BlockWriter::Finished& block) { return blocks.Put(block); }});
  RETURN_IF_FAILED(WriteRows(ccx, writer, stored.Has(BlockHead::kCompressed), {}, rows));
  return blocks.End(part);
}

Status WriteIntoHadoop(RequestContext& ccx, const SaveOptions& options, const StoredTable& stored,
                       const Secret& key, std::int64_t& rows) {
  const HadoopFile file = FileToMake(options);
  HadoopPart part;
  const Status status = Attempt([&] { return WritePart(ccx, file, stored, key, rows, part); });
  RETURN_IF_FAILED(JoinOrDelete(ccx, file, stored.flags, status, part));
  rows = ccx.Grid().Sum(rows);
  return {};
}

}  // namespace

HadoopFile FileToMake(const SaveOptions& options) {
  const unsigned access = options.access;
  const unsigned digits = (access >> 6 & 7) * 100 + (access >> 3 & 7) * 10 + (access & 7);
  return {options.path, options.existing == Folder::Existing::Replace, static_cast<std::int32_t>(digits),
          options.blockSize, options.copies};
}

Status SaveRows(RequestContext& ccx, const std::optional<Folder>& folder, const FileKey& key,
                SaveOptions& options, std::int64_t& rows) {
  StoredTable stored;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    stored = Describe(ccx, options, key);
    return Status();
  }));
  std::vector<std::int64_t> numbers;
  if (folder) RETURN_IF_FAILED(NumberRows(ccx, numbers, stored));
  RETURN_IF_FAILED(ChooseBlockSize(ccx, folder.has_value(), options, stored));
  return folder ? WriteIntoFolder(ccx, *folder, options, stored, key.secret, numbers, rows)
                : WriteIntoHadoop(ccx, options, stored, key.secret, rows);
}

}  // namespace zolt
