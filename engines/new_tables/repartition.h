// Creates tables that are distributed over the processes of a grid. If rows are grouped, the new table is
// partitioned by these columns: all rows of a key are on one process, in the requested order. Otherwise all
// processes get about the same number of rows.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "groups/group_by.h"
#include "request/order_by.h"
#include "request/temporary.h"
#include "tables/columns/row_map.h"

namespace zolt {

// The columns of a new table and the sources of their values.
class CopiedColumns {
 public:
  // New rows keep the encoding of their source, unless `itsEncoding` is given.
  explicit CopiedColumns(RequestContext& request, const Transcoder* itsEncoding = nullptr,
                         RowMap::Unencodable itsUnencodable = RowMap::Unencodable::Fail)
      : ccx(request), encoding(itsEncoding), unencodable(itsUnencodable) {}

  // Adds a column, unless it has been added before. Fails if the request may not use it.
  Status Add(const VisibleTable& visible, const qjVar& column, const FormatRecord& format = {});
  // The same, but adds the column again if it exists.
  Status AddAnyway(const VisibleTable& visible, const qjVar& column, const FormatRecord& format = {});
  // Adds a column to be compared with `compared`, whose type and length it gets. Texts that can't be
  // represented there equal no other text.
  Status AddKey(const VisibleTable& visible, const qjVar& column, const qjVar& compared);
  // Adds a column for which these rows have no values.
  void AddEmpty(const VisibleTable& visible, const qjVar& column);
  const RowLayout& Layout() const { return layout; }
  // For rows of a table that has all these columns.
  RowMap Map() const { return {*layout.Columns(), layout.RowLength(), moves}; }
  const std::vector<RowMap::Move>& Moves() const { return moves; }

 private:
  RequestContext& ccx;
  const Transcoder* const encoding;
  const RowMap::Unencodable unencodable;
  RowLayout layout;
  std::vector<RowMap::Move> moves;
};

// How to distribute the rows of a new table.
struct Repartitioning {
  std::vector<const qjVar*> columns;  // those by which rows are grouped or ordered are always included
  GroupBy groupBy{};
  OrderBy order{};  // within the groups
};

// `begin` is called once all columns have been checked. Collective.
Status RepartitionRows(
    RequestContext& ccx, const VisibleTable& visible, const Repartitioning& plan, Rows rows,
    TemporaryTable& made, const std::function<void()>& begin = [] {});

// How to store rows before they are distributed, if the new table shall store them like this: only very long
// ones are worth compressing twice.
Rows RowsToDistribute(Rows rows, std::size_t rowLength);

// Partitions a table that has its rows already by the columns that it names. Compressed ones stay so.
// Collective.
Status RepartitionTable(RequestContext& ccx, ServerTable& table, Rows rows = Rows::Plain);

// Maps columns of a table to those with the same names in another one.
Status MapColumns(RequestContext& ccx, const VisibleTable& visible, const std::vector<const qjVar*>& columns,
                  const ServerTable& target, std::vector<RowMap::Move>& moves);

// The same for all columns. Fails if the request may not see one that the other table has.
Status MapColumns(RequestContext& ccx, const VisibleTable& visible, const ServerTable& target,
                  std::vector<RowMap::Move>& moves);

// Copies all rows of a table, as far as the request may see them, to each worker process. Collective.
Status GatherRows(RequestContext& ccx, const VisibleTable& visible, const RowMap& map,
                  std::shared_ptr<TableFile>& rows, Rows kind = Rows::Plain);

}  // namespace zolt
