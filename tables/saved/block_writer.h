// Puts rows into the blocks of a table file. Any number of threads bring them; they copy, encrypt and write
// side by side, and the rows keep their order.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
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
    RowMemory& bytes;   // room for a header, then the rows; may be taken away
    std::size_t used;   // up to the end of the rows
    std::int64_t rows;  // how many
    std::int64_t place;
    EncryptionRecord encryption;
  };
  struct Surroundings {
    std::size_t headerLength;
    const Secret& secret;                     // when rows are to be encrypted
    std::function<std::int64_t()> nextPlace;  // in the file, for a block; one thread at a time asks
    std::function<Salt()> newSalt;            // the same
    std::function<Status(Finished&)> put;     // any number of threads at once
  };
  // Bytes that lie in one block, and the rows in them.
  struct Piece {
    std::span<const std::byte> bytes;
    std::int64_t rows;
  };
  struct Rows {
    std::vector<Piece> pieces{};
    std::size_t together = 0;               // so many bytes should lie in one block, if they fit into one
    std::unique_ptr<std::byte[]> memory{};  // that has the pieces, unless they last longer than the writer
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
    std::size_t used;
    std::int64_t rows = 0;
    std::int64_t place = 0;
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
  Status CopyArranged();
  Status LetGo(const SharedBlock& block);
  Status Write(Block& block);

  const StoredTable& table;
  const Surroundings surroundings;
  const std::size_t capacity;

  InOrder<Rows> turns;
  SharedBlock current;
  std::mutex lock;
  std::vector<Arranged> arranged;
  std::vector<RowMemory> spare;
};

// Writes blocks into a file, each behind its own header.
class FileOfBlocks {
 public:
  FileOfBlocks(const StoredTable& itsTable, const Descriptor& itsFile)
      : table(itsTable), file(itsFile), header(WriteFileHeader(table)) {}

  std::size_t HeaderLength() const { return header.size(); }
  Status Put(const BlockWriter::Finished& block) const;

 private:
  const StoredTable& table;
  const Descriptor& file;
  const std::vector<std::byte> header;
};

}  // namespace zolt
