// The records of a request that precede the parameters of its action. Only code that reads or writes them
// includes this file.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <string_view>

#include "request/records.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
namespace zolt {

// The header of a request.
struct QJPLIM_ACTION {
  Slot groupNames;
  std::int32_t groupCount;
  std::int32_t groupLength;       // characters
  Slot secondList;                // formats of the groups' columns
  std::int32_t secondListLength;  // characters
  std::int32_t action;            // of action_codes.h
  std::uint32_t flags;
  std::int32_t tableNameLength;  // bytes; recomputed by the receiver
  char tableName[256];
  QJChar firstColumn[36];
  QJChar secondColumn[36];
  double value1;
  double value2;
  std::uint32_t flags2;
  std::int32_t actionCount;
  std::int32_t subAction;
  std::int32_t mergeBins;
  std::int32_t resultLimit;
  std::int32_t importFlags;
  std::int64_t clientLevel;
  std::int32_t whereLength;  // characters
  // These two are set by our own client only. If the client has copies of key files: the permission bits that
  // decide who may use the tables that it creates. The client stores their keys beside the copies, or sends
  // kStoresNoKeys.
  std::int16_t keyAccess;
  std::int16_t mayReplace;  // see request/replace.h
  Slot clientSlots[4];
  Slot formatCatalog;
  std::int32_t formatCatalogLength;  // characters
  std::int32_t timeLimit;            // seconds

  static constexpr std::int32_t kStoresNoKeys = 1;
  // In mayReplace: only if the table, or for columns its formulas, are those that the command has read.
  static constexpr std::int16_t kReplaceUnchanged = 2;

  std::string_view TableName() const { return FieldText(tableName); }
  // A second name in the same field, after a NUL.
  std::string_view SecondName() const {
    const std::size_t begin = std::min(TableName().size() + 1, sizeof tableName);
    const std::string_view rest(tableName + begin, sizeof tableName - begin);
    return rest.substr(0, rest.find('\0'));
  }
  // Protocol level; older clients have lower levels and know older records.
  int Level() const { return static_cast<int>(clientLevel & 0xFF); }
};
static_assert(sizeof(QJPLIM_ACTION) == 688);
static_assert(offsetof(QJPLIM_ACTION, tableName) == 0x28);
static_assert(offsetof(QJPLIM_ACTION, value1) == 0x248);
static_assert(offsetof(QJPLIM_ACTION, clientLevel) == 0x270);
static_assert(offsetof(QJPLIM_ACTION, formatCatalog) == 0x2A0);

// Computed columns that exist only during the request. With a name: one column of that name. Without: a
// program, followed by the names of its columns.
struct QJPLIM_COMPUTEDCOL_PARMS {
  QJChar name[36];
  std::int32_t expressionLength;  // characters
  std::int32_t reserved = 0;
  Slot expression{};
};
static_assert(sizeof(QJPLIM_COMPUTEDCOL_PARMS) == 160);
static_assert(offsetof(QJPLIM_COMPUTEDCOL_PARMS, expressionLength) == 144);

// Further tables of a request. Fields that aren't named here belong to the actions that use them.
struct QJPLIM_MULTITABLE {
  // Bits of `options`, for group results that are returned as a table.
  static constexpr std::uint32_t kCompressResult = 0x1;
  static constexpr std::uint32_t kWideResult = 0x8;  // one row per group, regardless of the number of columns
  // For saving tables: the file may exist. Earlier servers then also ask for the right to change the table.
  static constexpr std::uint32_t kMayReplace = 0x10;

  std::uint32_t options;
  std::int32_t reserved1[2];
  std::int32_t namesLength;        // bytes
  std::int32_t nameCount;          // 0: the server counts them
  std::int32_t formatNamesLength;  // characters
  std::int32_t reserved2[2];
  Slot formatNames;
  Slot names;
  std::byte rest[1096];
};
static_assert(sizeof(QJPLIM_MULTITABLE) == 1144);
static_assert(offsetof(QJPLIM_MULTITABLE, formatNames) == 0x20);

// Selects groups of a group-by table. NaN and empty texts are no bounds.
struct GroupBySpec {
  static constexpr std::uint32_t kLargestScores = 0x1;
  static constexpr std::uint32_t kWithLowerScore = 0x2;
  static constexpr std::uint32_t kWithUpperScore = 0x4;
  static constexpr std::uint32_t kWithLowerKey = 0x8;
  static constexpr std::uint32_t kWithUpperKey = 0x10;

  double lowerScore;
  double upperScore;
  Slot lowerKey;
  Slot upperKey;
  std::int32_t lowerKeyLength;  // bytes, like the next two lengths
  std::int32_t upperKeyLength;
  Slot reserved1;
  std::uint32_t flags;
  std::int32_t limit;
  Slot tableName;
  std::int32_t tableNameLength;
  std::int32_t reserved2;
};
static_assert(sizeof(GroupBySpec) == 72);
static_assert(offsetof(GroupBySpec, flags) == 48);

}  // namespace zolt
#pragma GCC diagnostic pop
