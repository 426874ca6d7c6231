/*
 * Sets up random streams: selects an engine, settles seed and key, and puts the engine at the
 * start of its sequence. In zrand_init the order matters: zrand_method sets the descriptor that
 * the later steps read, TakeSeed and TakeKey turn the doubles into the integer fields, and
 * zrand_rewind passes those to the engine. Clones and resets go straight to zrand_rewind, since it
 * reads only the integer fields. Errors don't stop the setup; they are reported as messages and
 * kept in `status`.
 */
#include "numeric/random/stream.h"

#include <algorithm>
#include <cmath>
#include <memory_resource>
#include <new>

#include "numeric/random/engines.h"
#include "numeric/random/hash.h"
#include "numeric/random/messages.h"
#include "numeric/random/seeds.h"
#include "numeric/random/variates.h"

namespace zolt {
namespace {

// Messages contain signed integers; larger values are passed as doubles.
MessageArgument Number(std::uint64_t value) {
  if (value >> 63 != 0) return static_cast<double>(value);
  return static_cast<std::int64_t>(value);
}

// True if at least one of the flags is set, so a pair of flags asks for either width.
bool Has(const ZrandStream& stream, std::uint64_t flags) { return (stream.descriptor->flags & flags) != 0; }
bool IsSeeded(const ZrandStream& stream) { return Has(stream, ZRNG_SEED_32 | ZRNG_SEED_64); }
bool IsKeyed(const ZrandStream& stream) { return Has(stream, ZRNG_KEY_32 | ZRNG_KEY_64); }
bool IsNarrow(const ZrandStream& stream) { return stream.descriptor->outputBits <= 32; }

void Warn(ZrandStream& stream, Status status, Status message, MessageArguments arguments) {
  KeepFirst(stream.status, status);
  zrngmsg(StatusLevel::Warning, message, arguments);
}

// `seedDouble` takes precedence over `seed`. The result is stored in `seed`, even if it's
// automatic, so rewinding repeats the sequence, and so does another zrand_init while `seedDouble`
// is 0.
void TakeSeed(ZrandStream& stream) {
  const TextView engine = stream.descriptor->name32;
  const double given = std::isfinite(stream.seedDouble) ? stream.seedDouble : 0;
  stream.seedDouble = given;
  if (!IsSeeded(stream)) {
    if (given == 0 && stream.seed == 0) return;
    const double refused = given != 0 ? given : static_cast<double>(stream.seed);
    return Warn(stream, QJRNG_E_RNG_80D, QJRNG_E_RNG_817, {engine, refused});
  }
  // Negative values become 0 here, so the test for an automatic seed has to follow.
  if (given != 0) stream.seed = TruncateToWord(zrngd2i(given, stream.descriptor->maxSeed));
  if (stream.seed == 0) {
    stream.seed = IsNarrow(stream) ? static_cast<std::uint64_t>(zrngi31()) : zrngi64();
  } else if (given != 0 && given != static_cast<double>(stream.seed)) {
    const MessageArgument seed = Number(stream.seed);
    Warn(stream, {}, QJRNG_E_RNG_818, {Number(stream.descriptor->maxSeed), engine, seed, seed, given});
  }
}

// Only records and reports the error: `key` keeps its value, and the callers continue with it.
void RefuseKey(ZrandStream& stream, std::uint64_t largest) {
  KeepFirst(stream.status, QJRNG_E_RNG_810);
  zrngmsg(StatusLevel::Error, QJRNG_E_RNG_81C,
          {Number(stream.key), Number(largest), TextView(stream.descriptor->name32)});
}

void TakeKey(ZrandStream& stream) {
  const ZrngMethod& method = *stream.descriptor;
  const TextView engine = method.name32;
  // Only NaN counts as not given. An infinite key, unlike an infinite seed, fails the test below
  // and is reported.
  const double given = std::isnan(stream.keyDouble) ? 0 : stream.keyDouble;
  stream.keyDouble = given;
  if (!IsKeyed(stream)) {
    if (given == 0 && stream.key == 0) return;
    const double refused = given != 0 ? given : static_cast<double>(stream.key);
    return Warn(stream, QJRNG_E_RNG_80F, QJRNG_E_RNG_81A, {engine, refused});
  }
  // 2^64 is the nearest double to the largest 64-bit key, but not a valid key.
  const bool valid = given >= 0 && given < 0x1p64 && given == std::trunc(given) &&
                     static_cast<std::uint64_t>(given) <= method.maxKey;
  if (!valid) {
    // `key` isn't touched, so the stream goes on with the integer that it had before.
    KeepFirst(stream.status, QJRNG_E_RNG_810);
    zrngmsg(StatusLevel::Error, QJRNG_E_RNG_81B, {Number(method.maxKey), engine, given});
    return;
  }
  if (given != 0) stream.key = static_cast<std::uint64_t>(given);
  // Matters for a key given as an integer; one given as a double has already passed this limit.
  if (stream.key > method.maxKey) RefuseKey(stream, method.maxKey);
}

void WriteNote(ZrandStream& stream) {
  // One note for each request: zrand_method sets the first flag and clears the second. The note
  // follows TakeSeed and TakeKey, so it shows the seed actually used, even an automatic one.
  if ((stream.flags & (kNoteWanted | kNoteWritten)) != kNoteWanted) return;
  stream.flags |= kNoteWritten;
  const std::string_view engine = EngineText(*stream.descriptor);
  const MessageArgument seed = Number(stream.seed);
  const MessageArgument key = Number(stream.key);
  if (stream.key != 0) {
    zrngmsg(StatusLevel::Note, QJRNG_E_RNG_82A, {engine, seed, seed, key, key});
  } else if (stream.seed != 0) {
    zrngmsg(StatusLevel::Note, QJRNG_E_RNG_829, {engine, seed, seed});
  } else {
    zrngmsg(StatusLevel::Note, QJRNG_E_RNG_828, {engine});
  }
}

void ApplySeed(ZrandStream& stream) {
  const ZrngMethod& method = *stream.descriptor;
  if (!IsSeeded(stream)) return;
  // A nonzero seed whose low half is 0 must not request an automatic one: the 64-bit operation folds it.
  if (const auto low = static_cast<std::uint32_t>(stream.seed); IsNarrow(stream) && low != 0) {
    // For a narrow engine, seed 0x100000005 arrives here as 5, while 0x100000000 takes the other
    // branch whole.
    method.seed_32(stream.state, low);
  } else {
    method.seed_64(stream.state, stream.seed);
  }
}

// For engines without a thread operation, combines key and thread number into one key.
void ApplyKeyAndThread(ZrandStream& stream) {
  const ZrngMethod& method = *stream.descriptor;
  const bool narrow = IsNarrow(stream);
  std::uint64_t key = stream.key;
  // The thread number is passed on before the return below, as an engine may take one without
  // taking a key.
  if (Has(stream, ZRNG_THREAD_32)) method.thread_32(stream.state, static_cast<std::uint32_t>(stream.thread));
  if (Has(stream, ZRNG_THREAD_64)) method.thread_64(stream.state, stream.thread);
  if (!IsKeyed(stream)) return;
  if (!Has(stream, ZRNG_THREAD_32 | ZRNG_THREAD_64)) {
    // The key gets 10 bits above 21 for the thread number, or 20 above 43. Narrow, with key 3 and
    // thread 5: 3 * 2^21 + 5 = 6291461. The thread number must fit into its bits; a larger one
    // would alter those of the key.
    const std::uint64_t largest = narrow ? 1023 : 1048575;
    if (key > largest) RefuseKey(stream, largest);
    key = key << (narrow ? 21 : 43) | stream.thread;
  }
  if (narrow) {
    method.key_32(stream.state, static_cast<std::uint32_t>(key));
  } else {
    method.key_64(stream.state, key);
  }
}

ZrandStream* Allocate(QJPool* pool) {
  if (pool == nullptr) return nullptr;
  try {
    // new_object value-initializes the stream, so its settings are zero, which means the default
    // engine and an automatic seed. The memory comes from the pool.
    return std::pmr::polymorphic_allocator<>(pool).new_object<ZrandStream>();
  } catch (const std::bad_alloc&) {
    return nullptr;
  }
}

}  // namespace
}  // namespace zolt

using namespace zolt;

ZrandStream* zrand_alloc_qj(QJPool* pool) {
  ZrandStream* stream = Allocate(pool);
  // The code that zrand_rewind returns for a stream without an engine; zrand_init clears it.
  if (stream != nullptr) stream->status = QJRNG_E_RNG_80A;
  return stream;
}

std::uint32_t zrand_init(ZrandStream* stream) {
  if (stream == nullptr) return QJ_E_SERVICE_MISSING.Code();
  stream->status = {};
  zrand_method(stream->methodName, -1, stream);
  TakeSeed(*stream);
  TakeKey(*stream);
  WriteNote(*stream);
  zrand_rewind(stream);
  stream->seedUsed = stream->seed;
  stream->seedHash =
      IsNarrow(*stream) ? fmix32(static_cast<std::uint32_t>(stream->seed)) : fmix64(stream->seed);
  return stream->status.Code();
}

// The engine is selected only once: then its own name replaces the requested one.
std::uint32_t zrand_method(const void* name, std::int32_t wantNote, ZrandStream* stream) {
  if (stream == nullptr) return QJ_E_SERVICE_MISSING.Code();
  // Compares pointers, and the stream's field rather than `name`: once an engine is selected, a
  // call with another name changes nothing.
  if (stream->descriptor != nullptr && stream->methodName == stream->descriptor->name) return 0;
  const EngineChoice choice = ChooseEngine(MethodText(name, -1, stream->flags));
  // A new request clears the mark of the previous note. A null name, which stands for the default
  // engine, requests none.
  if (name != nullptr && wantNote != 0) stream->flags = (stream->flags | kNoteWanted) & ~kNoteWritten;
  stream->descriptor = choice.engine;
  stream->methodName = choice.engine->name;
  stream->uniform = choice.engine->double_default;
  stream->ready = false;
  stream->status = choice.status;
  return choice.status.Code();
}

std::uint32_t zrand_rewind(ZrandStream* stream) {
  if (stream == nullptr) return QJ_E_SERVICE_MISSING.Code();
  if (stream->descriptor == nullptr) return QJRNG_E_RNG_80A.Code();
  ApplySeed(*stream);
  ApplyKeyAndThread(*stream);
  // Otherwise a spare normal variate from the old position would come first, and the sequence
  // wouldn't repeat.
  stream->variates = {};
  stream->ready = true;
  return stream->status.Code();
}

std::uint32_t zrand_seed(std::uint64_t seed, ZrandStream* stream) {
  if (stream == nullptr) return QJ_E_SERVICE_MISSING.Code();
  stream->seed = seed;
  // Doubles other than 0 would take precedence over the integers set here.
  stream->seedDouble = stream->keyDouble = 0;
  stream->key = 0;
  return zrand_init(stream);
}

std::uint32_t zrand_crude(ZrandStream* stream) {
  const std::uint32_t status = zrand_init(stream);
  if (stream != nullptr && stream->descriptor->double_crude != nullptr) {
    // Has to follow zrand_init, which sets `uniform` when it selects the engine. Later calls of
    // zrand_init keep this choice, because they don't select again.
    stream->uniform = stream->descriptor->double_crude;
  }
  return status;
}

std::uint32_t zrand_clone(ZrandStream* target, std::uint64_t key, const ZrandStream* source) {
  if (target == nullptr || source == nullptr) return QJ_E_SERVICE_MISSING.Code();
  double* const buffer = target->fillBuffer;  // each stream has its own
  const std::int64_t count = target->fillCount;
  *target = *source;
  target->fillBuffer = buffer;
  target->fillCount = count;
  target->key = key;
  // Otherwise a later zrand_init would replace the new key by the source's double.
  target->keyDouble = 0;
  target->status = {};
  return zrand_rewind(target);
}

ZrandStream* zrand_clone_qj(QJPool* pool, std::uint64_t key, const ZrandStream* source) {
  if (source == nullptr) return nullptr;
  ZrandStream* clone = Allocate(pool);
  if (clone != nullptr) zrand_clone(clone, key, source);
  return clone;
}

void zrand_check(const ZrandStream*, std::int32_t) {}

std::int32_t zmrsrnd(MRStruct* record) {
  if (record == nullptr) return 1;
  // Errors found here don't change the result; callers find them in `status`.
  zrand_init(record);
  record->getOneVariate = &kGetOneVariate;
  record->fillTheBuffer = &kFillTheBuffer;
  return 0;
}

std::int32_t zmrsetp(MRStruct*) { return 0; }

std::uint32_t zmrsReset32(std::uint64_t seed, MRStruct* record) {
  if (record == nullptr) return QJ_E_SERVICE_MISSING.Code();
  record->seed = seed;
  // Keeps a later zrand_init from returning to the previous double. The rewind itself doesn't run
  // TakeSeed, so a seed of 0 isn't replaced by an automatic one.
  record->seedDouble = static_cast<double>(seed);
  return zrand_rewind(record);
}

// Neither pointer may be null. The target keeps its thread number, status and cached variates,
// including a spare normal one.
void zmrsCloneState32(const MRStruct* source, MRStruct* target) {
  target->seedDouble = source->seedDouble;
  target->keyDouble = source->keyDouble;
  target->seed = source->seed;
  target->key = source->key;
  std::ranges::copy(source->state, target->state);
}
