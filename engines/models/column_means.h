// What stands for missing numbers in models that use rows which have some: the mean that the column of the
// design has in the group of the row.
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
  // By the groups, then by their columns: those of effects without class variables, then the class columns.
  std::vector<std::vector<double>> values{};

  // For ShareObject.
  void Save(std::vector<std::byte>& bytes) const;
  Status Merge(std::span<const std::byte> bytes);
};

// Weighs rows as the fit does. From then on all readers of the design use the means. Collective.
Status FindMeans(RequestContext& ccx, ModelDesign& design, const ClassColumns& columns);

}  // namespace zolt
