// The processor's own random numbers.
#pragma once

#include <cstdint>

#include "host/api/export.h"

ZOLT_EXPORT std::int32_t IsRdRandAvailable();

// 0 also when the processor has none, or delivers nothing in a hundred attempts.
ZOLT_EXPORT std::uint32_t RdRand32();
ZOLT_EXPORT std::uint16_t RdRand16();
ZOLT_EXPORT double RdRandDb();  // in [0, 1]
