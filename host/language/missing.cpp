#include "host/api/missing.h"

#include "host/api/clones.h"

namespace zolt {

// No early exit, and masks as wide as the values, so that the loop can be vectorized.
ZOLT_CLONES bool skMissArray(std::span<const double> values) {
  std::int64_t missing = 0;
  for (const double value : values) missing |= -std::int64_t{IsMissing(value)};
  return missing != 0;
}

}  // namespace zolt
