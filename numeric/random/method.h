// The interface of an engine: names, limits and a table of functions. Other modules use this record, so its
// layout must not change.
#pragma once

#include <cstddef>
#include <cstdint>

#include "host/api/export.h"
#include "host/api/text.h"

namespace zolt {

// What an engine supports.
enum ZrngFlags : std::uint64_t {
  ZRNG_DESCRIBED = 0x1,  // messages name the engine by its description
  ZRNG_STATEFUL = 0x2,   // only clear for the hardware engine
  ZRNG_STATE_SIZED = 0x4,
  ZRNG_SEED_32 = 0x8,
  ZRNG_SEED_64 = 0x10,
  ZRNG_KEY_32 = 0x20,
  ZRNG_KEY_64 = 0x40,
  ZRNG_THREAD_32 = 0x80,
  ZRNG_THREAD_64 = 0x100,
  ZRNG_COUNT_32 = 0x200,
  ZRNG_COUNT_64 = 0x400,
  ZRNG_OUTPUT_32 = 0x800,
  ZRNG_OUTPUT_64 = 0x1000,
  ZRNG_FLAG_2000 = 0x2000,
};

// Modes of `state`, which sets an engine's generator words from bytes, of which there may be too few.
enum ZrngStateModes : std::uint64_t { kKeepRest = 0x1, kRepeatBytes = 0x2 };

// Flag of functions with an engine's name as argument: it is QJChar text instead of 8-bit text.
inline constexpr std::uint64_t kWideMethodName = 0x1;

// Maximum size of an engine's state.
inline constexpr std::size_t kLargestState = 2504;

// Missing operations are null. All take the engine's complete state: a block of blob_size() bytes, aligned to
// 8. Functions that set seeds, keys and thread numbers return 2 if these were used as given, 1 if they were
// converted, and 0 if they were ignored.
struct ZrngMethod {
  using Double = double (*)(void* state);

  std::uint32_t nameSize;
  std::uint32_t descriptionSize;
  char name[16];
  char description[64];
  QJChar name32[16];
  std::uint64_t stateBytes;  // size of the generator words, which are followed by positions and keys
  std::int32_t stateBits;
  std::int32_t outputBits;
  std::uint64_t flags;
  std::uint64_t maxSeed;
  std::uint64_t maxKey;

  std::uint64_t (*blob_size)();
  void (*dump_blob_32)(const void* state, std::int32_t count);
  void (*dump_blob_64)(const void* state, std::int32_t count);
  std::int32_t (*state)(void* state, const void* bytes, std::int32_t length, std::uint64_t mode);
  std::int32_t (*seed_32)(void* state, std::uint32_t seed);
  std::int32_t (*seed_64)(void* state, std::uint64_t seed);
  std::int32_t (*seed_double)(void* state, double seed);
  std::int32_t (*key_32)(void* state, std::uint32_t key);
  std::int32_t (*key_64)(void* state, std::uint64_t key);
  std::int32_t (*key_double)(void* state, double key);
  std::int32_t (*thread_32)(void* state, std::uint32_t thread);
  std::int32_t (*thread_64)(void* state, std::uint64_t thread);
  void (*count_32)(void* state, std::uint32_t position);
  void (*count_64)(void* state, std::uint64_t position);
  std::uint32_t (*uint32)(void* state);
  std::uint64_t (*uint64)(void* state);
  Double double_default;
  Double double_crude;
  Double double_default_zero;
  Double reserved;
  Double double_32_reject_zero;
  Double double_32_open_open;
  Double double_32_open_closed;
  Double double_32_closed_open;
  Double double_32_closed_closed;
  Double double_53_reject_zero;
  Double double_53_open_open;
  Double double_53_open_closed;
  Double double_53_closed_open;
  Double double_53_closed_closed;
  Double double_64_reject_zero_one;
  Double double_64_open_open;
  Double double_64_open_closed;
  Double double_64_closed_open;
  Double double_64_closed_closed;
  Double double_infinite;
};
static_assert(offsetof(ZrngMethod, stateBytes) == 152 && offsetof(ZrngMethod, blob_size) == 192);
static_assert(sizeof(ZrngMethod) == 192 + 36 * 8);

// An engine with an additional internal function: fills a buffer with double_default. Returns the end, or the
// position of the first value that a stuck engine couldn't generate.
struct ZrngEngine : ZrngMethod {
  double* (*fill)(void* state, double* next, double* end);
};

}  // namespace zolt
