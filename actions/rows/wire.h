// Records of the actions that give rows to clients, as they cross the wire.
#pragma once

#include <cstddef>
#include <cstdint>

#include "request/wire.h"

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

}  // namespace zolt
