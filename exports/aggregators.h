// Bits of the aggregators, for other modules.
#pragma once

#include <cstdint>

// Aggregators that can't be computed from sums and extremes alone.
extern "C" __attribute__((visibility("default"))) const std::uint32_t nonSummaryAggs;
