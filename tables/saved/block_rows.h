// Rows of a block in a table file: plain, or as separately compressed chunks. Either form can be encrypted as
// a whole.
//
// A chunk consists of the length of its zlib stream, the length of its rows, and the stream. Eight zero bytes
// follow the last chunk.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "host/api/cipher.h"
#include "host/api/folder.h"
#include "tables/file.h"
#include "tables/saved/header.h"

namespace zolt {

struct ChunkHead {
  std::uint64_t bytes;
  std::uint64_t plainBytes;
};
inline constexpr std::size_t kChunkEnd = sizeof(std::uint64_t);

// Sum of all bytes.
std::uint32_t checkSumV1(std::span<const std::byte> rows, const Salt& salt);

// Maximum size of a chunk for rows of this size.
std::size_t ChunkBound(std::size_t bytes);
// Writes a chunk with compressed rows and returns the part of `target` that it uses.
std::span<const std::byte> WriteChunk(std::span<const std::byte> rows, std::span<std::byte> target);

// Properties of the rows from the header of their block.
struct BlockRowsHead {
  std::uint32_t flags = 0;  // of BlockHead
  std::int64_t rows = 0;
  EncryptionRecord encryption{};       // of encrypted rows
  std::optional<std::uint32_t> sum{};  // checksum of all bytes, if the file has checksums
  std::vector<StoredRun> runs{};       // if the file stores them
};
// Whether the check value of encrypted rows is verified.
enum class Sums { Check, Ignore };

// Returns a part of the rows; `begin` is relative to their beginning. Fails with ZOLT_E_FILE_DAMAGED if the
// block is shorter.
using AreaReader =
    std::function<Status(std::size_t begin, std::size_t length, const MemoryLimit& limit, RowMemory& bytes)>;

// Reads a part of a file.
Status ReadBytes(const Descriptor& file, std::int64_t begin, std::size_t length, const MemoryLimit& limit,
                 RowMemory& bytes);
// For rows at an offset of a file, and for rows in memory.
AreaReader AreaOf(std::shared_ptr<const Descriptor> file, std::int64_t begin);
AreaReader AreaOf(RowMemory rows);

// Verifies the checksum of a block while its parts are read, each of them once, in any order and by any
// number of threads.
class RowsChecksum {
 public:
  RowsChecksum(std::uint32_t expected, std::size_t bytes)
      : length(bytes), difference(expected), missing(bytes) {}

  // Returns false if this was the last part and the checksum is wrong.
  bool Add(std::size_t begin, std::span<const std::byte> bytes);

 private:
  const std::size_t length;
  std::atomic<std::uint32_t> difference;
  std::atomic<std::size_t> missing;
};
using SharedSum = std::shared_ptr<RowsChecksum>;  // null if the file has no checksums

// A part of a block's rows that can be read separately.
class StoredChunk {
 public:
  StoredChunk(AreaReader itsArea, SharedSum itsSum, std::size_t itsBegin, std::size_t itsLength,
              std::size_t itsPlainBytes)
      : area(std::move(itsArea)),
        sum(std::move(itsSum)),
        begin(itsBegin),
        length(itsLength),
        plainBytes(itsPlainBytes) {}

  // Extends this part by the following stream, if it directly follows and both are short.
  bool Join(std::size_t next, std::size_t bytes, std::size_t plain);

  // Appends the rows to `target`. Fails with ZOLT_E_FILE_DAMAGED if they are damaged. A wrong checksum is
  // reported only by the last part of a block that is read.
  Status Read(TableFile& target) const;

  std::int64_t number = -1;  // number of the first row in the table, if the file stores it

 private:
  AreaReader area;
  SharedSum sum;
  std::size_t begin, length;
  std::size_t plainBytes;  // size after decompression; 0: the rows aren't compressed
};

// Finds the rows of a block, which occupy `length` bytes, in their order. Only encrypted rows are read
// immediately. Fails with ZOLT_E_FILE_DAMAGED if the block is damaged.
Status FindChunks(const BlockRowsHead& head, AreaReader area, std::size_t length, std::size_t rowLength,
                  const Secret& secret, Sums sums, const MemoryLimit& limit,
                  std::vector<StoredChunk>& chunks);
Status ReadChunks(const std::vector<StoredChunk>& chunks, TableFile& target);

}  // namespace zolt
