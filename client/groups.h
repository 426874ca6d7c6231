// Groups of rows and different values. Failures are thrown, as by a connection.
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

struct DistinctValues {
  Text column;
  std::int64_t distinct;
  std::int64_t missing;
  bool isLimited;  // there are at least so many
};
struct DistinctInGroup {
  std::vector<std::string> keys;  // none when rows aren't grouped
  std::vector<DistinctValues> columns;
};

// Of all columns when none is named. Those with a format are counted by their texts. `most` ends the
// counting.
std::vector<DistinctInGroup> AskDistinct(const ServerAddress& server, const Selection& rows,
                                         std::span<const Text> columns = {},
                                         std::span<const Text> formats = {}, std::int32_t most = 0);
// One group after the other, for those who can't keep millions.
using TakeDistinct = std::function<void(const DistinctInGroup& group)>;
void AskDistinct(const ServerAddress& server, const Selection& rows, std::span<const Text> columns,
                 std::span<const Text> formats, std::int32_t most, const TakeDistinct& take);

// The partitions of a table that have rows of each group, and the different values that columns have in each
// of them, added up. `most` ends the counting of each.
QJTable AskPartDistinct(const ServerAddress& server, const Selection& rows,
                        std::span<const Text> columns = {}, std::int64_t most = 0);

// By what values and groups are ranked. Without a column of scores by their rows, or by themselves.
struct Ranking {
  enum By : std::int32_t { Value = 0, Rows = 1, Statistic = 2 };

  By by = Value;
  Text weight{};               // rows count as often as it says
  Text score{};                // a statistic of this column
  std::int32_t statistic = 0;  // as ScoreRule knows them; 0: the sum
};

// The largest and the smallest values of columns, each with its rank, and how many there are.
struct TopQuestion {
  std::vector<Text> columns{};  // all of them when none is named
  std::vector<Text> formats{};
  bool areTogether = false;  // one list for all columns
  std::int32_t largest = 10, smallest = 0;
  std::int32_t ties = 0;  // more values that have the last score
  Ranking ranking{};
};
struct TopValues {
  Text name;
  std::vector<QJTable> tables;  // TOPK and BTMK where there are such, and MISC
};
std::vector<TopValues> AskTop(const ServerAddress& server, const Selection& rows,
                              const TopQuestion& question);

// The groups of `rows.by`. A missing score and an empty key are no bounds; those that are count themselves.
struct GroupsQuestion {
  Ranking ranking{};
  std::int32_t most = 0;  // 0: all
  bool areLargest = true;
  double lowestScore = kMissing, highestScore = kMissing;
  std::vector<std::string> lowestKey{}, highestKey{};
};
struct ListedGroups {
  std::int64_t count;  // of all
  QJTable best;
};
ListedGroups AskGroups(const ServerAddress& server, const Selection& rows, const GroupsQuestion& question);
// All of them as a temporary table, from which other questions can choose. Returns its name.
std::string AskGroupTable(const ServerAddress& server, const Selection& rows, const Ranking& ranking);

}  // namespace zolt
