// Common implementation of random number engines. An engine is a small type whose members are the complete
// state of a stream, byte for byte, and whose Next() is one step of the generator:
//
//   struct Engine : EngineTraits<Word> {          // Word: std::uint32_t or std::uint64_t, one output
//     static constexpr char kName[], kDescription[];
//     static constexpr std::size_t kStateBytes;   // the generator words, which are the first members
//     Word Next();
//     void Seed(Word seed);
//     void Key(Word key), Thread(Word number), Count(Word position);   // optional
//   };
//
// MakeEngine<Engine>() converts it to the record of functions that the rest of the system calls. No operation
// stores anything outside of the state, and all of them terminate for any state.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <type_traits>

#include "numeric/random/method.h"
#include "numeric/random/output.h"
#include "numeric/random/seeds.h"

namespace zolt {

// Defaults for the constants of engines.
template <typename WordType>
struct EngineTraits {
  using Word = WordType;
  static constexpr int kOutputBits = std::numeric_limits<Word>::digits;
  static constexpr Word kMaxSeed = ~Word{0};
  static constexpr Word kMaxKey = ~Word{0};
  // If an engine sets this to false, zrng_state refuses to load bytes and returns -1.
  static constexpr bool kLoadable = true;
  static constexpr std::uint64_t kOtherFlags = 0;
};

void ReportStateSize(const char* engine, std::uint64_t size);
void DumpWords(const void* state, std::size_t wordSize, std::size_t size, std::int32_t count);
std::int32_t LoadState(void* state, std::size_t stateBytes, const void* bytes, std::int32_t length,
                       std::uint64_t mode);

// The operations that set an engine's state. A seed of 0 requests an automatic one; a nonzero seed that is
// reduced to 0 is used as it is. A key of 0 is ignored.
template <typename Engine>
struct EngineControl {
  using Word = typename Engine::Word;
  static constexpr bool kWide = sizeof(Word) == 8;
  // A setter returns 2 if the argument has the width of the engine's word and 1 if it had to be
  // converted.
  static constexpr int kResult32 = kWide ? 1 : 2;
  static constexpr int kResult64 = kWide ? 2 : 1;
  // An empty class still has a sizeof of 1, so an engine without members is given size 0
  // explicitly.
  static constexpr std::size_t kSize = std::is_empty_v<Engine> ? 0 : sizeof(Engine);
  // The state lives in memory provided by the caller and is filled bytewise, hence the limits on
  // size and alignment and the demand for a trivially copyable type.
  static_assert(kSize <= kLargestState && alignof(Engine) <= 8 && std::is_trivially_copyable_v<Engine>);

  // Treats the caller's memory as the engine itself, so it must be aligned for Engine and hold
  // kSize bytes.
  static Engine& At(void* state) { return *static_cast<Engine*>(state); }

  static std::uint64_t zrng_blob_size() {
    ReportStateSize(Engine::kName, kSize);
    return kSize;
  }
  static void zrng_dump_blob_32(const void* state, std::int32_t count) { DumpWords(state, 4, kSize, count); }
  static void zrng_dump_blob_64(const void* state, std::int32_t count) { DumpWords(state, 8, kSize, count); }
  static std::int32_t zrng_state(void* state, const void* bytes, std::int32_t length, std::uint64_t mode) {
    // 0 means that nothing was changed, either for lack of input or because there is no state.
    if (length <= 0 || kSize == 0) return 0;
    // Passes kStateBytes rather than kSize: members behind the generator words, such as a buffered
    // output, are not overwritten.
    return Engine::kLoadable ? LoadState(state, Engine::kStateBytes, bytes, length, mode) : -1;
  }

  static Word AutomaticSeed() { return static_cast<Word>(kWide ? zrngi64() : zrngi31()); }
  // The shift binds tighter than the exclusive or, so a narrow engine gets the upper half combined
  // with the lower one: 0x100000002 becomes 3.
  static Word Fold(std::uint64_t seed) { return static_cast<Word>(kWide ? seed : seed ^ seed >> 32); }
  static std::int32_t zrng_seed_32(void* state, std::uint32_t seed) {
    At(state).Seed(seed != 0 ? seed : AutomaticSeed());
    return kResult32;
  }
  static std::int32_t zrng_seed_64(void* state, std::uint64_t seed) {
    // The test comes before folding. A seed of 0x100000001 folds to 0 in a narrow engine and is
    // passed on as 0, not replaced by an automatic seed.
    At(state).Seed(seed != 0 ? Fold(seed) : AutomaticSeed());
    return kResult64;
  }
  static std::int32_t zrng_seed_double(void* state, double seed) {
    const double whole = zrngd2i(seed, Engine::kMaxSeed);
    // Here the test follows the conversion, so a seed that zrngd2i turns into 0 does request an
    // automatic one.
    At(state).Seed(whole != 0 ? static_cast<Word>(TruncateToWord(whole)) : AutomaticSeed());
    return 1;
  }

  static std::int32_t zrng_key_32(void* state, std::uint32_t key) {
    if (key == 0) return 0;
    At(state).Key(key);
    return kResult32;
  }
  static std::int32_t zrng_key_64(void* state, std::uint64_t key) {
    if (key == 0) return 0;
    // Unlike a seed, a key isn't folded: a narrow engine keeps the lower 32 bits, and 0x100000002
    // becomes 2.
    At(state).Key(static_cast<Word>(key));
    return kResult64;
  }
  static std::int32_t zrng_key_double(void* state, double key) {
    // Infinity and NaN have to be sorted out first, because fmod would return NaN for them.
    if (!std::isfinite(key) || key == 0) return 0;
    // Reduces the magnitude below the range of Word before the conversion: in a narrow engine 2^32
    // + 5 becomes 5. fmod is exact, so no digits are lost.
    At(state).Key(static_cast<Word>(TruncateToWord(std::fmod(key, kWide ? 0x1p64 : 0x1p32))));
    return 1;
  }

  static std::int32_t zrng_thread_32(void* state, std::uint32_t thread) {
    // Thread 0 is passed on like any other number, whereas a key of 0 is ignored.
    At(state).Thread(thread);
    return kResult32;
  }
  static std::int32_t zrng_thread_64(void* state, std::uint64_t thread) {
    At(state).Thread(static_cast<Word>(thread));
    return kResult64;
  }
  static void zrng_count(void* state, Word position) { At(state).Count(position); }

  // Replaces the seed, key and thread operations that an engine doesn't have.
  template <typename Value>
  static std::int32_t Ignore(void*, Value) {
    // Tells the caller that the state wasn't touched.
    return 0;
  }
};

// Builds the record at compile time. Optional operations are detected by requires expressions, and
// each block sets the flags along with the pointers, so the two must be changed together. Pointers
// that aren't assigned here, such as count_32 of a wide engine, keep the value that the
// initialization gives them.
template <typename Engine>
consteval ZrngEngine MakeEngine() {
  using Word = typename Engine::Word;
  using Control = EngineControl<Engine>;
  using Output = EngineOutput<Engine>;
  constexpr bool wide = Output::kWide;

  ZrngEngine engine{};
  // The capacity of the array, not the length of the text.
  engine.nameSize = std::size(engine.name);
  engine.descriptionSize = std::size(engine.description);
  // Copies the terminating zero as well. A name too long for the array stops the compilation,
  // since a constant expression can't write past its end.
  std::ranges::copy(Engine::kName, engine.name);
  std::ranges::copy(Engine::kName, engine.name32);
  std::ranges::copy(Engine::kDescription, engine.description);
  engine.stateBytes = Engine::kStateBytes;
  engine.stateBits = 8 * Engine::kStateBytes;
  engine.outputBits = Engine::kOutputBits;
  engine.flags = Engine::kOtherFlags;
  // Without this flag EngineText shows the name instead of the description.
  if (engine.description[0] != '\0') engine.flags |= ZRNG_DESCRIBED;
  // Choose falls back to the default engine for a record without this flag, unless its caller
  // permits hardware engines.
  if (Control::kSize > 0) engine.flags |= ZRNG_STATEFUL;
  if (Engine::kLoadable) engine.flags |= ZRNG_STATE_SIZED;

  engine.blob_size = Control::zrng_blob_size;
  engine.dump_blob_32 = Control::zrng_dump_blob_32;
  engine.dump_blob_64 = Control::zrng_dump_blob_64;
  engine.state = Control::zrng_state;

  // The type of each pointer determines the template argument of Ignore, so one template fits the
  // integer and double variants. The replacements are installed first and overwritten below if the
  // engine has the operation.
  engine.seed_32 = Control::Ignore;
  engine.seed_64 = Control::Ignore;
  engine.seed_double = Control::Ignore;
  if constexpr (requires(Engine e, Word word) { e.Seed(word); }) {
    engine.flags |= wide ? ZRNG_SEED_64 : ZRNG_SEED_32;
    engine.maxSeed = Engine::kMaxSeed;
    engine.seed_32 = Control::zrng_seed_32;
    engine.seed_64 = Control::zrng_seed_64;
    engine.seed_double = Control::zrng_seed_double;
  }
  engine.key_32 = Control::Ignore;
  engine.key_64 = Control::Ignore;
  engine.key_double = Control::Ignore;
  if constexpr (requires(Engine e, Word word) { e.Key(word); }) {
    engine.flags |= wide ? ZRNG_KEY_64 : ZRNG_KEY_32;
    engine.maxKey = Engine::kMaxKey;
    engine.key_32 = Control::zrng_key_32;
    engine.key_64 = Control::zrng_key_64;
    engine.key_double = Control::zrng_key_double;
  }
  engine.thread_32 = Control::Ignore;
  engine.thread_64 = Control::Ignore;
  if constexpr (requires(Engine e, Word word) { e.Thread(word); }) {
    engine.flags |= wide ? ZRNG_THREAD_64 : ZRNG_THREAD_32;
    engine.thread_32 = Control::zrng_thread_32;
    engine.thread_64 = Control::zrng_thread_64;
  }
  // There is no replacement for a missing Count, so a caller has to look at the flag before using
  // the pointer. Only the pointer for the engine's own word size is set.
  if constexpr (requires(Engine e, Word word) { e.Count(word); }) {
    engine.flags |= wide ? ZRNG_COUNT_64 : ZRNG_COUNT_32;
    if constexpr (wide) {
      engine.count_64 = Control::zrng_count;
    } else {
      engine.count_32 = Control::zrng_count;
    }
  }

  engine.uint32 = Output::zrng_uint32;
  engine.uint64 = Output::zrng_uint64;
  engine.double_default = Output::zrng_double_default;
  engine.fill = Output::Fill;
  // Set only for engines that have a Crude() of their own.
  if constexpr (requires(Engine e) { e.Crude(); }) engine.double_crude = Output::zrng_double_crude;
  if constexpr (Output::kDelivers32) {
    engine.flags |= ZRNG_OUTPUT_32;
    engine.double_default_zero = Output::zrng_double_32_closed_open;
    engine.double_32_reject_zero = Output::zrng_double_32_reject_zero;
    engine.double_32_open_open = Output::zrng_double_32_open_open;
    engine.double_32_open_closed = Output::zrng_double_32_open_closed;
    engine.double_32_closed_open = Output::zrng_double_32_closed_open;
    engine.double_32_closed_closed = Output::zrng_double_32_closed_closed;
  }
  if constexpr (wide) {
    engine.flags |= ZRNG_OUTPUT_64;
    // Overrides the 32-bit choice above for a wide engine that delivers 32-bit numbers too, so
    // this block must come second.
    engine.double_default_zero = Output::zrng_double_64_closed_closed;
    engine.double_53_reject_zero = Output::zrng_double_53_reject_zero;
    engine.double_53_open_open = Output::zrng_double_53_open_open;
    engine.double_53_open_closed = Output::zrng_double_53_open_closed;
    engine.double_53_closed_open = Output::zrng_double_53_closed_open;
    engine.double_53_closed_closed = Output::zrng_double_53_closed_closed;
    engine.double_64_reject_zero_one = Output::zrng_double_64_reject_zero_one;
    engine.double_64_open_open = Output::zrng_double_64_open_open;
    engine.double_64_open_closed = Output::zrng_double_64_open_closed;
    engine.double_64_closed_open = Output::zrng_double_64_closed_open;
    engine.double_64_closed_closed = Output::zrng_double_64_closed_closed;
    engine.double_infinite = Output::zrng_double_infinite;
  }
  return engine;
}

}  // namespace zolt
