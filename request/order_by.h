// In which order rows or groups are wanted.
#pragma once

#include <cstdint>
#include <vector>

#include "host/api/text.h"

namespace zolt {

struct OrderBy {
  std::vector<Text> names;
  std::vector<std::int8_t> directions;  // one a name, like the aggregators
  std::vector<std::int32_t> aggregators;
};

}  // namespace zolt
