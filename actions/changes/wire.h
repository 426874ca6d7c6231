// Records of the actions that change rows, in the wire format.
#pragma once

#include <cstddef>
#include <cstdint>

#include "request/flags.h"
#include "request/records.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
namespace zolt {

// Whether rows are marked as deleted, removed from memory, or restored.
enum class DeleteMode : std::int32_t { Delete = 0, Purge = 1, Restore = 2 };  // in actionCount of the header

// Options for appending tables, in subAction of the header.
namespace append {
inline constexpr std::int32_t dropSources = kDropSources;
inline constexpr std::int32_t replaceRows = 0x2;  // of the target; the clause applies to its old rows, too
inline constexpr std::int32_t dropPartitioning = 0x4;  // of the target
}  // namespace append

// Numbers of rows after deletion.
struct QJPLIM_DELETEROWS {
  std::int64_t rows;  // total
  std::int64_t live;
  std::int64_t deleted;
  std::int64_t purged;
  std::int64_t changed;   // deleted or purged by the request
  std::int64_t restored;  // by the request
};
static_assert(sizeof(QJPLIM_DELETEROWS) == 48);

// Describes the layout of rows from the client, for appending and updating.
struct QJPLIM_APPEND_PARMS {
  static constexpr std::uint32_t kCommitPeriodically = 0x2;
  static constexpr std::uint32_t kAsInTable = 0x4;  // rows for a partitioned table have its layout
  static constexpr std::uint32_t kProgram = 0x8;    // followed by the text of an update's program
  // From our own client: followed by the lengths of all values after the offsets. Text columns of the table
  // are widened if necessary. For the program of an update, there are only lengths and no values.
  static constexpr std::uint32_t kLengths = 0x10;
  // From our own client, with kLengths: also followed by two lists of formats, one for each column. The first
  // ones are those of the table as the client knows it; if a type has changed, the request fails. The others
  // are those of values that have another type in the client's file, or empty names. The server replies a
  // byte for each column: whether it has no values yet, so that the client must send those of the other type.
  static constexpr std::uint32_t kFormats = 0x20;
  static constexpr std::uint32_t kPadded = 0x40;  // from our own client: the rows consist mostly of padding
  // From our own client, with kFormats: it can compress the rows. If the server accepts that, it adds
  // kTakesStreams to each byte of its reply. Each number of rows is then followed by the length of a zlib
  // stream of these rows, and by the stream.
  static constexpr std::uint32_t kCanCompress = 0x80;
  static constexpr char kTakesStreams = 2;
  // From our own client, with kProgram: the update fails if a column would lose a value because a calculation
  // has no result. Previous servers would clear the value. So that they refuse the request instead, kNoNames
  // is the number of columns if it names none.
  static constexpr std::uint32_t kKeepsValues = 0x100;
  static constexpr std::int32_t kNoNames = -1;

  Slot reserved1;
  std::int32_t nameCount;
  std::int32_t namesLength;  // characters
  Slot offsets;
  std::int32_t offsetCount;
  std::int32_t rowLength;       // bytes
  std::int32_t commitInterval;  // number of rows, or negative number of seconds
  std::uint32_t options;
  std::int64_t blockBytes;
};
static_assert(sizeof(QJPLIM_APPEND_PARMS) == 48);
static_assert(offsetof(QJPLIM_APPEND_PARMS, offsetCount) == 24);
static_assert(offsetof(QJPLIM_APPEND_PARMS, options) == 36);

}  // namespace zolt
#pragma GCC diagnostic pop
