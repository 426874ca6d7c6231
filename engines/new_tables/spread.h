// Makes tables of the rows of others and spreads them over the workers of a grid. When rows are grouped, the
// new table is partitioned by those columns: all rows of a key are on one worker, in the order that is asked
// for. Else each worker gets as many rows as the others.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "groups/group_by.h"
#include "request/order_by.h"
#include "request/temporary.h"
#include "tables/columns/row_map.h"

namespace zolt {

// The columns of a new table, and where their values come from.
class CopiedColumns {
 public:
  // The new rows have the encoding of those that they come from, unless it is another one.
  explicit CopiedColumns(RequestContext& request, const Transcoder* itsEncoding = nullptr,
                         RowMap::Unheld itsUnheld = RowMap::Unheld::Fail)
      : ccx(request), encoding(itsEncoding), unheld(itsUnheld) {}

  // Nothing happens to a column that is there already. Fails for one that the request may not use.
  Status Add(const Work& work, const qjVar& column, const FormatRecord& format = {});
  // The same, but a column may be there twice.
  Status AddAnyway(const Work& work, const qjVar& column, const FormatRecord& format = {});
  // A column to be compared with another one, whose type and length it gets. Texts that can't be in that one
  // equal none.
  Status AddKey(const Work& work, const qjVar& column, const qjVar& compared);
  // The same for a column that these rows have no values for.
  void AddEmpty(const Work& work, const qjVar& column);
  const RowLayout& Layout() const { return layout; }
  // For the rows of a table that has all these columns.
  RowMap Map() const { return {*layout.Columns(), layout.RowLength(), moves}; }
  const std::vector<RowMap::Move>& Moves() const { return moves; }

 private:
  RequestContext& ccx;
  const Transcoder* const encoding;
  const RowMap::Unheld unheld;
  RowLayout layout;
  std::vector<RowMap::Move> moves;
};

struct Spread {
  std::vector<const qjVar*> columns;  // those by which rows are grouped or ordered come along in any case
  GroupBy groupBy{};
  OrderBy order{};  // within the groups
};

// `begin` is called when it is known that all columns are there. Collective.
Status SpreadRows(
    RequestContext& ccx, const Work& work, const Spread& spread, Rows rows, TemporaryTable& made,
    const std::function<void()>& begin = [] {});

// The same for a plain table that has its rows already: partitions it by the columns that it names.
// Collective.
Status SpreadPartitions(RequestContext& ccx, ServerTable& table, Rows rows = Rows::Plain);

// Where some columns of a table go in another one that has them too.
Status MapColumns(RequestContext& ccx, const Work& work, const std::vector<const qjVar*>& columns,
                  const ServerTable& target, std::vector<RowMap::Move>& moves);

// The same for all of them: a request that may not see one that the other table has, too, fails.
Status MapColumns(RequestContext& ccx, const Work& work, const ServerTable& target,
                  std::vector<RowMap::Move>& moves);

// Gives each worker all rows of a table, as far as the request may see them. Collective.
Status GatherRows(RequestContext& ccx, const Work& work, const RowMap& map, std::shared_ptr<TableFile>& rows);

}  // namespace zolt
