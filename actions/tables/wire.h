// Records of the table actions in the wire format.
#pragma once

#include <cstddef>
#include <cstdint>

#include "request/records.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
namespace zolt {

namespace upload {
// A further upload flag (request/flags.h): each block is preceded by the table's row number of its first row,
// or -1. Only for clients that are connected to all processes.
inline constexpr std::uint32_t numbered = 0x40000000;
}  // namespace upload

// Number of rows in a process.
struct QJPLIM_DISTRIBUTIONINFO {
  char host[64];
  std::int32_t partitions;  // -1 without partitioning
  std::int32_t reserved1;
  std::int64_t rows;
  std::int64_t reserved2;
};
static_assert(sizeof(QJPLIM_DISTRIBUTIONINFO) == 88);
static_assert(offsetof(QJPLIM_DISTRIBUTIONINFO, rows) == 72);

// Followed by the key.
struct QJPLIM_PARTITIONINFO {
  std::int32_t keyLength;
  std::int32_t reserved1;
  std::int64_t rows;
  std::int64_t bytes;
  std::int64_t reserved2;
};
static_assert(sizeof(QJPLIM_PARTITIONINFO) == 32);
static_assert(offsetof(QJPLIM_PARTITIONINFO, rows) == 8);

// A new table without rows. Followed by the names of partition-by and order-by columns, the label and the
// columns.
struct QJPLIM_CREATETABLE {
  static constexpr std::int32_t kCompress = 1;

  std::int32_t options;
  std::int32_t encoding;  // 0: the server's
  std::int32_t columnCount;
  std::int32_t reserved1;
  std::int32_t partitionByLength;  // in characters, like the lengths below
  std::int32_t reserved2;
  std::int32_t orderByLength;
  std::int32_t labelLength;
  Slot slots[4];
};
static_assert(sizeof(QJPLIM_CREATETABLE) == 64);
static_assert(offsetof(QJPLIM_CREATETABLE, slots) == 32);

// Describes a column of a new table.
struct QJPLIM_CREATECOLUMN {
  QJChar name[36];
  QJChar format[36];
  QJChar label[128];
  std::int32_t labelLength;
  std::int32_t type;         // 1: numeric
  std::int32_t length;       // width of texts in bytes
  std::int32_t formatWidth;  // 0: default
  std::int32_t formatDecimals;
  std::int32_t reserved;
};
static_assert(sizeof(QJPLIM_CREATECOLUMN) == 824);
static_assert(offsetof(QJPLIM_CREATECOLUMN, labelLength) == 800);

}  // namespace zolt
#pragma GCC diagnostic pop
