// PCG: a linear congruential step and the RXS M XS permutation, computed from the new state. The increment is
// odd and distinguishes the streams of different keys.
#include "numeric/random/engine.h"
#include "numeric/random/engines.h"

namespace zolt {
namespace {

template <typename Word, Word factor, Word outputFactor, int selector, int offset, int finalShift>
struct Pcg : EngineTraits<Word> {
  static constexpr std::size_t kStateBytes = sizeof(Word);
  static constexpr Word kMaxKey = ~Word{0} >> 1;

  Word x;
  Word increment;

  void Seed(Word seed) {
    x = seed + 1;
    increment = 1;
  }
  void Key(Word key) {
    if (key == 0) return;
    increment = 2 * key + 1;
    x += 2 * key;
  }
  Word Next() {
    x = x * factor + increment;
    const Word y = (x >> ((x >> selector) + offset) ^ x) * outputFactor;
    return y >> finalShift ^ y;
  }
};

struct Pcg32 : Pcg<std::uint32_t, 747796405, 277803737, 28, 4, 22> {
  static constexpr char kName[] = "PCG32I";
  static constexpr char kDescription[] = "32-bit PCG32i";
};
struct Pcg64 : Pcg<std::uint64_t, 6364136223846793005, 12605985483714917081u, 59, 5, 43> {
  static constexpr char kName[] = "PCG64I";
  static constexpr char kDescription[] = "64-bit PCG64i";
};

}  // namespace

constinit const ZrngEngine kPCG32I = MakeEngine<Pcg32>();
constinit const ZrngEngine kPCG64I = MakeEngine<Pcg64>();

}  // namespace zolt
