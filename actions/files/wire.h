// Records of the actions for saved tables, in the wire format.
#pragma once

#include <cstddef>
#include <cstdint>

#include "request/records.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
namespace zolt {

inline constexpr std::size_t kLongestSavePath = 128;  // characters

namespace save {  // QJPLIM_MULTITABLE::options
inline constexpr std::uint32_t compress = 0x2;
inline constexpr std::uint32_t csv = 0x4;
// For our own client: with formatted dates and in UTF-8, so that it can be loaded again. Other clients get
// numbers and the encoding of the table.
inline constexpr std::uint32_t loadableCsv = 0x40000000;
}  // namespace save

// Where and how to save a table.
struct QJPLIM_SAVE_PARMS {
  std::int64_t blockSize;  // in bytes; 0: chosen by the server
  QJChar path[kLongestSavePath];
  std::int32_t pathLength;  // in characters; 0: up to the first NUL
  std::int32_t copies;
  std::uint8_t replace;
  std::uint8_t fullPath;  // 0: append the name of the table
  std::uint8_t reserved[6];
};
static_assert(sizeof(QJPLIM_SAVE_PARMS) == 536);
static_assert(offsetof(QJPLIM_SAVE_PARMS, replace) == 528);

// Describes the file that was created.
struct QJPLIM_SAVE {
  std::int64_t blockSize;
  std::int64_t rows;
  QJChar path[kLongestSavePath];
  std::int32_t pathLength;
  std::int32_t reserved;
};
static_assert(sizeof(QJPLIM_SAVE) == 536);

// Header of the key of a table file: a password, or the key itself.
struct FileKeyHead {
  static constexpr std::int32_t kIsBinary = 1;

  std::int32_t kind;
  std::int32_t length;  // in bytes; 0: none
};

struct DirectZoltParameters {
  std::int32_t labelEncoding;  // 0: the server's
  std::int32_t labelLength;    // in bytes; the label follows
  Slot label;
};
static_assert(sizeof(DirectZoltParameters) == 16);

namespace transfer {                                  // exports and imports
inline constexpr std::int32_t known = 2;              // value of the header's subAction
inline constexpr std::int32_t withDeletedRows = 0x1;  // in importFlags of the header
inline constexpr std::int32_t withoutPartitions = 0x2;
// The first process sends the order of the rows of all processes.
inline constexpr std::int32_t withTurns = 0x4;
}  // namespace transfer

// Begins the stream of an exported table. It is followed by the columns, the encoding, the flags, the texts,
// and the formulas of computed columns, each with the number of its column; then blocks of rows, each with
// its length, and a 0. Lengths are in characters unless stated otherwise.
struct ExportHeader {
  std::int64_t columnsLength;  // in bytes; 0: nothing follows
  std::int64_t recordLength;   // in bytes
  std::int64_t labelLength;
  std::int64_t formatCatalogLength;
  std::int64_t partitionByLength;
  std::int64_t orderByLength;
  std::int64_t largestBlock;  // in bytes
  std::int64_t longestFormula;
};
static_assert(sizeof(ExportHeader) == 64);

// Successive rows from one process. If the client requests them, their number and these records are sent
// before the first block of rows.
struct ExportedRange {
  std::int64_t process;  // in the client's numbering, whose first process is the last one here
  std::int64_t rows;
};
static_assert(sizeof(ExportedRange) == 16);

}  // namespace zolt
#pragma GCC diagnostic pop
