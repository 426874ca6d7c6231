// The rows of a table in this process: blocks of fixed-length rows, plain or compressed.
//
// Blocks are immutable and shared. A change to a table creates a new file that shares the unchanged blocks,
// so readers of the old file see the rows as they were.
#pragma once

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "host/api/compression.h"
#include "host/api/status.h"
#include "tables/columns/cached_columns.h"
#include "tables/memory.h"

namespace zolt {

struct FileBlock;

// Assembles the rows of a view when they are read. The block stores the references that are needed for that.
class ViewRows {
 public:
  virtual ~ViewRows() = default;
  virtual void Fill(const FileBlock& block, std::byte* rows) const = 0;
};

// Consecutive rows, stored as a unit. Immutable.
struct FileBlock {
  RowMemory stored;  // the rows, or a zlib stream if that is shorter
  std::int64_t rows = 0;
  std::size_t bytes = 0;  // size of the plain rows
  bool compressed = false;
  // For blocks of views, which count as compressed but contain no stream.
  std::shared_ptr<const ViewRows> view{};
  CachedColumns columns{};

  bool IsStream() const { return compressed && !view; }
};

// State of a row after deletions.
enum class RowMark : char {
  Live = '0',
  Deleted = '1',  // can be restored
  Purged = '2'    // omitted from the next file
};

// One mark for each row of a block.
struct RowMarks {
  std::vector<RowMark> marks;
  std::int64_t live;  // number of live rows

  // Null if all rows are live.
  static std::shared_ptr<const RowMarks> Of(std::vector<RowMark> marks);
};

// Range of row numbers in the whole table, over all processes, which defines the order of the rows. Not every
// number needs to have a row.
struct RowRange {
  std::int64_t begin = -1, end = -1;

  bool IsKnown() const { return begin >= 0; }
  // For `rows` rows with numbers from `begin` on.
  static RowRange From(std::int64_t begin, std::int64_t rows) {
    return begin < 0 ? RowRange() : RowRange{begin, begin + rows};
  }
};

// The rows of one state of a table.
class TableFile {
 public:
  // A block of the table with the numbers and marks of its rows.
  struct Place {
    std::shared_ptr<const FileBlock> block;
    std::int64_t firstRow;                  // its number in this process
    std::shared_ptr<const RowMarks> marks;  // null: all rows are live
    RowRange numbers{};  // unknown until the file is finished, if each process fills its own

    // The numbers of some of its rows.
    RowRange NumbersOf(std::int64_t first, std::int64_t last) const {
      return numbers.IsKnown() ? RowRange{numbers.begin + first, numbers.begin + last} : numbers;
    }

    std::int64_t LiveRows() const { return marks ? marks->live : block->rows; }
    std::vector<RowMark> CopyMarks() const;  // one for each row
  };

  // Maximum size of the plain rows in a compressed block, since each reader needs memory for a whole block.
  // Longer rows aren't compressed.
  static constexpr std::size_t kMostPacked = std::size_t{4} << 20;

  // In a grid, consecutive rows are distributed in chunks of this size: after each multiple of it the next
  // process continues.
  std::int64_t RowsPerProcessChunk() const {
    constexpr std::size_t kBytes = std::size_t{1} << 20;
    return static_cast<std::int64_t>(std::bit_floor(std::max(kBytes / rowLength, std::size_t{1})));
  }

  // With `compressRows` blocks are stored compressed if that makes them smaller.
  TableFile(std::size_t bytesPerRow, const MemoryLimit& memoryLimit, bool compressRows = false)
      : rowLength(bytesPerRow), limit(memoryLimit), compress(compressRows) {}
  ~TableFile();
  // A new file with the same rows, as the starting point for changes.
  std::shared_ptr<TableFile> Share() const;

  // The following functions add rows and are thread-safe. Blocks are added only when they are complete, so a
  // failure leaves the file unchanged. Incomplete rows at the end are ignored.
  // `number`: number of the first row in the whole table, if known.
  Status AddBufToFile(std::span<const std::byte> rows, std::int64_t number = -1);
  // Takes ownership of memory with whole rows, which is copied only if the file is compressed.
  Status AddBlockToFile(RowMemory rows, std::size_t bytes, std::int64_t number = -1);
  // Fails if the stream doesn't contain exactly `plainBytes` bytes. Long streams are split into several
  // blocks.
  Status AddCompressedBufToFile(RowMemory stream, std::size_t plainBytes);
  void ShareBlock(std::shared_ptr<const FileBlock> block, std::shared_ptr<const RowMarks> marks = nullptr,
                  RowRange numbers = {});
  // Creates a block in the format of this file without adding it, for threads that add their blocks later in
  // a given order. Returns null without rows; throws std::bad_alloc.
  std::shared_ptr<const FileBlock> MakeBlock(std::span<const std::byte> rows) const;
  std::shared_ptr<const FileBlock> MakeBlock(RowMemory rows, std::size_t bytes) const;
  // Appends a few rows; not thread-safe. Uses free memory of the last block if that isn't before `firstBlock`
  // and its rows directly precede the new ones. Other files that share the block don't see the new rows.
  Status AppendRows(std::span<const std::byte> rows, std::size_t firstBlock = 0, std::int64_t number = -1);
  // Must be called before the file is published.
  void NumberBlock(std::size_t block, std::int64_t number) {
    blocks[block].numbers = RowRange::From(number, blocks[block].block->rows);
  }

  std::size_t RowLength() const { return rowLength; }
  const MemoryLimit& Limit() const { return limit; }
  bool IsCompressed() const { return compress; }
  std::size_t StoredBytes() const { return storedBytes; }
  std::int64_t LocalRows() const { return localRows; }
  std::int64_t LocalLiveRows() const { return localLiveRows; }

  // For reading, after the last block has been added.
  std::span<const Place> Blocks() const { return blocks; }
  // Converts a row number of this process to the number in the whole table.
  std::int64_t GlobalRowNumber(std::int64_t row) const;

  // In all processes; set when the file is finished.
  std::int64_t globalRows = 0;
  std::int64_t liveRows = 0;

  CachedColumns columns;  // cached columns of all rows, once the file is finished

  // Minimum size of a new block in AppendRows.
  std::size_t minBlockSize = std::size_t{4} << 10;

 private:
  Place TakeLastBlock();
  std::size_t FillLastBlock(std::span<const std::byte> rows);
  std::size_t BytesBefore(std::size_t firstBlock, std::int64_t number) const;
  std::size_t NewBlockSize(std::size_t bytesBefore, std::int64_t number) const;
  bool Packs() const { return compress && rowLength <= kMostPacked; }
  std::size_t LongestBlock() const;

  const std::size_t rowLength;
  const MemoryLimit limit;
  const bool compress;
  std::mutex fileLock;
  std::vector<Place> blocks;
  std::int64_t localRows = 0;
  std::int64_t localLiveRows = 0;
  std::size_t storedBytes = 0;
};

// Creates a copy of the block without its purged rows, in the format of `file`; null if no rows are left.
Status DropPurgedRows(const FileBlock& block, const std::vector<RowMark>& marks, const TableFile& file,
                      TableFile::Place& kept);

// Reads blocks one after the other in one thread. Rows of plain blocks aren't copied.
class BlockReader {
 public:
  // Returns the plain rows of the block, decompressed or assembled if necessary. They are valid until the
  // next call. Null if there is no memory or the stream is damaged.
  const std::byte* ResolveView(const FileBlock& block, const MemoryLimit& limit = {});

 private:
  RowMemory inflated;
  Uncompressor uncompressor;  // decompresses into `inflated`
};

}  // namespace zolt
