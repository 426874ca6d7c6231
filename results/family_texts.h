// Names of distributions and link functions for clients.
#pragma once

#include <cstdint>

#include "host/api/status.h"

namespace zolt {

// No status for unknown numbers.
Status DistributionText(std::int32_t distribution);
Status LinkText(std::int32_t link);

}  // namespace zolt
