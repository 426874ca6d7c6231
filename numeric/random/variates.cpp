/*
 * Generates the public functions of all distributions from one table, variates.def. Each entry
 * expands to a function for one variate, which calls One, and a function for a buffer, which calls
 * Fill; both run the same Draw function. A stuck engine ends a draw with the exception
 * EngineStuck, which is caught here and turned into missing values, so callers never see it.
 */
#include "numeric/random/variates.h"

#include <algorithm>

#include "numeric/random/draw.h"

namespace zolt {
namespace {

// Arithmetic with a missing parameter may result in any NaN; callers only get the missing value.
double Clean(double value) { return IsMissing(value) ? kMissing : value; }

template <auto draw, typename... Parameters>
double One(ZrandStream& stream, Parameters... parameters) {
  try {
    return Clean(draw(stream, parameters...));
  } catch (const EngineStuck&) {
    return kMissing;
  }
}

template <auto draw>
constexpr bool kIsUniform = false;
template <>
constexpr bool kIsUniform<DrawUNIFORM> = true;

// Returns the end, or the position at which the engine got stuck; it would remain stuck, so the rest isn't
// attempted.
template <auto draw, typename... Parameters>
double* FillUntilStuck(ZrandStream& stream, double* next, double* end, Parameters... parameters) {
  if constexpr (kIsUniform<draw>) {
    const ZrngEngine& engine = *stream.descriptor;
    // The engine's own loop draws default doubles, so it can only stand in while `uniform` is the
    // default. After zrand_crude has replaced that, the general loop below is used.
    if (stream.uniform == engine.double_default) return engine.fill(stream.state, next, end);
  }
  try {
    // A draw that throws assigns nothing and doesn't advance, so `next` stays at the first
    // position without a variate.
    for (; next != end; ++next) *next = Clean(draw(stream, parameters...));
  } catch (const EngineStuck&) {
  }
  return next;
}

template <auto draw, typename... Parameters>
std::int32_t Fill(ZrandStream& stream, Parameters... parameters) {
  if (stream.fillBuffer == nullptr || stream.fillCount < 1) return 1;
  double* const end = stream.fillBuffer + stream.fillCount;
  // Does nothing if the buffer was completed. If the engine gets stuck at the third of five
  // variates, the first two remain and the other three become missing; the result is 0 in both
  // cases.
  std::fill(FillUntilStuck<draw>(stream, stream.fillBuffer, end, parameters...), end, kMissing);
  return 0;
}

}  // namespace

#define VARIATE(name, parameters, arguments) GetOneVariate##name,
// The members of the struct come from the same table, so each function lands in the slot of its
// name.
constinit const GetOneVariateSlots kGetOneVariate = {
#include "numeric/random/variates.def"
};
#undef VARIATE

#define VARIATE(name, parameters, arguments) FillTheBuffer##name,
constinit const FillTheBufferSlots kFillTheBuffer = {
#include "numeric/random/variates.def"
};
#undef VARIATE

}  // namespace zolt

// The stream is dereferenced without a test, so it must not be null, and it must have been
// initialized.
#define VARIATE(name, parameters, arguments)                                            \
  double GetOneVariate##name(ZrandStream* stream ZRAND_AFTER_STREAM parameters) {       \
    return zolt::One<zolt::Draw##name>(*stream ZRAND_AFTER_STREAM arguments);           \
  }                                                                                     \
  std::int32_t FillTheBuffer##name(ZrandStream* stream ZRAND_AFTER_STREAM parameters) { \
    return zolt::Fill<zolt::Draw##name>(*stream ZRAND_AFTER_STREAM arguments);          \
  }
#include "numeric/random/variates.def"
#undef VARIATE
