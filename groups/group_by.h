// A request's grouping: key columns, sort order and limits.
#pragma once

#include <limits>
#include <memory>
#include <utility>
#include <vector>

#include "groups/order.h"
#include "groups/selected_groups.h"
#include "request/columns.h"

namespace zolt {

// Options for the levels of the key columns.
struct LevelOptions {
  bool keepsMissing = false;  // missing values form a level
  bool byValue = false;       // sorts by the values, even if texts represent them
  bool isDescending = false;
  // Unformatted numbers are distinguished by the precision of Digits::Decimal instead of by 12 characters.
  bool showsDecimals = false;
};

// Whether groups are sorted by key. Their partitions are then key ranges, and their levels know the smallest
// value of each text that they have received. The processes own consecutive ranges: in the requested order if
// keys can be compared bytewise (AsWanted), else in some other order.
enum class Sorted { No, Otherwise, AsWanted };

// How rows are grouped, by any columns: those of the request, or those that an engine chooses.
struct GroupBy {
  std::vector<FormattedColumn> columns;
  std::vector<KeyColumn> keys;  // one per column, as in `orders`
  std::vector<LevelOrder> orders;
  std::unique_ptr<const Collator> collator;  // used by `orders`; null without locale rules
  std::int64_t limit = std::numeric_limits<std::int64_t>::max();  // maximum number of groups
  // A numeric column with at least this many levels is divided into bins. 0 disables this.
  std::int64_t mergeLimit = 0;
  std::int64_t binCount = 1;
  LevelOptions options{};     // for columns that are added later
  std::size_t givenKeys = 0;  // the number of leading keys whose levels are given by a table and never binned

  std::shared_ptr<const SelectedGroups> chosen{};  // null for all groups

  // Allows sorting if there are very many groups: the caller doesn't rely on groups being in the partition of
  // their hash.
  bool maySort = false;
  Sorted sorted = Sorted::No;  // set by the last scan

  bool IsTooMany(std::size_t groups) const { return std::cmp_greater_equal(groups, limit); }

  // Adds a column of `visible` as a key. The same column may be added several times, up to a limit on the
  // number of keys.
  Status Add(RequestContext& ccx, const VisibleTable& visible, FormattedColumn column);
  // The same, but always sorts by text.
  Status AddTexts(RequestContext& ccx, const VisibleTable& visible, const FormattedColumn& column);
  // The same, but distinguishes values of an unformatted column by value instead of by text.
  Status AddValues(RequestContext& ccx, const VisibleTable& visible, const FormattedColumn& column);
  // Adds the steps of a numeric column, sorted by value. It must be the last key; rows without a step belong
  // to no group.
  Status AddSteps(RequestContext& ccx, const VisibleTable& visible, const FormattedColumn& column,
                  std::shared_ptr<const Axis> axis);
  // Adds all columns of a client's grouping, with its formats.
  Status AddAll(RequestContext& ccx, const VisibleTable& visible, const std::vector<const qjVar*>& columns,
                TextView formats);
  // For callers that accept level texts without trailing blanks: very wide text columns, in which few texts
  // are long, then need memory only for the actual texts.
  void DropTrailingBlanks();
  void RemoveLast() {
    columns.pop_back();
    keys.pop_back();
    orders.pop_back();
  }
};

LevelOptions ReadLevelOptions(const QJPLIM_ACTION& header);

// Reads the client's limits on the number of groups and levels.
void ReadLimits(const RequestContext& ccx, GroupBy& groupBy);

// Reads the grouping from the header and body of the request: columns with formats, or the partition columns
// of the table. Checks the right to each column. Without columns all rows form one group.
Status ReadGroupBy(RequestContext& ccx, const LevelOptions& options, GroupBy& groupBy);
inline Status ReadGroupBy(RequestContext& ccx, GroupBy& groupBy) {
  return ReadGroupBy(ccx, ReadLevelOptions(ccx.header), groupBy);
}

// Groups by the partition columns of the table of `visible`.
Status GroupByPartition(RequestContext& ccx, const VisibleTable& visible, GroupBy& groupBy);

}  // namespace zolt
