// Format of table files.
//
// A file consists of blocks of equal size, each with whole rows. All blocks begin with the same header, so
// that each process can read its blocks independently:
//
//   96 bytes | label | columns | partition-by and order-by lists | runs | encryption record | rows
//
// Numbers are little-endian, texts have 32-bit characters. The space between the rows and the next block is
// filled with zeros.
//
// The processes of a grid write separate blocks. If their rows are interleaved, each block stores runs that
// define the order of the rows: 16 bytes with their number, then the runs. Readers that don't know runs skip
// them and read the rows in the order of the blocks.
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
// The first 96 bytes of a block.
struct BlockHead {
  static constexpr char kMagic[] = {'U', 'L', 'B', 'H', 'D', 'A', 'T', ' '};
  static constexpr std::uint32_t kReplaced = 0x1;  // the file has replaced another one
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
  std::int64_t usedBytes;  // including the header, but only the rows if they are encrypted

  // Older versions of the format have zeros up to the length of the label, and their readers ignore these
  // fields.
  std::int64_t allRows;  // in the whole file; like the next field, only set in the first block
  std::uint32_t allBlocks;
  std::uint32_t sumOfRows;    // checksum of the used bytes after the header
  std::uint32_t sumOfHeader;  // see HeaderChecksum
  Salt passwordSalt;          // salt for deriving the key from a password; zeros: see passwords.h

  std::uint32_t labelLength;  // characters

  bool HasSums() const;
};
static_assert(sizeof(BlockHead) == 96);
static_assert(offsetof(BlockHead, blockSize) == 0x28);
static_assert(offsetof(BlockHead, allRows) == 0x38);
static_assert(offsetof(BlockHead, labelLength) == 0x5C);

// At the end of the header if the rows are encrypted.
struct EncryptionRecord {
  std::uint32_t version;
  std::uint32_t checkValue;  // checkSumV1 of the rows before encryption
  std::int64_t length;
  Salt salt;
};
static_assert(sizeof(EncryptionRecord) == 32);

// Rows of a block that are consecutive in the table.
struct StoredRun {
  std::int64_t number;  // number of the first row in the table
  std::int64_t rows;
};
static_assert(sizeof(StoredRun) == 16);
#pragma GCC diagnostic pop

// Description of a table in the header of its file.
struct StoredTable {
  std::uint32_t flags = 0;
  EncodingId encoding = kWindows1252;
  std::size_t recordLength = 0;
  std::size_t blockSize = 0;
  Salt passwordSalt{};
  Text label{};
  qjVarList columns{qjVarList::Namesakes::Keep};
  Text partitionBy{};        // names, each terminated by NUL
  Text orderBy{};            // the same, preceded by "+" or "-"
  std::size_t mostRuns = 0;  // capacity of each block's header

  bool Has(std::uint32_t flag) const { return flags & flag; }
};

// Creates the header of a block without the fields that differ between blocks: rows, used bytes, checksums,
// encryption record.
std::vector<std::byte> WriteFileHeader(const StoredTable& table);

// Writes the runs of a block to its header.
void WriteRuns(const StoredTable& table, std::span<const StoredRun> runs, std::span<std::byte> header);
// `described` is the result of ReadFileHeader. Returns nothing if the file has no runs.
std::vector<StoredRun> ReadRuns(std::span<const std::byte> header, std::size_t described);

// Checksum of a whole header, in which the checksum itself counts as 0. It depends on the position of the
// block in the file.
std::uint32_t HeaderChecksum(std::span<const std::byte> header, std::size_t block);

// Reads a header, whose length is stored in its first 96 bytes. Returns the number of bytes that describe the
// table; 0 if the header is damaged.
std::size_t ReadFileHeader(std::span<const std::byte> header, StoredTable& table);

// Tables in Hadoop are written by a helper program, which expects columns and lists in the format of this
// header.
std::vector<std::byte> WriteColumns(const StoredTable& table);

// Returns the next `count` bytes, or nothing if there are fewer.
using HeaderSource = std::function<std::span<const std::byte>(std::size_t count)>;
HeaderSource SourceOf(std::span<const std::byte> bytes);

// Reads the description that the helper program sends: encoding, label, columns and both lists. Returns false
// if it is incomplete.
bool ReadDescription(const HeaderSource& source, StoredTable& table);

}  // namespace zolt
