// Records of the actions that change rows, as they cross the wire.
#pragma once

#include <cstddef>
#include <cstdint>

#include "request/flags.h"
#include "request/records.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
namespace zolt {

enum class DeleteMode : std::int32_t { Delete = 0, Purge = 1, Restore = 2 };  // in actionCount of the header

// Of an append of tables, in subAction of the header.
namespace append {
inline constexpr std::int32_t dropSources = kDropSources;
inline constexpr std::int32_t replaceRows = 0x2;  // of the target, whose own ones are selected like others
inline constexpr std::int32_t dropPartitioning = 0x4;  // of the target
}  // namespace append

// What has become of the rows of a table.
struct QJPLIM_DELETEROWS {
  std::int64_t rows;  // all of them
  std::int64_t live;
  std::int64_t deleted;
  std::int64_t purged;
  std::int64_t changed;   // deleted or purged by the request
  std::int64_t restored;  // by the request
};
static_assert(sizeof(QJPLIM_DELETEROWS) == 48);

// How the values of rows come from a client: of new rows, or those that an update gives to its columns.
struct QJPLIM_APPEND_PARMS {
  static constexpr std::uint32_t kCommitPeriodically = 0x2;
  static constexpr std::uint32_t kAsInTable = 0x4;  // the rows of a partitioned table need no change
  static constexpr std::uint32_t kProgram = 0x8;    // the text of an update's program follows
  // From our own client: the lengths of all values follow their offsets. The table gets longer text columns
  // where it needs them.
  static constexpr std::uint32_t kLengths = 0x10;

  Slot reserved1;
  std::int32_t nameCount;
  std::int32_t namesLength;  // characters
  Slot offsets;
  std::int32_t offsetCount;
  std::int32_t rowLength;       // bytes
  std::int32_t commitInterval;  // in rows, or negative in seconds
  std::uint32_t options;
  std::int64_t blockBytes;
};
static_assert(sizeof(QJPLIM_APPEND_PARMS) == 48);
static_assert(offsetof(QJPLIM_APPEND_PARMS, offsetCount) == 24);
static_assert(offsetof(QJPLIM_APPEND_PARMS, options) == 36);

}  // namespace zolt
#pragma GCC diagnostic pop
