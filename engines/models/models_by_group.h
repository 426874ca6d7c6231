// Models that the owners of their groups fit, and their way to the process that tells of them.
#pragma once

#include "engines/models/fit_options.h"
#include "engines/models/fitted_model.h"
#include "groups/scan_groups.h"

namespace zolt {

// What the processes that have rows must know of models that another one searches for. For ShareObject.
struct SharedGroups {
  GroupKeys& groups;
  std::vector<double>& shifts;

  void Save(std::vector<std::byte>& bytes) const;
  Status Merge(std::span<const std::byte> bytes);
};

// Gives each group of this process a model, in the order of the groups, which it returns. Without groups the
// process that talks to the client has one, rows or none.
std::vector<GroupPlace> OrderModels(RequestContext& ccx, const ModelDesign& design,
                                    std::span<const GroupKeys* const> partitions, FittedModels& fitted);

// Gives that process the models of all, unless these are so many that they may stay with their owners and
// none is doubtful. `order` is what OrderModels has returned. Collective.
Status GatherModels(RequestContext& ccx, const ModelDesign& design, const FitOptions& options,
                    std::span<const GroupPlace> order, FittedModels& fitted);

}  // namespace zolt
