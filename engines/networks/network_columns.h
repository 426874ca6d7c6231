// The columns of a table that a network uses.
#pragma once

#include <vector>

#include "engines/networks/network_rows.h"
#include "request/columns.h"

namespace zolt {

// A column that a network may use: as a class variable or as a number.
struct NetworkSource {
  FormattedColumn column;
  bool isClass = false;
};

// Returns null if the variable isn't among the columns.
const NetworkSource* FindSource(const std::vector<NetworkSource>& sources, const NetworkVariable& variable);

// Computes levels and statistics of the columns over the rows of `visible`. Fails with
// ZOLT_E_VAR_ALL_MISSING, with a message in the journal, for a numeric column without values. Collective.
Status DescribeVariables(RequestContext& ccx, const VisibleTable& visible,
                         const std::vector<NetworkSource>& sources, std::vector<NetworkVariable>& variables);

// Finds the variables of a model among the columns of a table. The target is optional. Fails with
// ZOLT_E_VAR_NOT_FOUND or, for a text column that should be numeric, with ZOLT_E_ANALYSIS_VAR_NOT_NUMERIC,
// both with a message in the journal.
Status FindVariables(RequestContext& ccx, const VisibleTable& visible,
                     const std::vector<NetworkSource>& sources, const NetworkModel& model,
                     NetworkColumns& columns);

}  // namespace zolt
