// Applies networks to the visible rows.
#pragma once

#include "actions/networks/network_query.h"
#include "request/temporary.h"
#include "results/network_tables.h"

namespace zolt {

struct NetworkScoring {
  const NetworkQuery& query;
  const NetworkDesign& design;
  const NetworkModel& model;
  const NetworkColumns& columns;
};

// Both functions are collective.
Status ScoreRows(RequestContext& ccx, const NetworkScoring& scoring, NetworkScore& score);
// Also creates a table of the rows with their predictions.
Status MakeScoredTable(RequestContext& ccx, const NetworkScoring& scoring, TemporaryTable& newTable,
                       NetworkScore& score);

}  // namespace zolt
