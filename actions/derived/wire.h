// Records of the actions that create tables from others, in the wire format.
#pragma once

#include <cstddef>
#include <cstdint>

#include "request/records.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
namespace zolt {

// Options for partitioning a table. Followed by the names of the columns to copy.
struct QJPLIM_PARTITION_PARMS {
  static constexpr std::uint64_t kCompress = 0x1;
  static constexpr std::uint64_t kDecompress = 0x2;  // for our own client, whose copies stay as the rows are

  std::uint64_t options;
  std::int32_t nameCount;  // of columns; 0: all
  std::int32_t nameChars;
};
static_assert(sizeof(QJPLIM_PARTITION_PARMS) == 16);

// Followed by the names, the columns of the table, the program and unused data, in this order.
struct QJPLIM_DERIVE_PARMS {
  static constexpr std::uint32_t kNotPartitioned = 0x1;
  enum Mode : std::int32_t { AddTable = 1, RunProgram = 5, RunProgramOnce = 6 };

  Slot reserved1;
  std::int32_t nameCount;
  std::int32_t nameChars;  // 0: all columns
  std::int32_t mode;       // if there is a second table
  std::uint32_t flags;
  char secondTable[128];
  std::int32_t secondTableLength;  // bytes; 0: none
  std::int32_t reserved2;
  Slot columnNames;  // of the second table, or those that are copied into the program's rows
  std::int32_t reserved3;
  std::int32_t columnChars;
  std::int32_t programChars;
  std::int32_t reserved4;
  Slot variableNames;
  std::int32_t reserved5;
  std::int32_t variableChars;
  Slot program;
  std::int32_t extraBytes;
  std::int32_t reserved6;
  Slot extra;
};
static_assert(sizeof(QJPLIM_DERIVE_PARMS) == 224);
static_assert(offsetof(QJPLIM_DERIVE_PARMS, secondTableLength) == 152);
static_assert(offsetof(QJPLIM_DERIVE_PARMS, programChars) == 176);
static_assert(offsetof(QJPLIM_DERIVE_PARMS, extraBytes) == 208);

// A star schema. Followed by a record for each dimension, each with its column names.
struct QJPLIM_SCHEMA_PARMS {
  static constexpr std::uint8_t kView = 0x2;
  static constexpr std::uint8_t kPrefixLabels = 0x4;

  std::uint8_t flags;
  std::uint8_t reserved1[3];
  std::int32_t dimensionCount;
  Slot reserved2;
};
static_assert(sizeof(QJPLIM_SCHEMA_PARMS) == 16);

// A dimension table of a star schema, and the keys by which it is joined to the fact table.
struct QJPLIM_DIMENSION {
  static constexpr std::uint32_t kPrefixLabels = 0x4;
  // Our own client puts prefixes that are longer than `prefix` behind the name of the table and a NUL.
  static constexpr std::uint32_t kLongPrefix = 0x10000;

  Slot names;
  std::int32_t nameCount;  // of columns; 0: all
  std::int32_t nameChars;
  char prefix[16];  // for the names of the resulting columns
  char tableName[128];
  QJChar factKey[36];
  QJChar key[36];
  std::int32_t prefixLength;
  std::uint32_t flags;
};
static_assert(sizeof(QJPLIM_DIMENSION) == 456);
static_assert(offsetof(QJPLIM_DIMENSION, factKey) == 160);

}  // namespace zolt
#pragma GCC diagnostic pop
