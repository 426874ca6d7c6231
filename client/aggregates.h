// Grouped, moving and running aggregates. Errors are thrown as by Connection.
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

// A statistic of a column.
struct RequestedAggregate {
  Text column;
  std::uint32_t aggregator = 0;  // 0: the sum, or the count for texts
  std::vector<double> percentiles{};
  Text format{};
  double lowest = kMissing, highest = kMissing, threshold = kMissing;
  Text lowestText{}, highestText{}, thresholdText{};
  std::optional<double> missingNumber{};  // replaces missing numbers
  Text missingText{};
};

// The statistics to compute, and the time intervals or windows of rows they refer to.
struct AggregateRequest {
  std::vector<RequestedAggregate> items{};  // empty: the default statistic of each column
  AggregateParms steps = WithoutSteps();
  Text edge{};                   // column that orders the rows for first and last values
  std::vector<Text> smallest{};  // columns whose minimum is returned, too
  // Column names of a saved table, in the order of `items`; empty: chosen by the server.
  std::vector<Text> names{};

  static AggregateParms WithoutSteps();
  // Sets the time column, the interval such as MONTH, and an optional window.
  AggregateRequest& Every(const Text& time, const Text& interval, const Text& window = {});
};

// Returns a table for each column.
std::vector<QJTable> AskAggregates(const ServerAddress& server, const Selection& rows,
                                   const AggregateRequest& query);
// Saves all results as one temporary table and returns its name.
std::string AskAggregateTable(const ServerAddress& server, const Selection& rows,
                              const AggregateRequest& query);

}  // namespace zolt
