// Requested order of rows or groups.
#pragma once

#include <cstdint>
#include <vector>

#include "host/api/text.h"

namespace zolt {

struct OrderBy {
  std::vector<Text> names;
  std::vector<std::int8_t> directions;  // one for each name, like the aggregators
  std::vector<std::int32_t> aggregators;
};

}  // namespace zolt
