// A table file as its readers see it. What it says is believed only as far as its bytes are really there.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "host/api/folder.h"
#include "tables/file.h"
#include "tables/saved/header.h"
#include "tables/saved/row_area.h"

namespace zolt {

class SavedFile {
 public:
  // ZOLT_E_FILE_DAMAGED when it is damaged or no table file.
  Status Open(Descriptor opened);

  const StoredTable& Table() const { return table; }
  std::size_t BlockCount() const { return blockCount; }
  const Descriptor& File() const { return file; }

  // Fails when the secret of an encrypted file is another one.
  Status CheckSecret(const Secret& secret) const;

  // From now on the rows of these blocks stay in the file, if the system keeps them from changing there: they
  // are neither read nor copied. Encrypted ones are.
  void Hold(std::size_t firstBlock, std::size_t endBlock, const MemoryLimit& limit);

  // The rows of a block, for as long as this file is there. Any number of threads at once.
  Status FindPieces(std::size_t block, const Secret& secret, Sums sums, const MemoryLimit& limit,
                    std::vector<RowPiece>& pieces);

  // How many have been found, and whether that is right for all blocks together.
  std::int64_t FoundRows() const { return foundRows; }
  bool HasRows(std::int64_t ofAllBlocks) const { return !hasSums || ofAllBlocks == first.allRows; }

 private:
  std::int64_t PlaceOf(std::size_t block) const;
  Status ReadHead(std::size_t block, BlockHead& head, AreaHead& rows) const;
  Status Find(std::int64_t begin, std::size_t length, const MemoryLimit& limit, RowMemory& bytes) const;
  Status CheckGap(std::int64_t begin, std::int64_t end, const MemoryLimit& limit) const;

  Descriptor file;
  std::int64_t size = 0;
  std::vector<std::byte> header;  // of the first block
  BlockHead first{};              // which it begins with
  bool hasSums = false;
  std::size_t described = 0;  // its bytes that are the same in all blocks, but for the numbers of rows
  StoredTable table;
  std::size_t blockCount = 0;
  std::atomic<std::int64_t> foundRows = 0;
  RowMemory held;  // from this place on
  std::int64_t heldFrom = 0;
};

}  // namespace zolt
