// Reads table files. Their content is untrusted: all sizes are checked against the actual length of the file.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "host/api/folder.h"
#include "tables/file.h"
#include "tables/saved/block_rows.h"
#include "tables/saved/header.h"

namespace zolt {

class SavedFile {
 public:
  // Fails with ZOLT_E_FILE_DAMAGED if the file is damaged or no table file.
  Status Open(Descriptor opened);

  const StoredTable& Table() const { return table; }
  std::size_t BlockCount() const { return blockCount; }
  const Descriptor& File() const { return file; }

  // Fails if the file is encrypted with another key.
  Status CheckSecret(const Secret& secret) const;

  // Maps the rows of these blocks into memory, if the system can prevent changes to the file. They are then
  // neither read nor copied. Encrypted rows can't be mapped.
  void Hold(std::size_t firstBlock, std::size_t endBlock, const MemoryLimit& limit);

  // Finds the rows of a block, which are valid as long as this object. Thread-safe.
  Status FindChunks(std::size_t block, const Secret& secret, Sums sums, const MemoryLimit& limit,
                    std::vector<StoredChunk>& chunks);

  // Number of rows that have been found, and whether the total of all processes is correct.
  std::int64_t FoundRows() const { return foundRows; }
  bool HasRows(std::int64_t ofAllBlocks) const { return !hasSums || ofAllBlocks == first.allRows; }

 private:
  std::int64_t PlaceOf(std::size_t block) const;
  Status ReadHead(std::size_t block, BlockHead& head, BlockRowsHead& rows) const;
  Status Find(std::int64_t begin, std::size_t length, const MemoryLimit& limit, RowMemory& bytes) const;
  Status CheckGap(std::int64_t begin, std::int64_t end, const MemoryLimit& limit) const;

  Descriptor file;
  std::int64_t size = 0;
  std::vector<std::byte> header;  // of the first block
  BlockHead first{};              // the beginning of `header`
  bool hasSums = false;
  std::size_t sharedBytes = 0;  // length of the part that is the same in all blocks, except for a few fields
  StoredTable table;
  std::size_t blockCount = 0;
  std::atomic<std::int64_t> foundRows = 0;
  RowMemory mapped;  // mapped part of the file, starting at mappedFrom
  std::int64_t mappedFrom = 0;
};

}  // namespace zolt
