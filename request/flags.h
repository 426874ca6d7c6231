// What the bits of a request's header mean. Few sources read them, so that a new one compiles little.
#pragma once

#include <cstdint>

namespace zolt {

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
// Set by every client that uses client/. The server then answers in ways that other clients don't expect.
inline constexpr std::uint32_t zoltClient = 0x20000;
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

// In subAction: an append of tables drops those that the rows have come from.
inline constexpr std::int32_t kDropSources = 0x1;

// There, too: a lasting table gets another name, as otherwise only a temporary one does.
inline constexpr std::int32_t kRenameLasting = 0x1;

}  // namespace zolt
