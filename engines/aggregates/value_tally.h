// Which values a column has in all rows together: every worker of every process has a part in counting them.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "groups/group_by.h"
#include "request/request.h"

namespace zolt {

struct ValueTally {
  double present = 0;  // different values
  double missing = 0;  // kinds of them, where they count
  // What comes most often, the smaller one of two. Numbers with a format are texts.
  double times = 0;
  double number = kMissing;
  std::string text{};

  void Merge(const ValueTally& other);
  void Save(std::vector<std::byte>& bytes) const;
  Status Merge(std::span<const std::byte> bytes);
};

// Collective; all processes get the same.
Status TallyValues(RequestContext& ccx, const FormattedColumn& column, bool keepsMissing, ValueTally& found);

}  // namespace zolt
