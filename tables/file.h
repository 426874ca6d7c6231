// The rows of a table on this process: blocks of whole rows of one fixed length, plain or compressed.
//
// A block never moves and never changes, and blocks are shared: a change to a table makes a new file that
// shares the blocks it keeps, so whoever holds a file reads the rows as they were.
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
#include "tables/columns/block_columns.h"
#include "tables/memory.h"

namespace zolt {

struct FileBlock;

// Puts the rows of a view together when they are read. What it needs for that the block stores.
class ViewRows {
 public:
  virtual ~ViewRows() = default;
  virtual void Fill(const FileBlock& block, std::byte* rows) const = 0;
};

struct FileBlock {
  RowMemory stored;  // the rows, or one zlib stream of them that is shorter
  std::int64_t rows = 0;
  std::size_t bytes = 0;  // of the plain rows
  bool compressed = false;
  std::shared_ptr<const ViewRows> view{};  // of a block that counts as compressed, but holds no stream
  BlockColumns columns{};

  bool IsStream() const { return compressed && !view; }
};

enum class RowMark : char {
  Live = '0',
  Deleted = '1',  // can be made live again
  Purged = '2'    // to be left out of the next file
};

// One mark for each row of a block.
struct RowMarks {
  std::vector<RowMark> marks;
  std::int64_t live;  // how many of the rows are

  // Null when all of them are.
  static std::shared_ptr<const RowMarks> Of(std::vector<RowMark> marks);
};

// Which numbers rows have among those of all processes, whose order they tell. Some of them may be free.
struct RowRange {
  std::int64_t begin = -1, end = -1;

  bool IsKnown() const { return begin >= 0; }
  // Of so many rows that have the numbers from there on.
  static RowRange From(std::int64_t begin, std::int64_t rows) {
    return begin < 0 ? RowRange() : RowRange{begin, begin + rows};
  }
};

class TableFile {
 public:
  struct Place {
    std::shared_ptr<const FileBlock> block;
    std::int64_t firstRow;                  // its number within the process
    std::shared_ptr<const RowMarks> marks;  // null: all rows are live
    RowRange numbers{};  // unknown before the file is finished where each process fills its own

    // The same of some of its rows.
    RowRange NumbersOf(std::int64_t first, std::int64_t last) const {
      return numbers.IsKnown() ? RowRange{numbers.begin + first, numbers.begin + last} : numbers;
    }

    std::int64_t LiveRows() const { return marks ? marks->live : block->rows; }
    std::vector<RowMark> CopyMarks() const;  // one for each row
  };

  // Plain rows in a compressed block at most, since every reader needs room for a whole one. Rows that are
  // longer stay plain.
  static constexpr std::size_t kMostPacked = std::size_t{4} << 20;

  // In a grid no process gets more rows that follow each other. After a multiple of so many comes another
  // one.
  std::int64_t RowsTogether() const {
    constexpr std::size_t kBytes = std::size_t{1} << 20;
    return static_cast<std::int64_t>(std::bit_floor(std::max(kBytes / rowLength, std::size_t{1})));
  }

  // Rows are kept compressed when `compressRows` is set, as far as that makes them smaller.
  TableFile(std::size_t bytesPerRow, const MemoryLimit& memoryLimit, bool compressRows = false)
      : rowLength(bytesPerRow), limit(memoryLimit), compress(compressRows) {}
  ~TableFile();
  // The same rows, to begin a changed table with.
  std::shared_ptr<TableFile> Share() const;

  // Filling: any number of threads at once. A block is linked only when it is complete, so a failure leaves
  // the file as it was. Bytes beyond the last whole row are dropped.
  // `number`: of the first row among those of all processes, if it is known.
  Status AddBufToFile(std::span<const std::byte> rows, std::int64_t number = -1);
  // Takes over memory that holds whole rows: nothing is copied unless the file compresses.
  Status AddBlockToFile(RowMemory rows, std::size_t bytes, std::int64_t number = -1);
  // Refused when the stream doesn't hold exactly `plainBytes` bytes. A long one is packed anew in pieces.
  Status AddCompressedBufToFile(RowMemory stream, std::size_t plainBytes);
  void ShareBlock(std::shared_ptr<const FileBlock> block, std::shared_ptr<const RowMarks> marks = nullptr,
                  RowRange numbers = {});
  // A block as this file keeps them, for threads whose blocks are to be shared in an order of their own. Null
  // without rows; throws std::bad_alloc.
  std::shared_ptr<const FileBlock> MakeBlock(std::span<const std::byte> rows) const;
  std::shared_ptr<const FileBlock> MakeBlock(RowMemory rows, std::size_t bytes) const;
  // For a few rows, by one thread: they go into room that the last block has left, unless that is one of
  // those before `firstBlock` or others stand between. Other files that share the block don't see them.
  Status AppendRows(std::span<const std::byte> rows, std::size_t firstBlock = 0, std::int64_t number = -1);
  // Before others read the file.
  void NumberBlock(std::size_t block, std::int64_t number) {
    blocks[block].numbers = RowRange::From(number, blocks[block].block->rows);
  }

  std::size_t RowLength() const { return rowLength; }
  const MemoryLimit& Limit() const { return limit; }
  bool IsCompressed() const { return compress; }
  std::size_t StoredBytes() const { return storedBytes; }
  std::int64_t LocalRows() const { return localRows; }
  std::int64_t LocalLiveRows() const { return localLiveRows; }

  // Reading: after the last block has been added.
  std::span<const Place> Blocks() const { return blocks; }
  // Of a row with this number within the process, among all.
  std::int64_t NumberAmongAll(std::int64_t row) const;

  // Of all processes; set when the file is finished.
  std::int64_t globalRows = 0;
  std::int64_t liveRows = 0;

  BlockColumns columns;  // of all rows, once the file is finished

  // What AppendRows takes at least for a new block, in bytes.
  std::size_t leastRoom = std::size_t{4} << 10;

 private:
  Place TakeLastBlock();
  std::size_t FillLastBlock(std::span<const std::byte> rows);
  std::size_t BytesBefore(std::size_t firstBlock, std::int64_t number) const;
  std::size_t RoomFor(std::size_t bytesBefore, std::int64_t number) const;
  bool Packs() const { return compress && rowLength <= kMostPacked; }
  std::size_t LongestPiece() const;

  const std::size_t rowLength;
  const MemoryLimit limit;
  const bool compress;
  std::mutex fileLock;
  std::vector<Place> blocks;
  std::int64_t localRows = 0;
  std::int64_t localLiveRows = 0;
  std::size_t storedBytes = 0;
};

// The block as `file` keeps it without the rows that are marked as purged; null when none are left.
Status DropPurgedRows(const FileBlock& block, const std::vector<RowMark>& marks, const TableFile& file,
                      TableFile::Place& kept);

// Reads blocks one after the other on one thread. Rows of a plain block are read in place.
class BlockReader {
 public:
  // The rows of the block, valid until the next call; null when there is no memory or the stream is damaged.
  const std::byte* ResolveView(const FileBlock& block, const MemoryLimit& limit = {});

 private:
  RowMemory inflated;
  Uncompressor uncompressor;  // into that
};

}  // namespace zolt
