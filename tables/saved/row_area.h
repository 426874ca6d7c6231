// The rows of a block of a table file: as they are, or as pieces that are compressed each by itself, and all
// that encrypted as a whole.
//
// A piece is the length of its zlib stream, the length of its rows and the stream. Eight zero bytes follow
// the last one.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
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
  std::uint32_t flags;  // of BlockHead
  std::int64_t rows;
  EncryptionRecord encryption;  // of encrypted rows
};
enum class Sums { Check, Ignore };

// Bytes of a file. ZOLT_E_HDFS_890 when it doesn't have them.
Status ReadBytes(const Descriptor& file, std::int64_t begin, std::size_t length, const MemoryLimit& limit,
                 RowMemory& bytes);

// Adds the rows of a block to an empty file of the table. Encrypted ones change in place. ZOLT_E_HDFS_890
// when they are damaged.
Status AddArea(RowMemory area, const AreaHead& head, const Secret& secret, Sums sums, TableFile& target);

}  // namespace zolt
