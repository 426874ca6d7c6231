// Distributes rows over the blocks of a table file. Several threads can add rows concurrently; the order of
// the rows is kept.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include "host/api/cipher.h"
#include "host/api/folder.h"
#include "tables/memory.h"
#include "tables/saved/header.h"
#include "threads/reorder_buffer.h"

namespace zolt {

class BlockWriter {
 public:
  // A complete block.
  struct Finished {
    RowMemory& bytes;   // the rows, which the receiver may take over; null if `write` has received them
    std::size_t used;   // size of the rows in bytes
    std::int64_t rows;  // how many
    std::int64_t place;
    std::uint32_t sum;  // checksum of the data that `write` has received
    EncryptionRecord encryption;
    std::span<const StoredRun> runs;
  };
  // Functions with which the owner of the writer allocates and stores the blocks.
  struct Callbacks {
    std::size_t headerLength;
    const Secret& secret;  // for encrypted rows
    // Returns the offset of the next block in the file; not called concurrently.
    std::function<std::int64_t()> nextPlace;
    std::function<Salt()> newSalt;         // not called concurrently
    std::function<Status(Finished&)> put;  // receives complete blocks; must be thread-safe
    // Receives rows as soon as their position in the file is known, unless the file is encrypted. Not called
    // concurrently. If empty, blocks are assembled in memory.
    std::function<Status(std::int64_t place, std::size_t offset, std::span<const std::byte> rows)> write{};
  };
  // Bytes that must be stored in the same block.
  struct Chunk {
    std::span<const std::byte> bytes;
    std::int64_t rows;
  };
  struct Rows {
    std::vector<Chunk> chunks{};
    std::size_t together = 0;               // number of bytes that should be in the same block, if they fit
    std::unique_ptr<std::byte[]> memory{};  // owns the rows, unless they outlive the writer
    std::int64_t number = -1;  // number of the first row in the table, if it is stored in the file
  };

  BlockWriter(const StoredTable& table, Callbacks itsCallbacks);

  // Space for rows in each block.
  std::size_t Capacity() const { return capacity; }

  // Adds the rows of a turn. All turns from 0 on must be added exactly once, in any order, unless GiveUp is
  // called.
  Status Add(std::size_t turn, Rows rows);
  void GiveUp() { turns.GiveUp(); }
  // Called after the last turn.
  Status Finish();
  // For a table without rows: a file has at least one block.
  Status AddEmptyBlock();

 private:
  // A block that is being filled.
  struct Block {
    RowMemory bytes;
    std::size_t used = 0;  // bytes of rows
    std::int64_t rows = 0;
    std::vector<StoredRun> runs;
    std::int64_t place = 0;
    std::uint32_t sum = 0;
    Salt salt{};
    std::atomic<int> users = 1;  // the last user writes the block
  };
  using SharedBlock = std::shared_ptr<Block>;
  // Bytes that must be copied to a place in a block.
  struct Copy {
    SharedBlock block;
    std::size_t offset;
    std::span<const std::byte> bytes;
  };
  // The rows of a turn, once their places in the blocks are known.
  struct Arranged {
    std::unique_ptr<std::byte[]> memory;
    std::vector<Copy> copies;
  };

  SharedBlock NewBlock();
  Status Arrange(Rows& rows);
  std::optional<Arranged> TakeArranged();
  Status PlaceArranged();
  Status Place(const Arranged& rows);
  Status WriteThrough(Block& block, std::size_t offset, std::span<const std::byte> bytes) const;
  Status Release(const SharedBlock& block);
  Status Write(Block& block);

  const StoredTable& table;
  const Callbacks callbacks;
  const std::size_t capacity;
  // Limit for turns that wait for earlier ones or for being written; bounds the memory.
  const std::size_t mostWaiting;
  const bool isInMemory;  // whether blocks are assembled in memory

  ReorderBuffer<Rows> turns;
  SharedBlock current;
  std::mutex lock;
  std::deque<Arranged> arranged;
  std::vector<RowMemory> spare;
  std::mutex writing;  // locked before `lock`
};

// Writes blocks to a file, each after a header. Several processes can write the same file together.
class BlockFileWriter {
 public:
  BlockFileWriter(const StoredTable& itsTable, const Descriptor& itsFile)
      : table(itsTable), file(itsFile), header(WriteFileHeader(table)) {}

  std::size_t HeaderLength() const { return header.size(); }
  // Writes rows of a block, before Put writes its header.
  Status Write(std::int64_t place, std::size_t offset, std::span<const std::byte> rows) const;
  Status Put(const BlockWriter::Finished& block);

  std::int64_t Count() const { return count; }  // blocks written by this object
  // Called after the last block with the totals of all processes. Only then is the file a valid table file.
  Status Finish(std::int64_t allRows, std::int64_t allBlocks);

 private:
  Status WriteHeader(std::int64_t place, std::span<std::byte> bytes) const;

  const StoredTable& table;
  const Descriptor& file;
  const std::vector<std::byte> header;
  std::atomic<std::int64_t> count = 0;
  std::vector<std::byte> first;  // header of the first block, if this object has received it
};

}  // namespace zolt
