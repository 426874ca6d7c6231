// Tables of scored rows: the columns that a client keeps, and behind them what trees say.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "actions/trees/scored_rows.h"
#include "engines/copy_rows.h"
#include "request/columns.h"

namespace zolt {

void AddCarried(const Scoring& scoring, RowLayout& layout);

// Writes what trees say about one row of those that `walker` has read, once or several times; `begin` starts
// a new row of the table.
using WriteScores =
    std::function<void(TreeWalker& walker, std::size_t row, const std::function<RowWriter&()>& begin)>;

// Collective.
Status MakeScoredTable(RequestContext& ccx, const Scoring& scoring, const RowLayout& layout,
                       const std::function<WriteScores()>& newWriter, TemporaryTable& made);

// Whether the row keeps its target because the client asks for those that are missing alone.
inline bool KeepsTarget(const Scoring& scoring, const TreeWalker& walker, std::size_t row) {
  const TreeQuestion& question = scoring.question;
  const bool isWanted = question.isForest ? question.Has(RandomForestOptions::kKeepTarget)
                                          : question.Has(QJPLIM_DTREE_PARMS::kKeepTarget);
  return isWanted && walker.HasTarget(row);
}

}  // namespace zolt
