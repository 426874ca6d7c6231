// The request frame as it crosses the wire, in the byte order of the machine. Text fields of fixed size may
// lack the final NUL.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <ranges>
#include <string_view>
#include <type_traits>

#include "host/api/text.h"

namespace zolt {

// What is sent as it lies in memory. A view would send the address of what it shows.
template <typename Record>
concept WireRecord = std::is_trivially_copyable_v<Record> && !std::ranges::view<Record>;

// Where the writer of a record kept an address of its own. Nobody else has a use for it, so it can't be read.
class Slot {
  [[maybe_unused]] std::uint64_t address = 0;
};

// The text of a field up to its first NUL, if it has one.
template <typename Character, std::size_t capacity>
std::basic_string_view<Character> FieldText(const Character (&field)[capacity]) {
  const Character* end = std::find(field, field + capacity, Character());
  return {field, static_cast<std::size_t>(end - field)};
}

// Puts a text into a cleared field, as much as it takes, and returns that length.
template <typename Character, std::size_t capacity>
std::int32_t FillField(Character (&field)[capacity],
                       std::type_identity_t<std::basic_string_view<Character>> text) {
  const std::size_t length = std::min(text.size(), capacity);
  std::copy_n(text.begin(), length, field);
  return static_cast<std::int32_t>(length);
}

// How a machine writes numbers and texts. All zero: as the reader does.
struct RepresentationDescriptor {
  enum ByteOrder : std::uint8_t { kSame, kLittleEndian, kBigEndian };

  std::uint8_t byteOrder;
  std::uint8_t reserved1[16];
  std::uint8_t encoding[2];  // high byte first
  std::uint8_t reserved2[5];
};
static_assert(sizeof(RepresentationDescriptor) == 24);

// First thing on every connection, server to client.
struct ServerHello {
  static constexpr std::uint32_t kLogs = 0x8000000;
  static constexpr std::uint32_t kKeepsLog = 0x10000000;  // after its end
  static constexpr std::uint32_t kPinsThreads = 0x40000000;
  static constexpr std::uint32_t kServed = 0x80000000;  // a request thread serves the connection

  std::int32_t version = 13;
  RepresentationDescriptor representation{};
  std::uint32_t serverFlags = 0;
};
static_assert(sizeof(ServerHello) == 32);
static_assert(offsetof(ServerHello, serverFlags) == 28);

struct QJPLIM_ACTION {
  Slot groupNames;
  std::int32_t groupCount;
  std::int32_t groupLength;  // characters
  Slot secondList;
  std::int32_t secondListLength;  // characters
  std::int32_t action;            // of action_codes.h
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
  std::int32_t mergeBins;
  std::int32_t resultLimit;
  std::int32_t importFlags;
  std::int64_t clientLevel;
  std::int32_t whereLength;  // characters
  Slot clientSlots[4];
  Slot formatCatalog;
  std::int32_t formatCatalogLength;  // characters
  std::int32_t timeLimit;            // seconds

  std::string_view TableName() const { return FieldText(tableName); }
  // What follows it in the same field, after a NUL.
  std::string_view SecondName() const {
    const std::size_t begin = std::min(TableName().size() + 1, sizeof tableName);
    const std::string_view rest(tableName + begin, sizeof tableName - begin);
    return rest.substr(0, rest.find('\0'));
  }
  // Older clients have lower levels and know older records.
  int Level() const { return static_cast<int>(clientLevel & 0xFF); }
};
static_assert(sizeof(QJPLIM_ACTION) == 688);
static_assert(offsetof(QJPLIM_ACTION, tableName) == 0x28);
static_assert(offsetof(QJPLIM_ACTION, value1) == 0x248);
static_assert(offsetof(QJPLIM_ACTION, clientLevel) == 0x270);
static_assert(offsetof(QJPLIM_ACTION, formatCatalog) == 0x2A0);

// In subAction: an append of tables drops those that the rows have come from.
inline constexpr std::int32_t kDropSources = 0x1;

// Columns that live as long as the request: with a name, one column of that name; without, a program whose
// column names follow its text.
struct QJPLIM_COMPUTEDCOL_PARMS {
  QJChar name[36];
  std::int32_t expressionLength;  // characters
  Slot expression;
};
static_assert(sizeof(QJPLIM_COMPUTEDCOL_PARMS) == 160);
static_assert(offsetof(QJPLIM_COMPUTEDCOL_PARMS, expressionLength) == 144);

// Further tables of a request. What isn't named here belongs to the actions that use it.
struct QJPLIM_MULTITABLE {
  // In options, for results of groups as a table.
  static constexpr std::uint32_t kCompressResult = 0x1;
  static constexpr std::uint32_t kWideResult = 0x8;  // a row for each group, whatever the number of columns

  std::uint32_t options;
  std::int32_t reserved1[2];
  std::int32_t namesLength;        // bytes
  std::int32_t nameCount;          // 0: to be counted
  std::int32_t formatNamesLength;  // characters
  std::int32_t reserved2[2];
  Slot formatNames;
  Slot names;
  std::byte rest[1096];
};
static_assert(sizeof(QJPLIM_MULTITABLE) == 1144);
static_assert(offsetof(QJPLIM_MULTITABLE, formatNames) == 0x20);

// Which groups of a group-by table a request wants. A NaN or an empty text is no bound.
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
  std::int32_t lowerKeyLength;  // bytes, like the two lengths below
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
