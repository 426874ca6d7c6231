// The rows of a block of a table file: as they are, or as pieces that are compressed each by itself, and all
// that encrypted as a whole.
//
// A piece is the length of its zlib stream, the length of its rows and the stream. Eight zero bytes follow
// the last one.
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

struct PieceHead {
  std::uint64_t bytes;
  std::uint64_t plainBytes;
};
inline constexpr std::size_t kPieceEnd = sizeof(std::uint64_t);

// The sum of all bytes.
std::uint32_t checkSumV1(std::span<const std::byte> rows, const Salt& salt);

// The room that rows of so many bytes may need as a piece.
std::size_t PieceBound(std::size_t bytes);
// Compresses rows. Returns what `target` holds of them.
std::span<const std::byte> WritePiece(std::span<const std::byte> rows, std::span<std::byte> target);

// What the header of a block says about its rows.
struct AreaHead {
  std::uint32_t flags = 0;  // of BlockHead
  std::int64_t rows = 0;
  EncryptionRecord encryption{};       // of encrypted rows
  std::optional<std::uint32_t> sum{};  // of all bytes, where the file has sums
  std::vector<StoredRun> runs{};       // if it tells them
};
enum class Sums { Check, Ignore };

// Gives bytes of a block, counted from where its rows begin. ZOLT_E_FILE_DAMAGED when it doesn't have them.
using AreaBytes =
    std::function<Status(std::size_t begin, std::size_t length, const MemoryLimit& limit, RowMemory& bytes)>;

// Bytes of a file.
Status ReadBytes(const Descriptor& file, std::int64_t begin, std::size_t length, const MemoryLimit& limit,
                 RowMemory& bytes);
// Rows that begin there, and rows that have been read.
AreaBytes AreaOf(std::shared_ptr<const Descriptor> file, std::int64_t begin);
AreaBytes AreaOf(RowMemory rows);

// Compares the bytes of a block with their sum while they are read: each of them once, in any order, by any
// number of threads.
class SumOfArea {
 public:
  SumOfArea(std::uint32_t expected, std::size_t bytes)
      : length(bytes), difference(expected), missing(bytes) {}

  // False when these were the last ones and the sum is another one.
  bool Add(std::size_t begin, std::span<const std::byte> bytes);

 private:
  const std::size_t length;
  std::atomic<std::uint32_t> difference;
  std::atomic<std::size_t> missing;
};
using SharedSum = std::shared_ptr<SumOfArea>;  // null in a file without sums

// Some rows of a block, which can be read without the others.
class RowPiece {
 public:
  RowPiece(AreaBytes itsArea, SharedSum itsSum, std::size_t itsBegin, std::size_t itsLength,
           std::size_t itsPlainBytes)
      : area(std::move(itsArea)),
        sum(std::move(itsSum)),
        begin(itsBegin),
        length(itsLength),
        plainBytes(itsPlainBytes) {}

  // Takes the stream that begins there as well, if it lies behind this piece and both are short.
  bool Join(std::size_t next, std::size_t bytes, std::size_t plain);

  // Adds them to a file of the table. ZOLT_E_FILE_DAMAGED when they are damaged; which rows of a block are,
  // the last one that is read tells for all.
  Status Read(TableFile& target) const;

  std::int64_t number = -1;  // of the first row in the table, if the file tells it

 private:
  AreaBytes area;
  SharedSum sum;
  std::size_t begin, length;
  std::size_t plainBytes;  // of zlib streams; 0: the rows are as they are
};

// Finds the rows of a block, in their order, in an area of so many bytes. Only encrypted ones are read now.
// ZOLT_E_FILE_DAMAGED when the block is damaged.
Status FindPieces(const AreaHead& head, AreaBytes area, std::size_t length, std::size_t rowLength,
                  const Secret& secret, Sums sums, const MemoryLimit& limit, std::vector<RowPiece>& pieces);
Status ReadPieces(const std::vector<RowPiece>& pieces, TableFile& target);

}  // namespace zolt
