// Parameters of a request that trains or applies networks.
#pragma once

#include <optional>
#include <vector>

#include "actions/networks/wire.h"
#include "engines/networks/network_columns.h"
#include "engines/networks/network_fit.h"
#include "request/parameters.h"
#include "score_code/program_options.h"

namespace zolt {

struct NetworkQuery : ANNParms {
  std::vector<Text> names, nominalNames, carriedNames;
  Text formats;
  std::vector<std::int32_t> units, activations, combinations;  // of hidden layers
  // Custom nodes and their connections.
  std::vector<std::int32_t> ownActivations, ownCombinations, from, to;
  QJPLIM_CODEGEN_PARMS scoreCode{};
  bool hasOwnBounds = false;  // of weights

  bool Has(Flag flag) const { return neuralFlags & flag; }
  bool HasOwnConnections() const { return architecture == static_cast<std::int32_t>(Architecture::Custom); }

  void Describe(ParameterList& list);
  // Fills in defaults.
  Status Complete(NetworkTarget kind);

  Status Plan(NetworkPlan& plan) const;
  NetworkRules Rules() const;
};

// The columns of the request.
struct NetworkDesign {
  std::vector<NetworkSource> sources;  // including the target
  const qjVar* target = nullptr;
  const qjVar* weight = nullptr;
  std::vector<const qjVar*> carried;  // copied into the table of scored rows
};
Status ChooseColumns(RequestContext& ccx, const NetworkQuery& query, NetworkDesign& design);

}  // namespace zolt
