// Records of the actions that give rows to clients, as they cross the wire.
#pragma once

#include <cstddef>
#include <cstdint>

#include "request/records.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
namespace zolt {

// Which rows and columns a client wants to see. Formats, an order and the names of columns follow.
struct QJPLIM_FETCH_PARMS {
  static constexpr std::uint32_t kElements = 0x1;      // of columns with several values
  static constexpr std::uint32_t kOrderFormats = 0x2;  // of the columns by which rows are sorted
  static constexpr std::uint32_t kFormatted = 0x8;
  static constexpr std::uint32_t kKeptOrder = 0x2000;  // whose number follows

  Slot names;
  std::int32_t nameCount;  // 0: all columns
  std::int32_t nameChars;
  std::int64_t from;  // the first row is 0
  std::int64_t to;    // the last one that is wanted
  std::uint32_t flags;
  std::int32_t formatChars;
  Slot formats;
};
static_assert(sizeof(QJPLIM_FETCH_PARMS) == 48);
static_assert(offsetof(QJPLIM_FETCH_PARMS, flags) == 32);

// What the answer begins with. The names of the columns, their offsets in a record, their widths and their
// types follow, then the records, each with its length in front, and a length of 0.
struct QJPLIM_FETCH {
  static constexpr std::int32_t kNumeric = 1;
  static constexpr std::int32_t kCharacter = 2;

  Slot names;
  std::int32_t columnCount;
  std::int32_t nameChars;
  Slot arrays[3];
  std::int32_t recordLength;
  std::int32_t reserved;
  std::int64_t from;
  std::int64_t mostRows;  // as many follow, or fewer
  Slot rows;
};
static_assert(sizeof(QJPLIM_FETCH) == 72);
static_assert(offsetof(QJPLIM_FETCH, from) == 48);

// By which columns a table is to keep its rows sorted. Their names and a byte for each follow: 0 is
// ascending.
struct QJPLIM_SORT_PARMS {
  Slot names;
  std::int32_t nameCount;
  std::int32_t nameChars;
};
static_assert(sizeof(QJPLIM_SORT_PARMS) == 16);

// Scores rows with a program. Its text follows, then the names of columns to carry along, then those of
// variables that it gives: without names all.
struct QJPLIM_SCORE_PARMS {
  Slot columnNames;
  std::int32_t columnCount;
  std::int32_t columnChars;
  Slot variableNames;
  std::int32_t variableCount;
  std::int32_t variableChars;
  std::int32_t programChars;
  std::int32_t reserved[3];
};
static_assert(sizeof(QJPLIM_SCORE_PARMS) == 48);
static_assert(offsetof(QJPLIM_SCORE_PARMS, programChars) == 32);

// What the rows begin with when the client wants them at once. A record for each column follows, then the
// rows, one behind the other.
struct ScoreHeader {
  std::int32_t columnCount;
  std::int32_t recordLength;
  std::int32_t rowCount;
  std::int32_t reserved[5];
};
static_assert(sizeof(ScoreHeader) == 32);

struct ScoreColumn {
  QJChar name[36];
  std::int32_t nameChars;
  std::int32_t length;
  std::int32_t offset;
  std::int32_t type;  // as in QJPLIM_FETCH
};
static_assert(sizeof(ScoreColumn) == 160);

}  // namespace zolt
#pragma GCC diagnostic pop
