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

namespace flag {                                  // QJPLIM_ACTION::flags
inline constexpr std::uint32_t sortByText = 0x8;  // rows stand in the order of their values as they are shown
inline constexpr std::uint32_t whereLengthFollows = 0x10;
inline constexpr std::uint32_t readByGeneral = 0x20;
inline constexpr std::uint32_t noJournal = 0x40;
inline constexpr std::uint32_t firstWithOthers = 0x100;  // pairs of columns all have the first one
inline constexpr std::uint32_t keepMissing = 0x80;       // missing values form groups and levels
inline constexpr std::uint32_t withOutliers = 0x200;     // in a box plot
inline constexpr std::uint32_t withoutEmpty = 0x4000;    // levels and cells that no row has
inline constexpr std::uint32_t computedColumns = 0x8000;
inline constexpr std::uint32_t orderBy = 0x10000;
inline constexpr std::uint32_t allLevels = 0x80000;       // in each group, whether it has them or not
inline constexpr std::uint32_t levelsByValue = 0x100000;  // in order of their values, not of their texts
inline constexpr std::uint32_t levelsDescending = 0x200000;
inline constexpr std::uint32_t shortServerInfo = 0x800000;
inline constexpr std::uint32_t isSigned = 0x1000000;
inline constexpr std::uint32_t asFound = 0x4000000;  // results come as soon as they are known, in any order
inline constexpr std::uint32_t keepLogFiles = 0x10000000;
inline constexpr std::uint32_t byPartition = 0x20000000;
inline constexpr std::uint32_t fromChild = 0x80000000;  // of the grid; actionCount says of which process
}  // namespace flag

namespace flag2 {                                // QJPLIM_ACTION::flags2
inline constexpr std::uint32_t exactBins = 0x1;  // that begin at the smallest value
inline constexpr std::uint32_t partitionKey = 0x2;
inline constexpr std::uint32_t probeClient = 0x4;
inline constexpr std::uint32_t wholePartitions = 0x8;
inline constexpr std::uint32_t noUnitBins = 0x10;  // one for each value, when there are few whole ones
inline constexpr std::uint32_t measures = 0x20;    // of association
inline constexpr std::uint32_t tests = 0x40;       // of independence
inline constexpr std::uint32_t firstRecordOnly = 0x80;
inline constexpr std::uint32_t clientLocale = 0x200;
inline constexpr std::uint32_t resultAsTable = 0x400;  // a temporary one, whose name the client gets
inline constexpr std::uint32_t timePhases = 0x800;     // and show them in the action log
inline constexpr std::uint32_t handOverKeys = 0x1000;  // of the new table
inline constexpr std::uint32_t leastGain = 0x2000;     // of a higher order: value2
inline constexpr std::uint32_t countAnew = 0x4000;     // what the table knows already
inline constexpr std::uint32_t groupLimit = 0x8000;    // actionCount is the largest number of groups
inline constexpr std::uint32_t textsByLocale =
    0x10000;  // texts are ordered by the rules of the client's locale
// value1 is a token that the client says first to each worker of a grid. Without it they go by its address.
inline constexpr std::uint32_t workersAskForToken = 0x100000;
inline constexpr std::uint32_t debugTable = 0x200000;
inline constexpr std::uint32_t groupBySpecification = 0x400000;
inline constexpr std::uint32_t multiTable = 0x800000;
inline constexpr std::uint32_t comment = 0x1000000;
inline constexpr std::uint32_t builtinExternalAction = 0x2000000;
inline constexpr std::uint32_t replyWithTableInfo = 0x10000000;
// In the rows that a program makes, variables without a value are missing.
inline constexpr std::uint32_t clearRows = 0x40000000;
inline constexpr std::uint32_t withoutPartitions = 0x20000000;  // in a table of groups
inline constexpr std::uint32_t representationFollows = 0x80000000;
}  // namespace flag2

// What a client says about the rows that it uploads.
namespace upload {
inline constexpr std::uint32_t ofGroups = 0x40;  // the rows are groups, which requests can choose
// What a table was that a client sends back: a model of some kind, a temporary table, a copy of another one.
// Nothing follows from it: the columns tell what the rows are, and the client gives the name.
inline constexpr std::uint32_t asItWas = 0x80 | 0x100 | 0x200 | 0x4000 | 0x10000 | 0x100000;
inline constexpr std::uint32_t partitioned = 0x800;  // names of partition-by columns follow
inline constexpr std::uint32_t ordered = 0x1000;     // names of order-by columns follow
inline constexpr std::uint32_t placed = 0x8000;      // each partition lies where its key sends it
inline constexpr std::uint32_t compress = 0x40000;   // keep the rows compressed
inline constexpr std::uint32_t compressed =
    0x1000000;  // blocks arrive compressed and stay so; not to be dealt
inline constexpr std::uint32_t timesGiven = 0x2000000;  // value1 and value2 of the header: created, modified

inline constexpr std::uint32_t plainTexts = 0x400;       // in flags of the header: texts are no class columns
inline constexpr std::uint32_t acknowledge = 0x8000000;  // in flags2 of the header: answer every block
}  // namespace upload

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
