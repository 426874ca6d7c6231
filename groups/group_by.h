// By what a request groups its rows, in which order it wants the groups, and how many it takes.
#pragma once

#include <limits>
#include <memory>
#include <utility>
#include <vector>

#include "groups/chosen.h"
#include "groups/order.h"
#include "request/columns.h"

namespace zolt {

// What the client wants the levels of grouped columns to be.
struct LevelOptions {
  bool keepsMissing = false;  // missing values have a level, too
  bool byValue = false;       // in the order of the values, even where texts stand for them
  bool isDescending = false;
  // Numbers without a format are told apart by Digits::Decimal, and not by 12 characters.
  bool showsDecimals = false;
};

// Sorted groups have ranges of keys for partitions, and their levels know the smallest value of each text
// that has come to them. The processes follow each other: in the order that is wanted, if bytes can tell it.
enum class Sorted { No, Otherwise, AsWanted };

struct GroupBy {
  std::vector<FormattedColumn> columns;
  std::vector<KeyColumn> keys;  // one a column, like the orders
  std::vector<LevelOrder> orders;
  std::unique_ptr<const Collator> collator;  // of the orders; null without the rules of a locale
  std::int64_t limit = std::numeric_limits<std::int64_t>::max();  // of groups
  // A numeric column that has as many levels is divided into bins. 0: none is.
  std::int64_t mergeLimit = 0;
  std::int64_t binCount = 1;
  LevelOptions options{};     // for the columns that are added from now on
  std::size_t givenKeys = 0;  // the first ones: their groups are those of a table, and never bins

  std::shared_ptr<const ChosenGroups> chosen{};  // null: all

  // Nobody will look for a group in the partition that its hash chooses, so very many may be sorted.
  bool maySort = false;
  Sorted sorted = Sorted::No;  // as the last scan has left them with their owners

  bool IsTooMany(std::size_t groups) const { return std::cmp_greater_equal(groups, limit); }

  // Adds a column of `work` by which rows are grouped further, such as a side of a table. One may come again
  // and again, but not without end.
  Status Add(RequestContext& ccx, const Work& work, FormattedColumn column);
  // The same, in the order of the texts whatever the options say.
  Status AddTexts(RequestContext& ccx, const Work& work, const FormattedColumn& column);
  // The same, but without a format values are told apart as they are and not by their texts.
  Status AddValues(RequestContext& ccx, const Work& work, const FormattedColumn& column);
  // Adds the steps of a numeric column, in their order. No other column comes behind them, and rows of no
  // step belong to no group.
  Status AddSteps(RequestContext& ccx, const Work& work, const FormattedColumn& column,
                  std::shared_ptr<const Axis> axis);
  // All by which the client groups rows, in its formats.
  Status AddAll(RequestContext& ccx, const Work& work, const std::vector<const qjVar*>& columns,
                TextView formats);
  // For those who know that the text of a level may lack the blanks behind it: very wide columns, in which
  // few texts are long, then take the memory of what they say.
  void KeepLongTextsShort();
  void RemoveLast() {
    columns.pop_back();
    keys.pop_back();
    orders.pop_back();
  }
};

LevelOptions ReadLevelOptions(const QJPLIM_ACTION& header);

// How many groups the client takes, and how many levels of a column.
void ReadLimits(const QJPLIM_ACTION& header, GroupBy& groupBy);

// What the client asks for in the header and the body of its request: columns in their formats, or those by
// which the table is partitioned. Checks the right to each. Without any all rows are one group.
Status ReadGroupBy(RequestContext& ccx, const LevelOptions& options, GroupBy& groupBy);
inline Status ReadGroupBy(RequestContext& ccx, GroupBy& groupBy) {
  return ReadGroupBy(ccx, ReadLevelOptions(ccx.header), groupBy);
}

// By the columns by which the table of `work` is partitioned.
Status GroupByPartition(RequestContext& ccx, const Work& work, GroupBy& groupBy);

}  // namespace zolt
