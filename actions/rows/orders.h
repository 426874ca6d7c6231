// The orders in which clients want to see rows, and those that tables keep for them.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "engines/sort/sort.h"
#include "request/columns.h"

namespace zolt {

struct OrderRequest {
  std::vector<const qjVar*> columns;
  std::vector<std::int8_t> directions;  // one a column; all but 0 are descending
  TextView formats{};                   // the texts that decide when rows are ordered as they are shown
};

Status MakeSortKey(RequestContext& ccx, const OrderRequest& order, std::shared_ptr<const SortKey>& key);

// Sorts the rows that the request sees in each process.
Status SortRows(RequestContext& ccx, const SortKey& key, std::int64_t most, RowSource& source,
                RowNumbers& rows, CopiedRows* copies = nullptr);

struct KeptOrder {
  std::int32_t number = 0;
  Text names;  // of its columns, each ended by a NUL
  std::vector<std::int8_t> directions;
  std::int64_t most = kAllRows;  // only so many are in order

  // The table as it was, apart from its life: that holds the order.
  std::shared_ptr<const ServerTable> table;

  // What the order depends on beside its columns.
  std::string partition;         // the key of the one that is ordered; empty: all rows are
  Text formulas;                 // of the table's computed columns; others may have come behind them
  Text rights;                   // under which it was made; empty: all
  Text where;                    // the clause of the request that made it
  std::vector<Text> conditions;  // formats, locale and others that only matter to who wants the same order

  std::shared_ptr<const ComputedColumns> computed;  // what the key needs of that request
  std::shared_ptr<const SortKey> key;
  std::shared_ptr<const RowNumbers> rows;  // of this process
};

// What a request depends on now. The rows are still to be sorted.
KeptOrder DescribeOrder(const RequestContext& ccx, const OrderRequest& order);

// Whether it shows no more of the table than `work` does.
bool MayUse(const Work& work, const KeptOrder& order);

// ZOLT_E_SORT_ORDER_NOT_FOUND when the table has no order of the number any more, or none that the request
// may use. Else the request sees the table as it was when the order was made; with the same rights and
// without columns of its own also those that the order was made with. Collective.
Status FindKeptOrder(RequestContext& ccx, std::int32_t number, std::shared_ptr<const KeptOrder>& order);

}  // namespace zolt
