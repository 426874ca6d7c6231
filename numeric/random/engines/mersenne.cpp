// The Mersenne Twisters of Matsumoto and Nishimura: MT19937 with three initialization methods, and
// MT19937-64.
#include <algorithm>
#include <bit>
#include <functional>

#include "numeric/random/engine.h"
#include "numeric/random/engines.h"
#include "numeric/random/hash.h"

namespace zolt {
namespace {

// The constants of the generator for each word size.
template <typename Word>
struct TwisterShape;

template <>
struct TwisterShape<std::uint32_t> {
  static constexpr int kWords = 624;
  static constexpr int kMiddle = 397;
  static constexpr std::uint32_t kLowerMask = 0x7FFFFFFF;
  static constexpr std::uint32_t kMatrix = 0x9908B0DF;
  static constexpr std::uint32_t kSeedFactor = 1812433253;

  static std::uint32_t Temper(std::uint32_t y) {
    y ^= y >> 11;
    y ^= y << 7 & 0x9D2C5680;
    y ^= y << 15 & 0xEFC60000;
    return y ^ y >> 18;
  }
  static std::uint32_t Hash(std::uint32_t position, std::uint32_t purpose, std::uint32_t number,
                            std::uint32_t word) {
    const std::uint32_t record[] = {position, purpose, number};
    return zmurmur32(record, sizeof record, word);
  }
};

template <>
struct TwisterShape<std::uint64_t> {
  static constexpr int kWords = 312;
  static constexpr int kMiddle = 156;
  static constexpr std::uint64_t kLowerMask = 0x7FFFFFFF;
  static constexpr std::uint64_t kMatrix = 0xB5026F5AA96619E9;
  static constexpr std::uint64_t kSeedFactor = 6364136223846793005;

  static std::uint64_t Temper(std::uint64_t y) {
    y ^= y >> 29 & 0x5555555555555555;
    y ^= y << 17 & 0x71D67FFFEDA60000;
    y ^= y << 37 & 0xFFF7EEE000000000;
    return y ^ y >> 43;
  }
  static std::uint64_t Hash(std::uint64_t position, std::uint64_t purpose, std::uint64_t number,
                            std::uint64_t word) {
    const std::uint64_t record[] = {position, purpose, number};
    return zmurmur64(record, 3, word);
  }
};

// The state and the recurrence that all these generators have in common.
template <typename Word>
struct MersenneTwister : EngineTraits<Word> {
  using Shape = TwisterShape<Word>;
  static constexpr std::size_t kStateBytes = Shape::kWords * sizeof(Word);

  Word words[Shape::kWords];
  std::uint32_t next;  // kWords: all words have been used

  void Seed(Word seed) {
    words[0] = seed;
    for (Word i = 1; i < Shape::kWords; ++i) {
      const Word before = words[i - 1];
      words[i] = Shape::kSeedFactor * (before ^ before >> (this->kOutputBits - 2)) + i;
    }
    next = Shape::kWords;
  }

  // The first argument distinguishes keys and thread numbers of the same value.
  void Key(Word key) { Mix(15, key); }
  void Thread(Word number) { Mix(255, number); }

  Word Next() {
    if (next >= Shape::kWords) Regenerate();
    return Shape::Temper(words[next++]);
  }

 private:
  void Mix(Word purpose, Word number) {
    if (number == 0) return;
    for (Word i = 0; i < Shape::kWords; ++i) words[i] = Shape::Hash(i, purpose, number, words[i]);
  }

  static Word Recur(Word upper, Word lower, Word far) {
    const Word y = (upper & ~Shape::kLowerMask) | (lower & Shape::kLowerMask);
    return far ^ y >> 1 ^ (-(y & 1) & Shape::kMatrix);
  }

  // Later words are computed from words that this pass has already replaced.
  void Regenerate() {
    constexpr int left = Shape::kWords - Shape::kMiddle;
    for (int k = 0; k < left; ++k) words[k] = Recur(words[k], words[k + 1], words[k + Shape::kMiddle]);
    for (int k = left; k < Shape::kWords - 1; ++k) words[k] = Recur(words[k], words[k + 1], words[k - left]);
    words[Shape::kWords - 1] = Recur(words[Shape::kWords - 1], words[0], words[Shape::kMiddle - 1]);
    next = 0;
  }
};

struct Mt32 : MersenneTwister<std::uint32_t> {
  static constexpr char kName[] = "MT32";
  static constexpr char kDescription[] = "2002 32-bit Mersenne Twister";
  static constexpr std::uint64_t kOtherFlags = ZRNG_FLAG_2000;

  // Never returns 0, unless the state contains nothing else.
  std::uint32_t Next() {
    std::uint32_t output = MersenneTwister::Next();
    while (output == 0 && std::ranges::any_of(words, std::identity())) output = MersenneTwister::Next();
    return output;
  }

  // The factor is the largest double below 2^-32.
  double Crude() { return Next() * std::bit_cast<double>(0x3DEFFFFFFFFFFFFF); }

 protected:
  void Seed1998(std::uint32_t seed) {
    for (std::uint32_t& word : words) {
      word = seed;
      seed *= 69069;
    }
    next = std::size(words);
  }
};

struct Mt1998 : Mt32 {
  static constexpr char kName[] = "MT1998";
  static constexpr char kDescription[] = "1998 32-bit Mersenne Twister";

  // The initialization of 1998 would produce only zeros from the seed 0.
  void Seed(std::uint32_t seed) { seed != 0 ? Seed1998(seed) : Mt32::Seed(seed); }
};

struct MtHybrid : Mt32 {
  static constexpr char kName[] = "MTHYBRID";
  static constexpr char kDescription[] = "Hybrid 1998/2002 32-bit Mersenne Twister";

  // The initialization of 1998 distributes seeds with many trailing zeros badly.
  void Seed(std::uint32_t seed) { (seed & 0x1FFF) != 0 ? Seed1998(seed) : Mt32::Seed(seed); }
};

struct Mt64 : MersenneTwister<std::uint64_t> {
  static constexpr char kName[] = "MT64";
  static constexpr char kDescription[] = "64-bit Mersenne Twister";
};

}  // namespace

constinit const ZrngEngine kMT32 = MakeEngine<Mt32>();
constinit const ZrngEngine kMT1998 = MakeEngine<Mt1998>();
constinit const ZrngEngine kMTHYBRID = MakeEngine<MtHybrid>();
constinit const ZrngEngine kMT64 = MakeEngine<Mt64>();

}  // namespace zolt
