// Records of the actions that keep tables in files, as they cross the wire.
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
// As our own clients load it again: with dates, and in UTF-8. Others get numbers and the bytes of the table.
inline constexpr std::uint32_t loadableCsv = 0x40000000;
}  // namespace save

struct QJPLIM_SAVE_PARMS {
  std::int64_t blockSize;  // bytes; 0: the server chooses
  QJChar path[kLongestSavePath];
  std::int32_t pathLength;  // characters; 0: up to the first NUL
  std::int32_t copies;
  std::uint8_t replace;
  std::uint8_t fullPath;  // else the name of the table is added
  std::uint8_t reserved[6];
};
static_assert(sizeof(QJPLIM_SAVE_PARMS) == 536);
static_assert(offsetof(QJPLIM_SAVE_PARMS, replace) == 528);

struct QJPLIM_SAVE {
  std::int64_t blockSize;
  std::int64_t rows;
  QJChar path[kLongestSavePath];
  std::int32_t pathLength;
  std::int32_t reserved;
};
static_assert(sizeof(QJPLIM_SAVE) == 536);

// In front of the key of a table file: a password, or the key itself.
struct FileKeyHead {
  static constexpr std::int32_t kIsBinary = 1;

  std::int32_t kind;
  std::int32_t length;  // bytes; 0: there is none
};

struct DirectZoltParameters {
  std::int32_t labelEncoding;  // 0: the server's
  std::int32_t labelLength;    // bytes; they follow
  Slot label;
};
static_assert(sizeof(DirectZoltParameters) == 16);

namespace transfer {                                  // exports and imports
inline constexpr std::int32_t known = 2;              // subAction of the header: others aren't served
inline constexpr std::int32_t withDeletedRows = 0x1;  // importFlags of the header
inline constexpr std::int32_t withoutPartitions = 0x2;
inline constexpr std::int32_t withTurns =
    0x4;  // the first process tells how the rows of all follow each other
}  // namespace transfer

// Begins the stream of an exported table. After the list of columns come the encoding, the flags, the texts,
// and the formulas of computed columns, each with the number of its column; then blocks of rows, each with
// its length, and a 0. Lengths are characters where nothing else is said.
struct ExportHeader {
  std::int64_t columnsLength;  // bytes; 0: nothing follows
  std::int64_t recordLength;   // bytes
  std::int64_t labelLength;
  std::int64_t formatCatalogLength;
  std::int64_t partitionByLength;
  std::int64_t orderByLength;
  std::int64_t largestBlock;  // bytes
  std::int64_t longestFormula;
};
static_assert(sizeof(ExportHeader) == 64);

// Rows of one process that follow each other. Their number, and then they, come before the first block of
// rows to clients that ask for them.
struct ExportedTurn {
  std::int64_t process;  // the first one for the client is the last one here
  std::int64_t rows;
};
static_assert(sizeof(ExportedTurn) == 16);

}  // namespace zolt
#pragma GCC diagnostic pop
