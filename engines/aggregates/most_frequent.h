// The mode of a column over all rows, computed in parallel on all threads and processes.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "groups/group_by.h"
#include "request/request.h"

namespace zolt {

// The mode of a column. Of equally frequent values the smaller one is the mode. Formatted numbers are
// compared as texts.
struct MostFrequent {
  double values = 0;  // number of distinct values, without missing ones
  double times = 0;
  double number = kMissing;
  std::string text{};

  void Merge(const MostFrequent& other);
  void Save(std::vector<std::byte>& bytes) const;
  Status Merge(std::span<const std::byte> bytes);
};

// Collective; all processes get the same result.
Status FindMostFrequent(RequestContext& ccx, const FormattedColumn& column, MostFrequent& found);

}  // namespace zolt
