/*
 * Keeps the rows of a table as a list of blocks, which are plain or compressed and can be shared
 * by several files. Large amounts are packed and stored at once, while AppendRows collects small
 * ones in blocks with free space and compresses a block when the next one is begun. Each way of
 * adding rows ends in ShareBlock, which keeps the row and byte counters in step with the list;
 * TakeLastBlock reverses it. BlockReader returns the plain rows of a block. Failed allocations are
 * reported as a status by WithMemory.
 */
#include "tables/file.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <limits>
#include <new>
#include <utility>

#include "host/api/compression.h"
#include "host/api/fast_compression.h"
#include "runtime/process/memory_cache.h"
#include "tables/rows_to_store.h"

namespace zolt {
namespace {

// Runs a step and converts std::bad_alloc to a status.
template <typename Step>
Status WithMemory(Step step) {
  try {
    return step();
  } catch (const std::bad_alloc&) {
    return ZOLT_E_NO_MEMORY;
  }
}

// `bytes`: size of the plain rows.
std::shared_ptr<const FileBlock> BlockOf(RowMemory stored, std::size_t bytes, bool isStream,
                                         const TableFile& file) {
  const auto rows = static_cast<std::int64_t>(bytes / file.RowLength());
  // Callers must expect null if there isn't a single complete row.
  if (rows == 0) return nullptr;
  return std::make_shared<const FileBlock>(FileBlock{std::move(stored), rows, bytes, isStream});
}

// Memory in use, without free space at the end of the block.
std::size_t StoredSize(const FileBlock& block) {
  return block.compressed ? block.stored.size() : block.bytes;
}

}  // namespace

std::shared_ptr<const RowMarks> RowMarks::Of(std::vector<RowMark> marks) {
  const std::int64_t live = std::ranges::count(marks, RowMark::Live);
  // Null means that all rows are live, as CopyMarks assumes when it expands the marks again.
  if (live == std::ssize(marks)) return nullptr;
  return std::make_shared<const RowMarks>(RowMarks{std::move(marks), live});
}

std::vector<RowMark> TableFile::Place::CopyMarks() const {
  return marks ? marks->marks : std::vector(static_cast<std::size_t>(block->rows), RowMark::Live);
}

TableFile::~TableFile() {
  constexpr std::size_t kMuch = std::size_t{16} << 20;  // bytes
  // Both values must be read before the blocks go. If the total of the cached columns then falls
  // by more than 16 << 20 bytes, cached memory is released at once; otherwise ReleaseIfManyFreed
  // gets the number of blocks.
  const std::size_t count = blocks.size(), ofColumns = CachedColumns::AllBytes();
  blocks.clear();
  const bool isMuch = CachedColumns::AllBytes() + kMuch < ofColumns;
  isMuch ? ReleaseCachedMemory() : ReleaseIfManyFreed(count);
}

std::shared_ptr<TableFile> TableFile::Share() const {
  auto next = std::make_shared<TableFile>(rowLength, limit, compress);
  // Copies the pointers, not the rows. Rows added to one file later don't appear in the other,
  // because each has its own list and counters.
  next->blocks = blocks;
  next->localRows = localRows;
  next->localLiveRows = localLiveRows;
  next->storedBytes = storedBytes;
  return next;
}

Status TableFile::AddBufToFile(std::span<const std::byte> rows, std::int64_t number) {
  return WithMemory([&] {
    // All chunks are stored before the first one is shared, so the file remains unchanged if the
    // memory limit stops one of them.
    std::vector<std::shared_ptr<const FileBlock>> made;
    for (std::span rest = rows; !rest.empty();) {
      const std::span chunk = rest.first(std::min(rest.size(), LongestBlock()));
      RETURN_IF_FAILED(Store(Pack(chunk, *this), *this, made.emplace_back()));
      rest = rest.subspan(chunk.size());
    }
    // A rest shorter than a row has produced null.
    std::erase(made, nullptr);
    for (auto& block : made) {
      const RowRange numbers = RowRange::From(number, block->rows);
      // If `number` is 100 and the first chunk has 40 rows, the second chunk starts at 140.
      // Unknown numbers stay unknown.
      if (numbers.IsKnown()) number = numbers.end;
      ShareBlock(std::move(block), nullptr, numbers);
    }
    return Status();
  });
}

std::size_t TableFile::LongestBlock() const {
  // Rounded down to complete rows: a limit of 1000 bytes and rows of 300 would give 900. Thus
  // AddBufToFile splits no row between two chunks.
  return Packs() ? kMostPacked / rowLength * rowLength : std::numeric_limits<std::size_t>::max();
}

Status TableFile::AddBlockToFile(RowMemory rows, std::size_t bytes, std::int64_t number) {
  if (bytes > LongestBlock()) return AddBufToFile({rows.data(), bytes}, number);
  return WithMemory([&] {
    std::shared_ptr<const FileBlock> block;
    const RowsToStore packed = Pack({rows.data(), bytes}, *this);
    if (packed.IsStream()) {
      RETURN_IF_FAILED(Store(packed, *this, block));
    } else {
      // The block takes over the caller's memory without a copy. Only a compressed stream needs
      // new memory, for which Store checks the limit.
      block = BlockOf(std::move(rows), packed.bytes, false, *this);
    }
    if (!block) return Status();
    const RowRange numbers = RowRange::From(number, block->rows);
    ShareBlock(std::move(block), nullptr, numbers);
    return Status();
  });
}

// If the rows aren't compressed, the result refers to the caller's memory, which must outlive it.
// An incomplete row at the end is dropped.
RowsToStore Pack(std::span<const std::byte> rows, const TableFile& file) {
  rows = rows.first(rows.size() - rows.size() % file.RowLength());
  const bool packs = file.IsCompressed() && file.RowLength() <= TableFile::kMostPacked;
  if (!packs || rows.empty()) return {rows, rows.size()};
  auto stream = std::make_unique_for_overwrite<std::byte[]>(rows.size());
  // The target is one byte shorter than the rows, so a stream is accepted only if it saves space.
  // A length of 0 means that there is no such stream.
  const std::span target(stream.get(), rows.size() - 1);
  std::size_t length = CompressPadding(rows, target);
  if (length == 0) length = Compress(rows, target);
  if (length == 0) return {rows, rows.size()};
  // The pointer is read before the move empties `stream`, as braces are evaluated from left to
  // right.
  return {{stream.get(), length}, rows.size(), std::move(stream)};
}

std::shared_ptr<const FileBlock> MakeBlock(const RowsToStore& rows, const TableFile& file) {
  return BlockOf(RowMemory::CopyOf(rows.stored), rows.bytes, rows.IsStream(), file);
}

Status Store(const RowsToStore& rows, const TableFile& file, std::shared_ptr<const FileBlock>& block) {
  // The limit applies to the bytes that are kept, so compressed rows count with their compressed
  // size. Success can still leave `block` null if there was no complete row.
  RETURN_IF_FAILED(file.Limit().CheckMemLimit(static_cast<double>(rows.stored.size())));
  block = MakeBlock(rows, file);
  return {};
}

std::shared_ptr<const FileBlock> TableFile::MakeBlock(RowMemory rows, std::size_t bytes) const {
  const RowsToStore packed = Pack({rows.data(), bytes}, *this);
  return packed.IsStream() ? zolt::MakeBlock(packed, *this)
                           : BlockOf(std::move(rows), packed.bytes, false, *this);
}

std::shared_ptr<const FileBlock> TableFile::MakeBlock(std::span<const std::byte> rows) const {
  return zolt::MakeBlock(Pack(rows, *this), *this);
}

Status TableFile::AddCompressedBufToFile(RowMemory stream, std::size_t plainBytes) {
  if (plainBytes == 0 || plainBytes % rowLength != 0) return ZOLT_E_INVALID_OPTION;
  const std::span packed(stream.data(), stream.size());
  return WithMemory([&] {
    RowMemory rows;
    RETURN_IF_FAILED(limit.Take(plainBytes, rows));
    const std::span plain(rows.data(), plainBytes);
    // The stream is unpacked even if it is kept, so that a damaged one is refused before it
    // becomes a block.
    if (!Uncompress(packed, plain)) return ZOLT_E_INVALID_OPTION;
    if (plainBytes > LongestBlock()) return AddBufToFile(plain);
    // The smaller form is kept. Without compression in this file, that is the plain rows.
    const bool keepsStream = Packs() && packed.size() < plainBytes;
    ShareBlock(BlockOf(std::move(keepsStream ? stream : rows), plainBytes, keepsStream, *this));
    return Status();
  });
}

void TableFile::ShareBlock(std::shared_ptr<const FileBlock> block, std::shared_ptr<const RowMarks> marks,
                           RowRange numbers) {
  const std::lock_guard lock(fileLock);
  storedBytes += StoredSize(*block);
  localLiveRows += marks ? marks->live : block->rows;
  // The block starts where the rows have ended so far. Its size must be read before it is moved
  // into the list.
  const std::int64_t firstRow = std::exchange(localRows, localRows + block->rows);
  blocks.push_back({std::move(block), firstRow, std::move(marks), numbers});
}

std::int64_t TableFile::GlobalRowNumber(std::int64_t row) const {
  // Finds the last block that starts at or before the row. If blocks start at 0 and 100 and the
  // second has numbers from 500, row 130 becomes 500 + 130 - 100 = 530. The file must have blocks,
  // and `row` must not be negative.
  const auto place = std::ranges::upper_bound(blocks, row, {}, &Place::firstRow) - 1;
  return place->numbers.IsKnown() ? place->numbers.begin + row - place->firstRow : row;
}

TableFile::Place TableFile::TakeLastBlock() {
  Place last = std::move(blocks.back());
  blocks.pop_back();
  storedBytes -= StoredSize(*last.block);
  localLiveRows -= last.LiveRows();
  // Restores the state before the block was shared, so the next block gets the same first row. The
  // list must not be empty.
  localRows = last.firstRow;
  return last;
}

// Returns the number of bytes that fitted.
std::size_t TableFile::FillLastBlock(std::span<const std::byte> rows) {
  const FileBlock& block = *blocks.back().block;
  const std::size_t room = block.compressed ? 0 : block.stored.size() - block.bytes;
  // Only complete rows are added: 50 free bytes take two rows of 20.
  const std::size_t taken = std::min(room - room % rowLength, rows.size());
  const FileBlock longer{block.stored, block.rows + static_cast<std::int64_t>(taken / rowLength),
                         block.bytes + taken, false};
  // Files that share the block also share its free space. Take claims it, and if that fails,
  // AppendRows starts a new block.
  if (taken == 0 || !block.stored.Take(block.bytes, longer.bytes)) return 0;
  std::memcpy(block.stored.data() + block.bytes, rows.data(), taken);
  auto made = std::make_shared<const FileBlock>(longer);
  // The block is replaced rather than changed. Whoever holds the old one still sees the old number
  // of rows, although both use the same memory.
  const Place last = TakeLastBlock();
  std::vector<RowMark> marks;
  if (last.marks) marks = last.marks->marks;
  if (last.marks) marks.resize(static_cast<std::size_t>(longer.rows), RowMark::Live);
  RowRange numbers = last.numbers;
  if (numbers.IsKnown()) numbers.end += longer.rows - last.block->rows;
  // Without marks the list is empty, and Of returns null again: all rows are live.
  ShareBlock(std::move(made), RowMarks::Of(std::move(marks)), numbers);
  return taken;
}

// Size of the preceding rows that are consecutive with the new ones.
std::size_t TableFile::BytesBefore(std::size_t firstBlock, std::int64_t number) const {
  std::size_t bytes = 0;
  for (std::size_t i = blocks.size(); i > firstBlock; --i) {
    const Place& place = blocks[i - 1];
    // With blocks for 0 to 99, 200 to 249 and 250 to 299, number 300 counts the last two and stops
    // at the first, which ends at 100. A negative number accepts all blocks from `firstBlock` on.
    if (number >= 0 && place.numbers.end != number) break;
    if (number >= 0) number = place.numbers.begin;
    bytes += place.block->bytes;
  }
  return bytes;
}

// Size of a new block: for these rows and for later ones.
std::size_t TableFile::NewBlockSize(std::size_t bytesBefore, std::int64_t number) const {
  const std::size_t mostRoom = std::size_t{compress ? 1u : 8u} << 20;
  const std::size_t usual = std::min(std::max(bytesBefore, minBlockSize), mostRoom);
  // This includes negative, thus unknown, numbers.
  if (number <= localRows) return usual - usual % rowLength;
  // The next chunk belongs to another process.
  const auto left = static_cast<std::size_t>(RowsPerProcessChunk() - number % RowsPerProcessChunk());
  // With chunks of 1000 rows, number 2300 leaves space for 700. The result is 0 if a row is longer
  // than `usual`; AppendRows then uses the size of its rows.
  return std::min(usual / rowLength, left) * rowLength;
}

// Rows that are appended in small numbers get blocks that double the size of the preceding rows. So most rows
// are soon in large blocks, and small tables stay small. Blocks are compressed only when they are full.
Status TableFile::AppendRows(std::span<const std::byte> rows, std::size_t firstBlock, std::int64_t number) {
  return WithMemory([&]() -> Status {
    rows = rows.first(rows.size() - rows.size() % rowLength);
    if (rows.empty()) return {};
    const std::size_t before = BytesBefore(firstBlock, number);
    if (before > 0) {
      const std::size_t taken = FillLastBlock(rows);
      rows = rows.subspan(taken);
      if (number >= 0) number += static_cast<std::int64_t>(taken / rowLength);
    }
    if (rows.empty()) return {};

    // The space beyond the new rows is what FillLastBlock uses in later calls.
    const std::size_t room = std::max(NewBlockSize(before, number), rows.size());
    RETURN_IF_FAILED(limit.CheckMemLimit(static_cast<double>(room)));
    RowMemory memory(room);
    (void)memory.Take(0, rows.size());  // no other thread uses it yet
    std::memcpy(memory.data(), rows.data(), rows.size());
    // The preceding block couldn't take all rows, so it is finished. It must be exchanged before
    // the new one is shared, because only the last block can be taken out.
    if (compress && before > 0 && !blocks.back().block->compressed) {
      const Place full = TakeLastBlock();
      ShareBlock(MakeBlock(full.block->stored, full.block->bytes), full.marks, full.numbers);
    }
    const auto count = static_cast<std::int64_t>(rows.size() / rowLength);
    // Built without Pack, since a compressed block couldn't be extended.
    ShareBlock(std::make_shared<const FileBlock>(FileBlock{std::move(memory), count, rows.size(), false}),
               nullptr, RowRange::From(number, count));
    return {};
  });
}

Status DropPurgedRows(const FileBlock& block, const std::vector<RowMark>& marks, const TableFile& file,
                      TableFile::Place& kept) {
  return WithMemory([&]() -> Status {
    BlockReader reader;
    const std::byte* row = reader.ResolveView(block, file.Limit());
    if (!row) return ZOLT_E_NO_MEMORY;
    const std::size_t rowLength = file.RowLength();
    const auto purged = static_cast<std::size_t>(std::ranges::count(marks, RowMark::Purged));
    const std::size_t bytes = (marks.size() - purged) * rowLength;
    RETURN_IF_FAILED(file.Limit().CheckMemLimit(static_cast<double>(bytes)));
    RowMemory rows(bytes);
    std::byte* next = rows.data();
    for (const RowMark mark : marks) {
      if (mark != RowMark::Purged) next = std::copy_n(row, rowLength, next);
      // Advances for purged rows too, so `marks` needs one entry per row of the block.
      row += rowLength;
    }
    std::vector<RowMark> left;
    std::ranges::remove_copy(marks, std::back_inserter(left), RowMark::Purged);
    // Rows with other marks stay and keep them. If all rows were purged, the block is null. `kept`
    // supplies the numbers and isn't changed on failure.
    kept = {file.MakeBlock(std::move(rows), bytes), 0, RowMarks::Of(std::move(left)), kept.numbers};
    return {};
  });
}

const std::byte* BlockReader::ResolveView(const FileBlock& block, const MemoryLimit& limit) {
  // Plain rows are returned in place and live as long as the block. Others are in `inflated`,
  // which the next compressed block overwrites.
  if (!block.compressed) return block.stored.data();
  const auto inflate = [&]() -> Status {
    // The buffer is about to be replaced or filled by a view, so the uncompressor must not rely on
    // its earlier content.
    if (block.view || inflated.size() < block.bytes) uncompressor.Forget();
    RETURN_IF_FAILED(limit.Enlarge(inflated, block.bytes));
    if (block.view) {
      block.view->Fill(block, inflated.data());
      return {};
    }
    const std::span stream(block.stored.data(), block.stored.size());
    return uncompressor.Uncompress(stream, {inflated.data(), block.bytes}) ? Status() : ZOLT_E_COMPRESS;
  };
  return WithMemory(inflate).Ok() ? inflated.data() : nullptr;
}

}  // namespace zolt
