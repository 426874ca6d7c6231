// Tables of scored rows: the columns that a client keeps, and behind them what trees say.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "actions/trees/scored_rows.h"
#include "engines/new_tables/copy.h"
#include "request/columns.h"

namespace zolt {

void AddCarried(const Scoring& scoring, RowLayout& layout);

// Writes what trees say about one row of those that `walker` has read, or the target that it keeps, once or
// several times; `begin` starts a new row of the table.
using WriteScores = std::function<void(TreeWalker& walker, std::size_t row, bool isKept,
                                       const std::function<RowWriter&()>& begin)>;

// Collective.
Status MakeScoredTable(RequestContext& ccx, const Scoring& scoring, const RowLayout& layout,
                       const std::function<WriteScores()>& newWriter, TemporaryTable& made);

}  // namespace zolt
