#pragma once

#include <cstdint>

namespace zolt {

// Small numbers for names and samples, from 1 to 2^31 - 2: easily guessed, so never for keys. A state of 0 is
// seeded from the clock.
std::int32_t qjRand(std::uint32_t& state);

}  // namespace zolt
