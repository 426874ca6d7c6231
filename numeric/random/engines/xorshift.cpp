// Xorshift generators with a scrambled output, from one word of state to 64, and the xorgens generator, which
// adds a Weyl sequence.
#include "numeric/random/engine.h"
#include "numeric/random/engines.h"
#include "numeric/random/hash.h"

namespace zolt {
namespace {

struct Xor64 : EngineTraits<std::uint64_t> {
  static constexpr char kName[] = "XOR64";
  static constexpr char kDescription[] = "64-bit XORSHIFT64*";
  static constexpr std::size_t kStateBytes = 8;

  std::uint64_t x;

  void Seed(std::uint64_t seed) { x = seed; }
  // Each of the three steps is invertible, so a nonzero state never becomes 0, whereas 0 stays 0.
  // The product is only the output and isn't stored.
  std::uint64_t Next() {
    x ^= x >> 12;
    x ^= x << 25;
    x ^= x >> 27;
    return x * 0x2545F4914F6CDD1D;
  }
};

struct Xor128 : EngineTraits<std::uint64_t> {
  static constexpr char kName[] = "XOR128";
  static constexpr char kDescription[] = "64-bit XORSHIFT128+";
  static constexpr std::size_t kStateBytes = 16;

  std::uint64_t older;
  std::uint64_t newer;

  // The state can't become all zeros here: fmix64 returns 0 only for the seed 2^64 - 1, and then
  // older isn't 0.
  void Seed(std::uint64_t seed) {
    older = seed;
    newer = fmix64(seed + 1);
  }
  // Unlike in the published generator, the state contains the sum instead of its terms.
  std::uint64_t Next() {
    const std::uint64_t b = newer;
    const std::uint64_t t = older ^ older << 23;
    older = b;
    newer = b + (t ^ b ^ t >> 17 ^ b >> 26);
    return newer;
  }
};

template <int words, int a, int b, int c, std::uint64_t factor>
struct XorStar : EngineTraits<std::uint64_t> {
  static constexpr std::size_t kStateBytes = 8 * words;

  std::uint64_t s[words];
  // Index of the word written last. Its successor in the ring is the oldest and is replaced next;
  // 0 follows words - 1.
  std::uint32_t position;

  void Seed(std::uint64_t seed) {
    s[0] = seed;
    // The arguments are consecutive, so at most one of these words is 0, whatever the seed.
    for (int i = 1; i < words; ++i) s[i] = fmix64(seed + i);
    position = 0;
  }
  std::uint64_t Next() {
    const std::uint64_t older = s[position];
    position = (position + 1) % words;
    std::uint64_t newer = s[position];
    newer ^= newer << a;
    s[position] = newer ^ older ^ newer >> b ^ older >> c;
    return s[position] * factor;
  }
};

struct Xor1024 : XorStar<16, 31, 11, 30, 0x106689D45497FDB5> {
  static constexpr char kName[] = "XOR1024";
  static constexpr char kDescription[] = "64-bit XORSHIFT1024*";
};

struct Xor4096 : XorStar<64, 25, 3, 49, 0x74321163EEC4A005> {
  static constexpr char kName[] = "XOR4096";
  static constexpr char kDescription[] = "64-bit XORSHIFT4096*";
};

struct Xorgens : EngineTraits<std::uint64_t> {
  static constexpr char kName[] = "XORGENS";
  static constexpr char kDescription[] = "64-bit XORGENS*";
  static constexpr std::size_t kStateBytes = 512;
  static constexpr bool kLoadable = false;
  // The negative of kGoldenRatio modulo 2^64. It is odd, so weyl takes all 2^64 values before it
  // repeats.
  static constexpr std::uint64_t kWeylStep = 0x61C8864680B583EB;

  std::uint64_t x[64];
  std::uint64_t weyl;
  std::uint32_t position;

  void Seed(std::uint64_t seed) {
    std::uint64_t v = seed;
    const auto round = [&v] {
      v ^= v << 10;
      v ^= v >> 15;
      v ^= v << 4;
      v ^= v >> 13;
    };
    // These rounds leave 0 unchanged. With the seed 0, x is therefore filled with the first 64
    // multiples of kWeylStep, none of which is 0.
    for (int i = 0; i < 64; ++i) round();
    weyl = v;
    for (std::uint64_t& word : x) {
      round();
      weyl += kWeylStep;
      word = v + weyl;
    }
    // The first call of Recur advances this to 0. The 256 discarded steps replace each word four
    // times and don't change weyl.
    position = 63;
    for (int i = 0; i < 256; ++i) Recur();
  }
  std::uint64_t Next() {
    const std::uint64_t v = Recur();
    weyl += kWeylStep;
    return v + (weyl ^ weyl >> 27);
  }

 private:
  // Combines the words written 64 and 53 steps ago and replaces the older one: at position 60,
  // these are x[60] and x[7]. The Weyl term is added in Next and never enters x.
  std::uint64_t Recur() {
    position = (position + 1) % 64;
    std::uint64_t t = x[position];
    std::uint64_t v = x[(position + 11) % 64];
    t ^= t << 33;
    t ^= t >> 26;
    v ^= v << 27;
    v ^= v >> 29;
    return x[position] = v ^ t;
  }
};

}  // namespace

constinit const ZrngEngine kXOR64 = MakeEngine<Xor64>();
constinit const ZrngEngine kXOR128 = MakeEngine<Xor128>();
constinit const ZrngEngine kXOR1024 = MakeEngine<Xor1024>();
constinit const ZrngEngine kXOR4096 = MakeEngine<Xor4096>();
constinit const ZrngEngine kXORGENS = MakeEngine<Xorgens>();

}  // namespace zolt
