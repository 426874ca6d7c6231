// Threefry generators of the Random123 family: each block is a function of a counter and a key, so a stream
// can start at any position without generating the previous ones.
#include <algorithm>
#include <array>
#include <bit>

#include "numeric/random/engine.h"
#include "numeric/random/engines.h"
#include "numeric/random/hash.h"

namespace zolt {
namespace {

std::uint32_t Finalize(std::uint32_t word) { return fmix32(word); }
std::uint64_t Finalize(std::uint64_t word) { return fmix64(word); }

// The published rotation constants.
template <typename Word, int words>
struct Rotations;
template <>
struct Rotations<std::uint32_t, 2> {
  static constexpr int kBy[8][1] = {{13}, {15}, {26}, {6}, {17}, {29}, {16}, {24}};
};
template <>
struct Rotations<std::uint64_t, 2> {
  static constexpr int kBy[8][1] = {{16}, {42}, {12}, {31}, {16}, {32}, {24}, {21}};
};
template <>
struct Rotations<std::uint64_t, 4> {
  static constexpr int kBy[8][2] = {{14, 16}, {52, 57}, {23, 40}, {5, 37},
                                    {25, 33}, {46, 12}, {58, 22}, {32, 32}};
};

// 20 rounds, as published. The indices are constants, so all words stay in registers.
template <typename Word, std::size_t words>
std::array<Word, words> Threefry(const std::array<Word, words>& counter, const std::array<Word, words>& key) {
  std::array<Word, words + 1> schedule;
  schedule[words] = static_cast<Word>(sizeof(Word) == 8 ? 0x1BD11BDAA9FC1A22 : 0x1BD11BDA);
  std::array<Word, words> x;
#pragma GCC unroll 4
  for (std::size_t i = 0; i < words; ++i) {
    schedule[i] = key[i];
    schedule[words] ^= key[i];
    x[i] = counter[i] + key[i];
  }
#pragma GCC unroll 20
  for (int round = 0; round < 20; ++round) {
#pragma GCC unroll 2
    for (std::size_t pair = 0; pair < words / 2; ++pair) {
      // Odd rounds pair each even word with the other odd one.
      Word& a = x[2 * pair];
      Word& b = x[(2 * pair + 1 + (round % 2) * 2) % words];
      a += b;
      b = std::rotl(b, Rotations<Word, words>::kBy[round % 8][pair]) ^ a;
    }
    if (round % 4 != 3) continue;
    const int injection = round / 4 + 1;
#pragma GCC unroll 4
    for (std::size_t i = 0; i < words; ++i) x[i] += schedule[(injection + i) % (words + 1)];
    x[words - 1] += injection;
  }
  return {x};
}

// An engine that encrypts a counter.
template <typename Word, std::size_t words>
struct CounterEngine : EngineTraits<Word> {
  static constexpr std::size_t kStateBytes = words * sizeof(Word);

  std::array<Word, words> counter;  // least significant word first
  std::array<Word, words> key;
  std::array<Word, words> block;
  Word position;  // next word in the block; 0: the block must be computed

  void Seed(Word seed) {
    key[0] = seed;
    for (std::size_t i = 1; i < words; ++i) key[i] = Finalize(static_cast<Word>(seed + i));
    counter = {1};
    block = {};
    position = 0;
  }
  void Key(Word number) { key[1] ^= Finalize(number); }
  void Thread(Word number) {
    if (number == 0) return;
    if constexpr (words == 2) {
      counter[1] = Finalize(number);
    } else {
      key[2] ^= Finalize(number);
    }
  }
  void Count(Word output) {
    counter[0] = output / words;
    position = output % words;
    if (position != 0) block = Threefry(counter, key);
  }

  Word Next() {
    if (position == 0) block = Threefry(counter, key);
    const Word output = block[position];
    position = (position + 1) % words;
    if (position == 0) Step();
    return output;
  }

 private:
  void Step() {
    for (Word& word : counter) {
      if (++word != 0) return;
    }
  }
};

struct Fry2x32 : CounterEngine<std::uint32_t, 2> {
  static constexpr char kName[] = "FRY2X32";
  static constexpr char kDescription[] = "32-bit Random123 2x32-bit Threefry";
};
struct Fry2x64 : CounterEngine<std::uint64_t, 2> {
  static constexpr char kName[] = "FRY2X64";
  static constexpr char kDescription[] = "64-bit Random123 2x64-bit Threefry";
};
struct Fry4x64 : CounterEngine<std::uint64_t, 4> {
  static constexpr char kName[] = "FRY4X64";
  static constexpr char kDescription[] = "64-bit Random123 4x64-bit Threefry";
};

}  // namespace

constinit const ZrngEngine kFRY2X32 = MakeEngine<Fry2x32>();
constinit const ZrngEngine kFRY2X64 = MakeEngine<Fry2x64>();
constinit const ZrngEngine kFRY4X64 = MakeEngine<Fry4x64>();

}  // namespace zolt
