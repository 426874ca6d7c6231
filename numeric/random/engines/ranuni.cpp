// The classic multiplicative congruential generator modulo 2^31 - 1.
#include "numeric/random/engine.h"
#include "numeric/random/engines.h"
#include "runtime/util/random.h"

namespace zolt {
namespace {

struct Ranuni : EngineTraits<std::uint32_t> {
  static constexpr char kName[] = "RANUNI";
  static constexpr char kDescription[] = "";
  static constexpr int kOutputBits = 31;
  static constexpr std::size_t kStateBytes = 0;
  static constexpr bool kLoadable = false;

  // Next and zranuni store a residue here that fits in 32 bits. The field is wider because zranuni
  // takes a pointer to a 64-bit word.
  std::uint64_t word;

  void Seed(std::uint32_t seed) { word = seed; }
  std::uint32_t Next() {
    const std::uint32_t next = NextCongruential(static_cast<std::uint32_t>(word));
    word = next;
    return next;
  }
  double Crude() { return zranuni(&word); }
};

}  // namespace

constinit const ZrngEngine kRANUNI = MakeEngine<Ranuni>();

}  // namespace zolt

// Only the low half of the caller's word enters the step, and the result replaces the whole word.
// The largest residue, 2147483646, gives a quotient just below 1.
double zranuni(std::uint64_t* word) {
  *word = zolt::NextCongruential(static_cast<std::uint32_t>(*word));
  return static_cast<double>(*word) / 2147483647.0;
}
