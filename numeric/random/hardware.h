// The processor's hardware random number generator.
#pragma once

#include <cstdint>

#include "host/api/export.h"

ZOLT_EXPORT std::int32_t IsRdRandAvailable();

// Returns 0 if the processor has none, or after a hundred failed attempts.
ZOLT_EXPORT std::uint32_t RdRand32();
ZOLT_EXPORT std::uint16_t RdRand16();
ZOLT_EXPORT double RdRandDb();  // in [0, 1]
