// What a table file says about its table.
//
// A file consists of blocks of one size, each with whole rows. All of them begin with the same header, so
// that every process can read its blocks without the others:
//
//   96 bytes | label | columns | partition-by and order-by lists | runs | encryption record | rows
//
// Numbers are little-endian, texts have 32-bit characters. What lies between the rows of a block and the next
// one is zeros.
//
// The workers of a grid write blocks of their own. Where the rows of one belong between those of others, each
// block has runs that tell their order: 16 bytes with their number, then the runs. Readers that don't know
// them pass over them, and have the rows in the order of the blocks.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "host/api/cipher.h"
#include "host/api/language.h"
#include "runtime/varlist/varlist.h"

namespace zolt {

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
struct BlockHead {
  static constexpr char kMagic[] = {'U', 'L', 'B', 'H', 'D', 'A', 'T', ' '};
  static constexpr std::uint32_t kReplaced = 0x1;  // a file that was there
  static constexpr std::uint32_t kPartitioned = 0x4;
  static constexpr std::uint32_t kCompressed = 0x8;
  static constexpr std::uint32_t kEncrypted = 0x200;

  char magic[8];
  std::uint32_t version;
  std::uint32_t headerLength;
  std::uint32_t recordLength;
  std::uint32_t columnCount;
  std::int64_t rows;  // in this block
  std::uint32_t flags;
  std::int32_t encoding;
  std::int64_t blockSize;
  std::int64_t usedBytes;  // with the header, except that of encrypted rows their bytes alone count

  // Other writers leave zeros up to the length of the label, and other readers pass over it.
  std::int64_t allRows;  // of the file, as its first block alone knows, like the next number
  std::uint32_t allBlocks;
  std::uint32_t sumOfRows;    // of the used bytes behind the header
  std::uint32_t sumOfHeader;  // see SumOfHeader
  Salt ofPassword;            // with which the key was made from one; zeros: see passwords.h

  std::uint32_t labelLength;  // characters

  bool HasSums() const;
};
static_assert(sizeof(BlockHead) == 96);
static_assert(offsetof(BlockHead, blockSize) == 0x28);
static_assert(offsetof(BlockHead, allRows) == 0x38);
static_assert(offsetof(BlockHead, labelLength) == 0x5C);

// Ends the header of a block with encrypted rows.
struct EncryptionRecord {
  std::uint32_t version;
  std::uint32_t checkValue;  // checkSumV1 of the rows before they were encrypted
  std::int64_t length;
  Salt salt;
};
static_assert(sizeof(EncryptionRecord) == 32);

// Rows of a block that follow each other in the table, too.
struct StoredRun {
  std::int64_t number;  // of the first one, in the table
  std::int64_t rows;
};
static_assert(sizeof(StoredRun) == 16);
#pragma GCC diagnostic pop

struct StoredTable {
  std::uint32_t flags = 0;
  EncodingId encoding = kWindows1252;
  std::size_t recordLength = 0;
  std::size_t blockSize = 0;
  Salt ofPassword{};
  Text label{};
  qjVarList columns{qjVarList::Namesakes::Keep};
  Text partitionBy{};        // names, each ended by a NUL
  Text orderBy{};            // with "+" or "-" in front of each
  std::size_t mostRuns = 0;  // for which there is room in each block

  bool Has(std::uint32_t flag) const { return flags & flag; }
};

// As all blocks begin, but for what is their own: rows, used bytes, sums, encryption record.
std::vector<std::byte> WriteFileHeader(const StoredTable& table);

// Puts the runs of a block into its header.
void WriteRuns(const StoredTable& table, std::span<const StoredRun> runs, std::span<std::byte> header);
// `described` is what ReadFileHeader returns. None where others have written the file.
std::vector<StoredRun> ReadRuns(std::span<const std::byte> header, std::size_t described);

// Of a whole header, whose own field counts as 0. It says at which place the block belongs, too.
std::uint32_t SumOfHeader(std::span<const std::byte> header, std::size_t block);

// `header` is what the first 96 bytes say is its length. How many of its bytes describe the table; 0 when it
// is damaged.
std::size_t ReadFileHeader(std::span<const std::byte> header, StoredTable& table);

// Files in Hadoop are written by a helper program, which gets the columns and lists as they stand in a
// header.
std::vector<std::byte> WriteColumns(const StoredTable& table);

// Gives the next so many bytes, or none when there are fewer.
using HeaderSource = std::function<std::span<const std::byte>(std::size_t count)>;
HeaderSource SourceOf(std::span<const std::byte> bytes);

// What the helper tells of a table: encoding, label, columns and both lists. False when something is missing.
bool ReadDescription(const HeaderSource& source, StoredTable& table);

}  // namespace zolt
