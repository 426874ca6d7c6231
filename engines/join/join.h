// Extends each row that a request sees by columns of other tables: a star join.
#pragma once

#include <vector>

#include "request/temporary.h"

namespace zolt {

// A further table, of which the first row counts that has the same key. Where there is none its columns are
// missing. Missing keys are equal to each other.
struct Dimension {
  const Work* table;
  const qjVar* factKey;  // in the table of the facts
  const qjVar* key;      // of the same type and, if the encoding is the same, length
  std::vector<const qjVar*> columns;
};

// `made` has the stored columns of the facts, then those of each dimension, and no rows. A view
// keeps the rows of all tables as they are now, in the memory that they have, and puts them together when
// they are read; the facts must be plain for that. Collective.
Status JoinRows(RequestContext& ccx, const Work& facts, const std::vector<Dimension>& dimensions, bool asView,
                TemporaryTable& made);

}  // namespace zolt
