// Statistics of groups, of steps of time and of windows of these. Failures are thrown, as by a connection.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "actions/groups/wire.h"
#include "client/selection.h"
#include "engines/aggregates/aggregators.h"
#include "host/api/missing.h"
#include "host/api/results.h"

namespace zolt {

struct AggregateWanted {
  Text column;
  std::uint32_t aggregator = 0;  // 0: the sum, or the number of texts
  std::vector<double> percentiles{};
  Text format{};
  double lowest = kMissing, highest = kMissing, threshold = kMissing;
  Text lowestText{}, highestText{}, thresholdText{};
  std::optional<double> ofNothing{};  // in the place of a number that is missing
  Text textOfNothing{};
};

struct AggregationQuestion {
  std::vector<AggregateWanted> items{};  // none: the usual statistic of each column
  AggregateParms steps = WithoutSteps();
  Text edge{};                   // orders rows for the first and the last values
  std::vector<Text> smallest{};  // columns whose smallest values are wanted, too
  // Of the columns that a table has for the items, whose order it keeps then; none: the server names them.
  std::vector<Text> names{};

  static AggregateParms WithoutSteps();
  // Of such intervals as MONTH, with windows if these have a name.
  AggregationQuestion& Every(const Text& time, const Text& interval, const Text& window = {});
};

// A table for each column that the question is about.
std::vector<QJTable> AskAggregates(const ServerAddress& server, const Selection& rows,
                                   const AggregationQuestion& question);
// All as one temporary table. Returns its name.
std::string AskAggregateTable(const ServerAddress& server, const Selection& rows,
                              const AggregationQuestion& question);

}  // namespace zolt
