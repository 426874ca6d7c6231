// The statistics of groups, as other modules know them.
#pragma once

#include <cstdint>

// The bits of those that sums and extremes alone don't give.
extern "C" __attribute__((visibility("default"))) const std::uint32_t nonSummaryAggs;
