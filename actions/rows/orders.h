// Sort orders of requests, and those that are stored with tables.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "engines/sort/sort.h"
#include "request/columns.h"

namespace zolt {

// A requested sort order.
struct OrderRequest {
  std::vector<const qjVar*> columns;
  std::vector<std::int8_t> directions;  // one for each column; any value except 0 means descending
  TextView formats{};                   // if given, rows are ordered by their formatted texts
};

Status MakeSortKey(RequestContext& ccx, const OrderRequest& order, std::shared_ptr<const SortKey>& key);

// Sorts the visible rows in each process.
Status SortRows(RequestContext& ccx, const SortKey& key, std::int64_t most, RowSource& source,
                RowNumbers& rows, CopiedRows* copies = nullptr);

// A sort order that is stored with its table.
struct SortOrder {
  std::int32_t number = 0;
  Text names;  // column names, each terminated by a NUL
  std::vector<std::int8_t> directions;
  std::int64_t most = kAllRows;  // only this number of rows is sorted

  // Snapshot of the table, except for `identity`, which contains the order.
  std::shared_ptr<const ServerTable> table;

  // What the order depends on besides its columns.
  std::string partition;  // key of the sorted partition; empty: all rows
  Text formulas;          // of the table's computed columns at that time; others may have been appended since
  Text rights;            // permissions of the request that created it; empty: all
  Text where;             // clause of that request
  // Whether that was our own client, for which clauses and formulas convert values in another way. False
  // without clause and formulas.
  bool isOurs = false;
  std::vector<Text> conditions;  // formats, locale and others, only compared to find the same order

  std::shared_ptr<const ComputedColumns> computed;  // computed columns of that request, if the key needs them
  std::shared_ptr<const SortKey> key;
  std::shared_ptr<const RowNumbers> rows;  // of this process
};

// Describes the order that a request would create. Its rows aren't sorted yet.
SortOrder DescribeOrder(const RequestContext& ccx, const OrderRequest& order);

// Returns whether the order contains no rows or columns that are hidden in `visible`.
bool MayUse(const VisibleTable& visible, const SortOrder& order);

// Returns ZOLT_E_SORT_ORDER_NOT_FOUND if the table no longer has an order with this number, or none that the
// request may use. Otherwise the request sees the table as it was when the order was created. It also sees
// the temporary columns of the order if it has the same permissions and no columns of its own. Collective.
Status FindStoredOrder(RequestContext& ccx, std::int32_t number, std::shared_ptr<const SortOrder>& order);

}  // namespace zolt
