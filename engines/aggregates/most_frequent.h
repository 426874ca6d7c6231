// Which value a column has most often in all rows together: every worker of every process has a part in it.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "groups/group_by.h"
#include "request/request.h"

namespace zolt {

// The smaller one of two that come as often. Numbers with a format are texts.
struct MostFrequent {
  double values = 0;  // different ones; those that are missing don't count
  double times = 0;
  double number = kMissing;
  std::string text{};

  void Merge(const MostFrequent& other);
  void Save(std::vector<std::byte>& bytes) const;
  Status Merge(std::span<const std::byte> bytes);
};

// Collective; all processes get the same.
Status FindMostFrequent(RequestContext& ccx, const FormattedColumn& column, MostFrequent& found);

}  // namespace zolt
