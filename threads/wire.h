// The request frame as it crosses the wire, in the byte order of the machine. Text fields of fixed size may
// lack the final NUL. A slot is an 8-byte field that only its writer understands: never read, cleared on
// arrival.
#pragma once

#include <cstddef>
#include <cstdint>

#include "host/api/text.h"

namespace zolt {

using Slot = std::uint64_t;

struct RepresentationDescriptor {
  std::byte bytes[24];
};

// First thing on every connection, server to client.
struct ServerHello {
  std::int32_t version = 13;
  RepresentationDescriptor representation{};
  std::uint32_t serverFlags = 0;  // bit 31: a request thread serves the connection
};
static_assert(sizeof(ServerHello) == 32);

struct QJPLIM_ACTION {
  Slot groupNames;
  std::int32_t groupCount;
  std::int32_t groupLength;  // characters
  Slot secondList;
  std::int32_t secondListLength;  // characters
  std::int32_t action;
  std::uint32_t flags;
  std::int32_t tableNameLength;  // bytes; worked out again by the receiver
  char tableName[256];
  QJChar firstColumn[36];
  QJChar secondColumn[36];
  double value1;
  double value2;
  std::uint32_t flags2;
  std::int32_t actionCount;
  std::int32_t subAction;
  std::int32_t reserved;
  std::int32_t resultLimit;
  std::int32_t importFlags;
  std::int64_t clientLevel;
  std::int32_t whereLength;  // characters
  Slot clientSlots[4];
  Slot formatCatalog;
  std::int32_t formatCatalogLength;  // characters
  std::int32_t timeLimit;            // seconds
};
static_assert(sizeof(QJPLIM_ACTION) == 688);
static_assert(offsetof(QJPLIM_ACTION, tableName) == 0x28);
static_assert(offsetof(QJPLIM_ACTION, value1) == 0x248);
static_assert(offsetof(QJPLIM_ACTION, clientLevel) == 0x270);
static_assert(offsetof(QJPLIM_ACTION, formatCatalog) == 0x2A0);

namespace flag {  // QJPLIM_ACTION::flags
inline constexpr std::uint32_t whereLengthFollows = 0x10;
inline constexpr std::uint32_t readByGeneral = 0x20;
inline constexpr std::uint32_t noJournal = 0x40;
inline constexpr std::uint32_t computedColumns = 0x8000;
inline constexpr std::uint32_t orderBy = 0x10000;
inline constexpr std::uint32_t shortServerInfo = 0x800000;
inline constexpr std::uint32_t isSigned = 0x1000000;
inline constexpr std::uint32_t keepLogFiles = 0x10000000;
inline constexpr std::uint32_t byPartition = 0x20000000;
}  // namespace flag

namespace flag2 {  // QJPLIM_ACTION::flags2
inline constexpr std::uint32_t partitionKey = 0x2;
inline constexpr std::uint32_t probeClient = 0x4;
inline constexpr std::uint32_t wholePartitions = 0x8;
inline constexpr std::uint32_t clientLocale = 0x200;
inline constexpr std::uint32_t restricted = 0x400;
inline constexpr std::uint32_t hasRowMarks = 0x4000;
inline constexpr std::uint32_t debugTable = 0x200000;
inline constexpr std::uint32_t groupBySpecification = 0x400000;
inline constexpr std::uint32_t multiTable = 0x800000;
inline constexpr std::uint32_t comment = 0x1000000;
inline constexpr std::uint32_t builtinExternalAction = 0x2000000;
inline constexpr std::uint32_t replyWithTableInfo = 0x10000000;
inline constexpr std::uint32_t representationFollows = 0x80000000;
}  // namespace flag2

}  // namespace zolt
