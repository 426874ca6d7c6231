// Models that the owners of their groups have fitted, on their way to the process that tells of them.
#pragma once

#include "engines/models/fit_options.h"
#include "engines/models/fitted_model.h"
#include "groups/scan_groups.h"

namespace zolt {

struct SentModel {
  FittedModel model{};

  void Save(std::vector<std::byte>& bytes) const;
  Status Merge(std::span<const std::byte> bytes);
};
using ModelsByGroup = Groups<PartPerGroup<SentModel>>;

// Gives the process that talks to the client all models, in the order of their groups, unless these are so
// many that they may stay with their owners. Collective.
Status TakeModels(RequestContext& ccx, const ModelDesign& design, const FitOptions& options,
                  ModelsByGroup& models, FittedModels& fitted);

}  // namespace zolt
