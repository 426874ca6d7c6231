// Mean imputation: missing numbers are replaced with the mean of their design column in the group of the row.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "groups/keys.h"
#include "request/request.h"

namespace zolt {

struct ModelDesign;
class ClassColumns;

struct ColumnMeans {
  explicit ColumnMeans(const ModelDesign& design);

  GroupKeys groups;
  // By group and column: first the effects without class variables, then the class columns.
  std::vector<std::vector<double>> values{};

  // Serialization for BroadcastObject.
  void Save(std::vector<std::byte>& bytes) const;
  Status Merge(std::span<const std::byte> bytes);
};

// Computes means with the weights of the fit. From then on all readers of the design use them. Collective.
Status FindMeans(RequestContext& ccx, ModelDesign& design, const ClassColumns& columns);

}  // namespace zolt
