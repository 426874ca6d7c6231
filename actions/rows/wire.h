// Records of the actions that return rows, in the wire format.
#pragma once

#include <cstddef>
#include <cstdint>

#include "request/records.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
namespace zolt {

// Selects rows and columns. Followed by formats, an order and the names of columns.
struct QJPLIM_FETCH_PARMS {
  static constexpr std::uint32_t kElements = 0x1;      // select elements of columns with several values
  static constexpr std::uint32_t kOrderFormats = 0x2;  // formats of the sort columns follow
  static constexpr std::uint32_t kFormatted = 0x8;
  static constexpr std::uint32_t kStoredOrder = 0x2000;     // the number of a stored sort order follows
  static constexpr std::uint32_t kCompressed = 0x40000000;  // our own client can read compressed records

  Slot names;
  std::int32_t nameCount;  // 0: all columns
  std::int32_t nameChars;
  std::int64_t from;  // numbered from 0 on
  std::int64_t to;    // inclusive
  std::uint32_t flags;
  std::int32_t formatChars;
  Slot formats;
};
static_assert(sizeof(QJPLIM_FETCH_PARMS) == 48);
static_assert(offsetof(QJPLIM_FETCH_PARMS, flags) == 32);

// Begins the result. Followed by the names of the columns, their offsets in a record, their widths and their
// types, then the records, each preceded by its length, and a length of 0. Several long records with their
// lengths may be compressed together: then the negative length of the stream and their total length precede
// it.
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
  std::int64_t mostRows;  // upper bound for the number of rows that follow
  Slot rows;
};
static_assert(sizeof(QJPLIM_FETCH) == 72);
static_assert(offsetof(QJPLIM_FETCH, from) == 48);

// Columns of a sort order to store. Followed by their names and a byte for each: 0 means ascending.
struct QJPLIM_SORT_PARMS {
  Slot names;
  std::int32_t nameCount;
  std::int32_t nameChars;
};
static_assert(sizeof(QJPLIM_SORT_PARMS) == 16);

// Scores rows with a program. Followed by the text of the program, the names of columns to copy, and the
// names of variables to return; without names, all.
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

// Precedes the rows if the client wants them immediately. Followed by a record for each column, then by the
// rows.
struct ScoreHeader {
  std::int32_t columnCount;
  std::int32_t recordLength;
  std::int32_t rowCount;
  std::int32_t reserved[5];
};
static_assert(sizeof(ScoreHeader) == 32);

// Describes a column of the scored rows.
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
