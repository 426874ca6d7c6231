// Random streams: the random numbers of everything above this folder.
//
//   MRStruct random{};
//   random.seedDouble = seed;              // 0: an automatic seed
//   zmrsrnd(&random);                      // fails for a null record only
//   const double z = GetOneVariateNORMAL(&random);
//
// A stream is a plain value with its engine's state inside: it needs no memory of its own, and a copy goes on
// from where the original stands. One thread uses it at a time; threads that draw together take streams of
// the same seed with different thread numbers or keys. Seed, key and thread number alone decide the draws.
// Nothing that a caller sets keeps a stream from being ready or makes a draw run for ever: what can't be used
// is ignored, and `status` says so.
#pragma once

#include <cstddef>
#include <cstdint>

#include "host/api/export.h"
#include "host/api/kernel.h"
#include "numeric/random/method.h"
#include "numeric/random/setups.h"

namespace zolt {

struct GetOneVariateSlots;
struct FillTheBufferSlots;

// Flags of a stream beside kWideMethodName.
enum ZrandFlags : std::uint64_t { kNoteWritten = 0x2, kNoteWanted = 0x4 };

struct ZrandStream {
  // What a caller may ask for before zrand_init. All zero: the default engine and an automatic seed.
  // The name is 8-bit text, or QJChar text with kWideMethodName; the engine's own name takes its place.
  const void* methodName;
  std::uint64_t flags;
  double seedDouble;  // 0: `seed` holds
  double keyDouble;   // 0: `key` holds
  std::uint64_t seed;
  std::uint64_t key;
  std::uint64_t thread;

  // Where the next FillTheBuffer... writes, and how much.
  std::int64_t fillCount;
  double* fillBuffer;

  Status status;  // the first one met since zrand_init
  bool ready;
  std::uint64_t seedUsed;
  std::uint64_t seedHash;
  const ZrngEngine* descriptor;
  double (*uniform)(void* state);
  const GetOneVariateSlots* getOneVariate;
  const FillTheBufferSlots* fillTheBuffer;
  VariateState variates;
  alignas(8) std::byte state[kLargestState];
};

}  // namespace zolt

using zolt::ZrandStream;
using MRStruct = ZrandStream;  // the name by which actions know it

// Null for a null or exhausted pool. The stream is to be initialised.
ZOLT_EXPORT ZrandStream* zrand_alloc_qj(zolt::QJPool* pool);

// These return the code of the stream's status, or of QJ_E_SERVICE_MISSING without a stream.
ZOLT_EXPORT std::uint32_t zrand_init(ZrandStream* stream);
ZOLT_EXPORT std::uint32_t zrand_method(const void* name, std::int32_t wantNote, ZrandStream* stream);
ZOLT_EXPORT std::uint32_t zrand_rewind(ZrandStream* stream);  // to the first draw of its seed, key and thread
ZOLT_EXPORT std::uint32_t zrand_seed(std::uint64_t seed, ZrandStream* stream);
ZOLT_EXPORT std::uint32_t zrand_crude(ZrandStream* stream);  // with the engine's fast doubles, if it has any

// The same engine, seed and thread number with another key, at the first draw.
ZOLT_EXPORT std::uint32_t zrand_clone(ZrandStream* target, std::uint64_t key, const ZrandStream* source);
ZOLT_EXPORT ZrandStream* zrand_clone_qj(zolt::QJPool* pool, std::uint64_t key, const ZrandStream* source);

ZOLT_EXPORT void zrand_check(const ZrandStream* stream, std::int32_t kind);  // reserved: does nothing

// The calls of actions. 0 is success.
ZOLT_EXPORT std::int32_t zmrsrnd(MRStruct* record);
ZOLT_EXPORT std::int32_t zmrsetp(MRStruct* record);  // reserved: changes nothing
ZOLT_EXPORT std::uint32_t zmrsReset32(std::uint64_t seed, MRStruct* record);
// The target, set up with the same engine, goes on where the source's engine stands.
ZOLT_EXPORT void zmrsCloneState32(const MRStruct* source, MRStruct* target);
