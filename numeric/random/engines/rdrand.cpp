// The processor's hardware generator. It has no state, so it can't be seeded or repeated.
#include "numeric/random/engine.h"
#include "numeric/random/engines.h"
#include "numeric/random/hardware.h"

namespace zolt {
namespace {

struct Rdrand : EngineTraits<std::uint64_t> {
  static constexpr char kName[] = "RDRAND";
  static constexpr char kDescription[] = "Intel RDRAND";
  static constexpr int kOutputBits = 0;
  static constexpr std::size_t kStateBytes = 0;
  static constexpr bool kLoadable = false;
  static constexpr std::uint64_t kOtherFlags = ZRNG_FLAG_2000;

  std::uint32_t Next32() { return RdRand32(); }
  std::uint64_t Next() {
    const std::uint64_t high = Next32();
    return high << 32 | Next32();
  }
};

}  // namespace

constinit const ZrngEngine kRDRAND = MakeEngine<Rdrand>();

}  // namespace zolt
