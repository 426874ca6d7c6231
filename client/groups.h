// Groups, ranked values and distinct values. Errors are thrown as by Connection.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <vector>

#include "client/selection.h"
#include "host/api/missing.h"
#include "host/api/results.h"

namespace zolt {

// The numbers of distinct and of missing values of a column.
struct DistinctValues {
  Text column;
  std::int64_t distinct;
  std::int64_t missing;
  bool isLimited;  // counting stopped at this number
};
struct DistinctInGroup {
  std::vector<std::string> keys;  // empty if rows aren't grouped
  std::vector<DistinctValues> columns;
};

// Counts distinct values of the given columns, or of all. Columns with a format are counted by their
// formatted values. `most` limits the count.
std::vector<DistinctInGroup> AskDistinct(const ServerAddress& server, const Selection& rows,
                                         std::span<const Text> columns = {},
                                         std::span<const Text> formats = {}, std::int32_t most = 0);
// Calls `take` for each group, which saves memory for millions of groups.
using TakeDistinct = std::function<void(const DistinctInGroup& group)>;
void AskDistinct(const ServerAddress& server, const Selection& rows, std::span<const Text> columns,
                 std::span<const Text> formats, std::int32_t most, const TakeDistinct& take);

// For each group, the number of partitions with such rows, and the sum of their distinct counts. `most`
// limits each count.
QJTable AskPartitionDistinct(const ServerAddress& server, const Selection& rows,
                             std::span<const Text> columns = {}, std::int64_t most = 0);

// Ranking criterion. Without a score column, values are ranked by frequency or by themselves.
struct Ranking {
  enum By : std::int32_t { Value = 0, Rows = 1, Statistic = 2 };

  By by = Value;
  Text weight{};               // frequency column
  Text score{};                // ranks by a statistic of this column
  std::int32_t statistic = 0;  // code of ScoreRule; 0: the sum
};

// The largest and smallest values of columns, with their ranks and total count.
struct TopValuesRequest {
  std::vector<Text> columns{};  // empty: all columns
  std::vector<Text> formats{};
  bool areTogether = false;  // one list for all columns
  std::int32_t largest = 10, smallest = 0;
  std::int32_t ties = 0;  // maximum number of further values with the same score as the last one
  Ranking ranking{};
};
// The largest and smallest values of a column.
struct TopValues {
  Text name;
  std::vector<QJTable> tables;  // TOPK and BTMK, if requested, and MISC
};
std::vector<TopValues> AskTop(const ServerAddress& server, const Selection& rows,
                              const TopValuesRequest& query);

// Groups of `rows.by`, with optional inclusive bounds on score and key.
struct GroupsRequest {
  Ranking ranking{};
  std::int32_t most = 0;  // 0: all
  bool areLargest = true;
  double lowestScore = kMissing, highestScore = kMissing;
  std::vector<std::string> lowestKey{}, highestKey{};
};
// The first groups in the requested order, and the number of all groups.
struct ListedGroups {
  std::int64_t count;  // of all groups
  QJTable best;
};
ListedGroups AskGroups(const ServerAddress& server, const Selection& rows, const GroupsRequest& query);
// Saves all groups as a temporary table, which other requests can refer to. Returns its name.
std::string AskGroupTable(const ServerAddress& server, const Selection& rows, const Ranking& ranking);

}  // namespace zolt
