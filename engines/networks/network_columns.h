// The columns of a table that a network is about.
#pragma once

#include <vector>

#include "engines/networks/network_rows.h"
#include "request/columns.h"

namespace zolt {

struct NetworkSource {
  FormattedColumn column;
  bool isClass = false;
};

// Null when the variable isn't among the columns.
const NetworkSource* FindSource(const std::vector<NetworkSource>& sources, const NetworkVariable& variable);

// What the rows of `work` say of the columns. Fails with ZOLT_E_VAR_ALL_MISSING, journaled, for numbers that
// are all missing. Collective.
Status DescribeVariables(RequestContext& ccx, const Work& work, const std::vector<NetworkSource>& sources,
                         std::vector<NetworkVariable>& variables);

// Finds the variables of a model among the columns of a table. The target may lack. Fails with
// ZOLT_E_VAR_NOT_FOUND or, for a text that should be a number, ZOLT_E_ANALYSIS_VAR_NOT_NUMERIC; both are
// journaled.
Status FindVariables(RequestContext& ccx, const Work& work, const std::vector<NetworkSource>& sources,
                     const NetworkModel& model, NetworkColumns& columns);

}  // namespace zolt
