// Random number streams for all layers above this folder.
//
//   MRStruct random{};
//   random.seedDouble = seed;              // 0: an automatic seed
//   zmrsrnd(&random);                      // fails only for a null record
//   const double z = GetOneVariateNORMAL(&random);
//
// A stream is a plain value that contains its engine's state: it allocates no memory, and a copy continues
// from the position of the original. It isn't thread-safe; parallel threads use streams of the same seed with
// different thread numbers or keys. Seed, key and thread number alone determine the sequence. Invalid
// settings are ignored and reported in `status`; they never prevent a stream from working, nor cause endless
// loops.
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

// Flags of a stream in addition to kWideMethodName.
enum ZrandFlags : std::uint64_t { kNoteWritten = 0x2, kNoteWanted = 0x4 };

// A random number stream: its settings, followed by its state.
struct ZrandStream {
  // Settings before zrand_init. If all are zero, the default engine and an automatic seed are used.
  // The name is 8-bit text, or QJChar text with kWideMethodName; it is replaced by the engine's own name.
  const void* methodName;
  std::uint64_t flags;
  double seedDouble;  // 0: use `seed`
  double keyDouble;   // 0: use `key`
  std::uint64_t seed;
  std::uint64_t key;
  std::uint64_t thread;

  // Destination and number of variates for the next FillTheBuffer... function.
  std::int64_t fillCount;
  double* fillBuffer;

  Status status;  // the first error since zrand_init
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
using MRStruct = ZrandStream;  // the name used by actions

// Returns null if the pool is null or exhausted. The stream must then be initialized.
ZOLT_EXPORT ZrandStream* zrand_alloc_qj(zolt::QJPool* pool);

// These return the code of the stream's status, or of QJ_E_SERVICE_MISSING if the stream is null.
ZOLT_EXPORT std::uint32_t zrand_init(ZrandStream* stream);
ZOLT_EXPORT std::uint32_t zrand_method(const void* name, std::int32_t wantNote, ZrandStream* stream);
// To the beginning of the sequence of its seed, key and thread.
ZOLT_EXPORT std::uint32_t zrand_rewind(ZrandStream* stream);
ZOLT_EXPORT std::uint32_t zrand_seed(std::uint64_t seed, ZrandStream* stream);
ZOLT_EXPORT std::uint32_t zrand_crude(ZrandStream* stream);  // uses the engine's fast doubles, if available

// The same engine, seed and thread number with another key, at the beginning of the sequence.
ZOLT_EXPORT std::uint32_t zrand_clone(ZrandStream* target, std::uint64_t key, const ZrandStream* source);
ZOLT_EXPORT ZrandStream* zrand_clone_qj(zolt::QJPool* pool, std::uint64_t key, const ZrandStream* source);

ZOLT_EXPORT void zrand_check(const ZrandStream* stream, std::int32_t kind);  // reserved: no effect

// Functions for actions. They return 0 on success.
ZOLT_EXPORT std::int32_t zmrsrnd(MRStruct* record);
ZOLT_EXPORT std::int32_t zmrsetp(MRStruct* record);  // reserved: no effect
ZOLT_EXPORT std::uint32_t zmrsReset32(std::uint64_t seed, MRStruct* record);
// Copies the position of the source's engine to the target, which must use the same engine.
ZOLT_EXPORT void zmrsCloneState32(const MRStruct* source, MRStruct* target);
