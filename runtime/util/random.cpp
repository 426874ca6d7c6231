#include "runtime/util/random.h"

#include "runtime/host/clock.h"

namespace zolt {

std::int32_t qjRand(std::uint32_t& state) {
  constexpr std::uint64_t kPrime = 0x7FFFFFFF;
  constexpr std::uint64_t kMultiplier = 397204094;
  while (state == 0) state = static_cast<std::uint32_t>(static_cast<std::int64_t>(qjzdtgmt(nullptr) * 100));
  const std::uint64_t product = state * kMultiplier;
  const auto folded = static_cast<std::uint32_t>((product >> 31) + (product & kPrime));
  state = folded >= kPrime ? folded - static_cast<std::uint32_t>(kPrime) : folded;
  return static_cast<std::int32_t>(state);
}

}  // namespace zolt
