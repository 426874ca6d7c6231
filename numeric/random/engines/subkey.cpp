// A sequence for manual checks: every step subtracts the key.
#include "numeric/random/engine.h"
#include "numeric/random/engines.h"

namespace zolt {
namespace {

template <typename Word>
struct SubtractKey : EngineTraits<Word> {
  // Covers x only; the key lies behind it.
  static constexpr std::size_t kStateBytes = sizeof(Word);

  Word x;
  Word key;

  void Seed(Word seed) { x = seed; }
  void Key(Word number) { key = number; }
  // Returns the value after the subtraction, which wraps around: seed 10 and key 3 give 7, 4 and
  // 1, then 4294967294 with 32-bit words. With key 0, the seed is repeated forever.
  Word Next() { return x -= key; }
};

struct Subkey32 : SubtractKey<std::uint32_t> {
  static constexpr char kName[] = "SUBKEY32";
  static constexpr char kDescription[] = "32-bit Subtract Key";
};
struct Subkey64 : SubtractKey<std::uint64_t> {
  static constexpr char kName[] = "SUBKEY64";
  static constexpr char kDescription[] = "64-bit Subtract Key";
};

}  // namespace

constinit const ZrngEngine kSUBKEY32 = MakeEngine<Subkey32>();
constinit const ZrngEngine kSUBKEY64 = MakeEngine<Subkey64>();

}  // namespace zolt
