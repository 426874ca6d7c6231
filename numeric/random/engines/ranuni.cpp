// The classic multiplicative congruential generator modulo 2^31 - 1.
#include "numeric/random/engine.h"
#include "numeric/random/engines.h"

namespace zolt {
namespace {

struct Ranuni : EngineTraits<std::uint32_t> {
  static constexpr char kName[] = "RANUNI";
  static constexpr char kDescription[] = "";
  static constexpr int kOutputBits = 31;
  static constexpr std::size_t kStateBytes = 0;
  static constexpr bool kLoadable = false;

  std::uint64_t word;

  void Seed(std::uint32_t seed) { word = seed; }
  std::uint32_t Next() {
    (void)zranuni(&word);
    return static_cast<std::uint32_t>(word);
  }
  double Crude() { return zranuni(&word); }
};

}  // namespace

constinit const ZrngEngine kRANUNI = MakeEngine<Ranuni>();

}  // namespace zolt

// The modulus is 2^31 - 1, so the bits from 31 up fold onto the lower ones.
double zranuni(std::uint64_t* word) {
  constexpr std::uint64_t modulus = 0x7FFFFFFF;
  const std::uint64_t product = (*word & 0xFFFFFFFF) * 397204094;
  const std::uint64_t sum = (product & modulus) + (product >> 31);
  *word = sum >= modulus ? sum - modulus : sum;
  return static_cast<double>(*word) / 2147483647.0;
}
