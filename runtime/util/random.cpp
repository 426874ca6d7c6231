/*
 * Steps the caller's random state; the seeding loop repeats because a truncated clock value can be
 * 0.
 */
#include "runtime/util/random.h"

#include "runtime/process/clock.h"

namespace zolt {

std::int32_t qjRand(std::uint32_t& state) {
  while (state == 0) state = static_cast<std::uint32_t>(static_cast<std::int64_t>(qjzdtgmt(nullptr) * 100));
  state = NextCongruential(state);
  return static_cast<std::int32_t>(state);
}

}  // namespace zolt
