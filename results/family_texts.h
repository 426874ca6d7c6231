// What clients read of the distributions and links of models.
#pragma once

#include <cstdint>

#include "host/api/status.h"

namespace zolt {

// No status for numbers that stand for none.
Status DistributionText(std::int32_t distribution);
Status LinkText(std::int32_t link);

}  // namespace zolt
