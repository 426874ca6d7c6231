// Star join: extends each row that a request sees by columns of dimension tables.
#pragma once

#include <vector>

#include "request/temporary.h"

namespace zolt {

// A dimension table. If several of its rows have the same key, the first one is used. Without a match its
// columns are missing. Missing keys match nothing, but for other clients they are equal to each other.
struct Dimension {
  const VisibleTable* table;
  const qjVar* factKey;  // in the fact table
  const qjVar* key;      // of the same type and, if the encoding is the same, length
  std::vector<const qjVar*> columns;
};

// `made` has the stored columns of the facts, then those of each dimension, and no rows yet. A view shares
// the memory of all tables as they are now and joins rows when they are read; the fact table must be
// uncompressed for that. `counts` gets the number of rows of each dimension that aren't used because an
// earlier one has the same key, then for each dimension whether any fact has a match. Collective.
Status JoinRows(RequestContext& ccx, const VisibleTable& facts, const std::vector<Dimension>& dimensions,
                bool asView, TemporaryTable& made, std::vector<std::int64_t>& counts);

}  // namespace zolt
