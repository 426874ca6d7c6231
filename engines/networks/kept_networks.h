// Networks that the server keeps as tables, with a row for each connection.
#pragma once

#include "engines/networks/network_model.h"
#include "request/temporary.h"

namespace zolt {

// One row of the table: a node, and where one of its connections leads.
struct NetworkRow {
  double scaling = kMissing;  // of nodes that have numbers
  NetworkModel::Meaning meaning{};
  std::int32_t node = 0;
  std::int32_t connection = -1;
};
// In the order in which clients expect them.
std::vector<NetworkRow> RowsOf(const NetworkModel& model);

// Collective; all processes have the same networks.
Status SaveNetworks(RequestContext& ccx, const NetworkModel& model, TemporaryTable& made);
// Fails with ZOLT_E_MODEL_TABLE_LAYOUT, journaled, for a table that has none. Collective; all processes get
// the same networks.
Status LoadNetworks(RequestContext& ccx, const Work& work, NetworkModel& model);

}  // namespace zolt
