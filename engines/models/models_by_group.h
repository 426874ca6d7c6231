// Functions for models that are fitted by the owners of their groups, and for sending them to the
// coordinator.
#pragma once

#include "engines/models/fit_options.h"
#include "engines/models/fitted_model.h"
#include "groups/scan_groups.h"

namespace zolt {

// What the processes with rows need to know of models that the coordinator searches for. To be used with
// BroadcastObject.
struct SharedGroups {
  GroupKeys& groups;
  std::vector<double>& shifts;

  void Save(std::vector<std::byte>& bytes) const;
  Status Merge(std::span<const std::byte> bytes);
};

// Creates a model for each group of this process and returns the groups in their order. Without grouping, the
// coordinator has a single model, even without rows.
std::vector<GroupPlace> OrderModels(RequestContext& ccx, const ModelDesign& design,
                                    std::span<const GroupKeys* const> partitions, FittedModels& fitted);

// Sends all models to the coordinator, unless there are so many that they may stay with their owners and none
// is ill-conditioned. `order` is the result of OrderModels. Collective.
Status GatherModels(RequestContext& ccx, const ModelDesign& design, const FitOptions& options,
                    std::span<const GroupPlace> order, FittedModels& fitted);

}  // namespace zolt
