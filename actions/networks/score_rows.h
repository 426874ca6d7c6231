// What networks say of the rows that a request sees.
#pragma once

#include "actions/networks/network_question.h"
#include "request/temporary.h"
#include "results/network_tables.h"

namespace zolt {

struct NetworkScoring {
  const NetworkQuestion& question;
  const NetworkDesign& design;
  const NetworkModel& model;
  const NetworkColumns& columns;
};

// Both are collective.
Status ScoreRows(RequestContext& ccx, const NetworkScoring& scoring, NetworkScore& score);
// The same, and the rows with the predictions as a table.
Status MakeScoredTable(RequestContext& ccx, const NetworkScoring& scoring, TemporaryTable& made,
                       NetworkScore& score);

}  // namespace zolt
