// Bits of the flags in a request's header. They have a file of their own so that adding one recompiles
// little.
#pragma once

#include <cstdint>

namespace zolt {

namespace flag {                                  // QJPLIM_ACTION::flags
inline constexpr std::uint32_t sortByText = 0x8;  // order rows by their formatted values
inline constexpr std::uint32_t whereLengthFollows = 0x10;
inline constexpr std::uint32_t readByGeneral = 0x20;
inline constexpr std::uint32_t noJournal = 0x40;
inline constexpr std::uint32_t firstWithOthers = 0x100;  // all pairs of columns contain the first column
inline constexpr std::uint32_t keepMissing = 0x80;       // missing values form groups and levels
inline constexpr std::uint32_t withOutliers = 0x200;     // in a box plot
inline constexpr std::uint32_t withoutEmpty = 0x4000;    // omit levels and cells without rows
inline constexpr std::uint32_t computedColumns = 0x8000;
inline constexpr std::uint32_t orderBy = 0x10000;
inline constexpr std::uint32_t allLevels = 0x80000;  // in each group, including levels that no row of it has
inline constexpr std::uint32_t levelsByValue = 0x100000;  // order levels by their values, not by their texts
inline constexpr std::uint32_t levelsDescending = 0x200000;
inline constexpr std::uint32_t shortServerInfo = 0x800000;
inline constexpr std::uint32_t isSigned = 0x1000000;
inline constexpr std::uint32_t asFound = 0x4000000;  // send results as soon as they are known, in any order
inline constexpr std::uint32_t keepLogFiles = 0x10000000;
inline constexpr std::uint32_t byPartition = 0x20000000;
// From a read replica of the grid; actionCount is the rank of the process beside it.
inline constexpr std::uint32_t fromReplica = 0x80000000;
}  // namespace flag

namespace flag2 {                                // QJPLIM_ACTION::flags2
inline constexpr std::uint32_t exactBins = 0x1;  // the first bin begins at the smallest value
inline constexpr std::uint32_t partitionKey = 0x2;
inline constexpr std::uint32_t probeClient = 0x4;
inline constexpr std::uint32_t wholePartitions = 0x8;
// Don't give each value its own bin when there are few distinct integers.
inline constexpr std::uint32_t noUnitBins = 0x10;
inline constexpr std::uint32_t measures = 0x20;  // of association
inline constexpr std::uint32_t tests = 0x40;     // of independence
inline constexpr std::uint32_t firstRecordOnly = 0x80;
inline constexpr std::uint32_t clientLocale = 0x200;
// Return a temporary table, whose name the client receives.
inline constexpr std::uint32_t resultAsTable = 0x400;
inline constexpr std::uint32_t timePhases = 0x800;     // measure the phases of the action and log their times
inline constexpr std::uint32_t handOverKeys = 0x1000;  // the client stores the keys of the new table
// value2 is the least improvement that justifies a higher order.
inline constexpr std::uint32_t leastGain = 0x2000;
inline constexpr std::uint32_t countAnew = 0x4000;   // ignore cached results of the table
inline constexpr std::uint32_t groupLimit = 0x8000;  // actionCount is the maximum number of groups
// Texts are ordered by the rules of the client's locale.
inline constexpr std::uint32_t textsByLocale = 0x10000;
// Set by every client that uses client/. The server then replies in ways that other clients don't expect.
inline constexpr std::uint32_t zoltClient = 0x20000;
// value1 is a token that the client sends first to each process of a grid. Without it the processes recognize
// the client by its address.
inline constexpr std::uint32_t processesAskForToken = 0x100000;
inline constexpr std::uint32_t debugTable = 0x200000;
inline constexpr std::uint32_t groupBySpecification = 0x400000;
inline constexpr std::uint32_t multiTable = 0x800000;
inline constexpr std::uint32_t comment = 0x1000000;
inline constexpr std::uint32_t builtinExternalAction = 0x2000000;
inline constexpr std::uint32_t replyWithTableInfo = 0x10000000;
// Variables without a value are missing in the rows that a program makes, instead of keeping their last
// value.
inline constexpr std::uint32_t clearRows = 0x40000000;
inline constexpr std::uint32_t withoutPartitions = 0x20000000;  // of the table, in results by group
inline constexpr std::uint32_t representationFollows = 0x80000000;
}  // namespace flag2

// What a client states about the rows that it uploads.
namespace upload {
inline constexpr std::uint32_t ofGroups = 0x40;  // the rows are groups, which requests can choose
// What an uploaded table was before: a model of some kind, a temporary table, a copy of another one. The
// server ignores it: the columns describe the rows, and the client chooses the name.
inline constexpr std::uint32_t asItWas = 0x80 | 0x100 | 0x200 | 0x4000 | 0x10000 | 0x100000;
inline constexpr std::uint32_t partitioned = 0x800;  // names of partition-by columns follow
inline constexpr std::uint32_t ordered = 0x1000;     // names of order-by columns follow
inline constexpr std::uint32_t placed = 0x8000;  // each partition is in the process that its key determines
inline constexpr std::uint32_t compress = 0x40000;  // store the rows compressed
// Blocks arrive compressed, are stored as they are and not distributed.
inline constexpr std::uint32_t compressed = 0x1000000;
inline constexpr std::uint32_t timesGiven = 0x2000000;  // value1 and value2 of the header: created, modified

// In flags of the header: text columns are no class columns.
inline constexpr std::uint32_t plainTexts = 0x400;
inline constexpr std::uint32_t acknowledge = 0x8000000;  // in flags2 of the header: reply to every block
}  // namespace upload

// In subAction: appending tables drops the tables that the rows were copied from.
inline constexpr std::int32_t kDropSources = 0x1;

// In subAction: renames a permanent table. Without it only temporary tables can be renamed.
inline constexpr std::int32_t kRenameLasting = 0x1;

}  // namespace zolt
