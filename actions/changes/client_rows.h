// Layout of the rows that a client sends to append or update: its columns, and where each row has their
// values.
#pragma once

#include <vector>

#include "actions/changes/wire.h"
#include "request/parameters.h"
#include "tables/columns/row_map.h"
#include "tables/table.h"

namespace zolt {

struct ClientRows : QJPLIM_APPEND_PARMS {
  explicit ClientRows(const QJPLIM_ACTION& header);

  bool hasRepresentation, isOurClient;
  RepresentationDescriptor representation{};
  std::vector<const qjVar*> columns;  // that the client names
  std::vector<std::int32_t> offsets;  // of their values in each row
  std::vector<std::int32_t> lengths;  // empty: those of the columns
  Text formats, otherFormats;         // each terminated by NUL, see kFormats
  std::vector<char> areUntyped;       // columns that take the type of the other format

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_APPEND_PARMS>(*this);
    const bool mayKeepValues = isOurClient && options & kKeepsValues;
    if (nameCount != 0 && !(mayKeepValues && nameCount == kNoNames))
      list.Columns(columns, namesLength, nameCount);
    list.Elements(offsets, offsetCount);
    if (isOurClient && options & kLengths) list.Elements(lengths, offsetCount);
    if (isOurClient && options & kFormats) {
      list.Counted(formats);
      list.Counted(otherFormats);
    }
    if (hasRepresentation) list.Record(representation);
  }

  // Maps the client's rows to rows of `table`, which has the columns of the request's table. If the client
  // names no columns, its rows have the layout of the table. Returns an error if a value lies outside the
  // client's rows, or in a column that the request may not use.
  Status Map(RequestContext& ccx, const ServerTable& table, std::vector<RowMap::Move>& moves) const;

  // Determines which columns take the type of the client's values. Collective.
  Status FindUntyped(RequestContext& ccx);
  // Lists the named columns with the types and lengths of their values.
  Status FindLengths(RequestContext& ccx, qjVarList& wanted);
};

}  // namespace zolt
