// The values of rows as a client sends them.
#pragma once

#include <vector>

#include "actions/changes/wire.h"
#include "request/parameters.h"
#include "tables/columns/row_map.h"

namespace zolt {

struct ClientRows : QJPLIM_APPEND_PARMS {
  explicit ClientRows(const QJPLIM_ACTION& header);

  bool saysHowItWrites;
  RepresentationDescriptor representation{};
  std::vector<const qjVar*> columns;  // that the client names
  std::vector<std::int32_t> offsets;  // of their values in each row

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_APPEND_PARMS>(*this);
    if (nameCount != 0) list.Columns(columns, namesLength, nameCount);
    list.Elements(offsets, offsetCount);
    if (saysHowItWrites) list.Record(representation);
  }

  // In rows of the request's table; without names the client's rows have all stored columns at the same
  // places. Fails where a value lies outside the client's rows, or in a column that the request may not use.
  Status Map(RequestContext& ccx, std::vector<RowMap::Move>& moves) const;
};

}  // namespace zolt
