// Adapts a table to rows that are appended to it.
#pragma once

#include <memory>
#include <vector>

#include "request/request.h"
#include "tables/table.h"

namespace zolt {

// Determines for each of these columns of a table whether no stored row has a value in it, and the client is
// our own and may know that. Collective.
Status FindEmpty(RequestContext& ccx, const VisibleTable& visible, const std::vector<const qjVar*>& columns,
                 std::vector<char>& areEmpty);

// Determines which of them can also take another type: no formula, partition or order uses them. Collective.
Status FindUntyped(RequestContext& ccx, const VisibleTable& visible, const std::vector<const qjVar*>& columns,
                   std::vector<char>& areUntyped);

// Fails because another request has changed the type of a column.
Status ReportChangedType(RequestContext& ccx, const qjVar& column);

// Makes an unpublished table fit rows in the layout of `from`, and converts the rows to the layout of the
// table. Text columns are extended for longer texts. Fails if the rows have values of another type than the
// table. For our own client, columns without values take the type of the new ones, and if a long text makes
// the table consist mostly of padding, it is compressed. Collective.
Status AdaptTable(RequestContext& ccx, const ServerTable& from, ServerTable& table,
                  std::shared_ptr<TableFile>& rows);

// Extends text columns of an unpublished table to the lengths in `wanted`. It is compressed as for appended
// rows. Collective.
Status ExtendTexts(RequestContext& ccx, ServerTable& table, const qjVarList& wanted);

}  // namespace zolt
