// Saves trained neural networks as tables with a row for each connection, and loads them.
#pragma once

#include "engines/networks/network_model.h"
#include "request/temporary.h"

namespace zolt {

// A row of the table: a node and one of its connections.
struct NetworkRow {
  double scaling = kMissing;  // for nodes with numeric values
  NetworkModel::Meaning meaning{};
  std::int32_t node = 0;
  std::int32_t connection = -1;
};
// In the order that clients expect.
std::vector<NetworkRow> RowsOf(const NetworkModel& model);

// Collective; all processes have the same networks.
Status SaveNetworks(RequestContext& ccx, const NetworkModel& model, TemporaryTable& newTable);
// Fails with ZOLT_E_MODEL_TABLE_LAYOUT, with a message in the journal, if the table contains no networks.
// Collective; all processes get the same networks.
Status LoadNetworks(RequestContext& ccx, const VisibleTable& visible, NetworkModel& model);

}  // namespace zolt
