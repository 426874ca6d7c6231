// Puts rows into the blocks of a table file. Any number of threads bring them, and the rows keep their order.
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
#include "workers/in_order.h"

namespace zolt {

class BlockWriter {
 public:
  // A block as it leaves the writer.
  struct Finished {
    RowMemory& bytes;   // the rows; may be taken away. None when `write` has got them
    std::size_t used;   // bytes of them
    std::int64_t rows;  // how many
    std::int64_t place;
    std::uint32_t sum;  // of what `write` has got
    EncryptionRecord encryption;
    std::span<const StoredRun> runs;
  };
  struct Surroundings {
    std::size_t headerLength;
    const Secret& secret;                     // when rows are to be encrypted
    std::function<std::int64_t()> nextPlace;  // in the file, for a block; one thread at a time asks
    std::function<Salt()> newSalt;            // the same
    std::function<Status(Finished&)> put;     // any number of threads at once
    // Gets rows as soon as it is known where in which block they lie, those of encrypted blocks aside. One
    // thread at a time calls it. Without it blocks are put together in memory.
    std::function<Status(std::int64_t place, std::size_t offset, std::span<const std::byte> rows)> write{};
  };
  // Bytes that lie in one block, and the rows in them.
  struct Stretch {
    std::span<const std::byte> bytes;
    std::int64_t rows;
  };
  struct Rows {
    std::vector<Stretch> pieces{};
    std::size_t together = 0;               // so many bytes should lie in one block, if they fit into one
    std::unique_ptr<std::byte[]> memory{};  // that has the pieces, unless they last longer than the writer
    std::int64_t number = -1;               // of the first row in the table, if the file is to tell it
  };

  BlockWriter(const StoredTable& table, Surroundings itsSurroundings);

  // Room for rows in a block.
  std::size_t Capacity() const { return capacity; }

  // Every turn from 0 on must come once, in any order, unless somebody gives up.
  Status Add(std::size_t turn, Rows rows);
  void GiveUp() { turns.GiveUp(); }
  // After the last turn.
  Status Finish();
  // For a file without rows: there is at least one block.
  Status AddEmptyBlock();

 private:
  struct Block {
    RowMemory bytes;
    std::size_t used = 0;  // bytes of rows
    std::int64_t rows = 0;
    std::vector<StoredRun> runs;
    std::int64_t place = 0;
    std::uint32_t sum = 0;
    Salt salt{};
    std::atomic<int> users = 1;  // who lets go of it last writes it
  };
  using SharedBlock = std::shared_ptr<Block>;
  struct Copy {
    SharedBlock block;
    std::size_t offset;
    std::span<const std::byte> bytes;
  };
  struct Arranged {
    std::unique_ptr<std::byte[]> memory;
    std::vector<Copy> copies;
  };

  SharedBlock NewBlock();
  Status Arrange(Rows& rows);
  std::optional<Arranged> TakeArranged();
  Status PlaceArranged();
  Status Place(const Arranged& rows);
  Status PassOn(Block& block, std::size_t offset, std::span<const std::byte> bytes) const;
  Status LetGo(const SharedBlock& block);
  Status Write(Block& block);

  const StoredTable& table;
  const Surroundings surroundings;
  const std::size_t capacity;
  const std::size_t mostWaiting;  // turns, for a late thread or for their place: little memory
  const bool isInMemory;          // each block, until it is full

  InOrder<Rows> turns;
  SharedBlock current;
  std::mutex lock;
  std::deque<Arranged> arranged;
  std::vector<RowMemory> spare;
  std::mutex writing;  // outside of `lock`
};

// Writes blocks into a file, each behind its own header. Several processes may write one together.
class FileOfBlocks {
 public:
  FileOfBlocks(const StoredTable& itsTable, const Descriptor& itsFile)
      : table(itsTable), file(itsFile), header(WriteFileHeader(table)) {}

  std::size_t HeaderLength() const { return header.size(); }
  // Rows of a block. Its header follows when all of them are there.
  Status Write(std::int64_t place, std::size_t offset, std::span<const std::byte> rows) const;
  Status Put(const BlockWriter::Finished& block);

  std::int64_t Count() const { return count; }  // of the blocks that were put here
  // After the last one, with what all processes have written. Before that nobody takes it for a table file.
  Status Finish(std::int64_t allRows, std::int64_t allBlocks);

 private:
  Status WriteHeader(std::int64_t place, std::span<std::byte> bytes) const;

  const StoredTable& table;
  const Descriptor& file;
  const std::vector<std::byte> header;
  std::atomic<std::int64_t> count = 0;
  std::vector<std::byte> first;  // the header of the first block, where it was put here
};

}  // namespace zolt
