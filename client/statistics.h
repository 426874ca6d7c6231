// Summary statistics. Errors are thrown as by Connection.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <vector>

#include "actions/stats/wire.h"
#include "client/selection.h"

namespace zolt {

// By default of all numeric columns.
std::vector<QJPLIM_VARINFO> AskSummary(const ServerAddress& server, const Selection& rows,
                                       std::span<const Text> columns = {});
// Summary statistics of columns in a group.
struct GroupStatistics {
  std::vector<std::string> keys;  // formatted values of the grouping columns
  std::vector<QJPLIM_VARINFO> columns;
};
// Returns the statistics of each group.
std::vector<GroupStatistics> AskGroupSummary(const ServerAddress& server, const Selection& rows,
                                             std::span<const Text> columns = {});
// Calls `take` for each group, which saves memory for millions of groups.
using TakeGroup = std::function<void(const GroupStatistics& group)>;
void AskGroupSummary(const ServerAddress& server, const Selection& rows, std::span<const Text> columns,
                     const TakeGroup& take);
// Saves the statistics as a temporary table, with a row for each column of each group or for each group.
// Returns its name.
enum class SummaryRows { OfColumns, OfGroups };
std::string AskSummaryTable(const ServerAddress& server, const Selection& rows,
                            std::span<const Text> columns = {}, SummaryRows form = SummaryRows::OfColumns);
// Several groupings of the same rows, each with its own condition. Returns the groups of each.
struct GroupingSet {
  std::vector<Text> columns{}, formats{};
  Text where{};
};
std::vector<std::vector<GroupStatistics>> AskMDSummary(const ServerAddress& server, const Selection& rows,
                                                       std::span<const GroupingSet> sets,
                                                       std::span<const Text> columns = {});
// Saves all of them as one temporary table. Returns its name.
std::string AskMDSummaryTable(const ServerAddress& server, const Selection& rows,
                              std::span<const GroupingSet> sets, std::span<const Text> columns = {});
// Statistics with a histogram of twelve bins. `from` and `to` override the limits of the first columns,
// unless they are missing.
std::vector<QJPLIM_VARINFO_12BIN> AskTwelveBins(const ServerAddress& server, const Selection& rows,
                                                std::span<const Text> columns = {},
                                                std::span<const double> from = {},
                                                std::span<const double> to = {});

}  // namespace zolt
