// The statistics that a server computes. Failures are thrown, as by a connection.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <vector>

#include "actions/stats/wire.h"
#include "client/selection.h"

namespace zolt {

// Of all numeric columns when none is named.
std::vector<QJPLIM_VARINFO> AskSummary(const ServerAddress& server, const Selection& rows,
                                       std::span<const Text> columns = {});
struct GroupStatistics {
  std::vector<std::string> keys;  // formatted values of the columns by which rows were grouped
  std::vector<QJPLIM_VARINFO> columns;
};
// The same for each group of the rows.
std::vector<GroupStatistics> AskGroupSummary(const ServerAddress& server, const Selection& rows,
                                             std::span<const Text> columns = {});
// One group after the other, for those who can't keep millions.
using TakeGroup = std::function<void(const GroupStatistics& group)>;
void AskGroupSummary(const ServerAddress& server, const Selection& rows, std::span<const Text> columns,
                     const TakeGroup& take);
// The same as a temporary table, whose name is returned: a row for each group and column, or for each group.
enum class SummaryRows { OfColumns, OfGroups };
std::string AskSummaryTable(const ServerAddress& server, const Selection& rows,
                            std::span<const Text> columns = {}, SummaryRows form = SummaryRows::OfColumns);
// Groupings of the same rows, each with a clause of its own. Answered one after the other.
struct GroupingSet {
  std::vector<Text> columns{}, formats{};
  Text where{};
};
std::vector<std::vector<GroupStatistics>> AskMDSummary(const ServerAddress& server, const Selection& rows,
                                                       std::span<const GroupingSet> sets,
                                                       std::span<const Text> columns = {});
// The same as one temporary table. Returns its name.
std::string AskMDSummaryTable(const ServerAddress& server, const Selection& rows,
                              std::span<const GroupingSet> sets, std::span<const Text> columns = {});
// The bins of the first columns may have other ends than their values; missing ones don't count.
std::vector<QJPLIM_VARINFO_12BIN> AskTwelveBins(const ServerAddress& server, const Selection& rows,
                                                std::span<const Text> columns = {},
                                                std::span<const double> from = {},
                                                std::span<const double> to = {});

}  // namespace zolt
