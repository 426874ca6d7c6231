// The modified Bessel function of the first kind.
#pragma once

#include <cstdint>

#include "host/api/export.h"

// Request and result of `zibess`. Fields named `unused` keep the layout compatible with other modules.
struct BesselRecord {
  double x;
  double unused1[2];
  double nu;
  double unused2[5];
  double value;
  std::int32_t unused3[3];
  std::int32_t mode;  // 0: I_nu(x); 1: e^-x I_nu(x); 2: ln I_nu(x)
  std::int32_t failed;
};
static_assert(sizeof(BesselRecord) == 104);

// Returns 0 or 1, as `failed` says. For a negative x or nu the value is the least double; one too large for
// the mode is replaced by its logarithm.
ZOLT_EXPORT std::int32_t zibess(BesselRecord* record);
