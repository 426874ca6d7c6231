// The twenty distributions: GetOneVariateNORMAL(&stream) returns one variate, FillTheBufferNORMAL(&stream)
// writes the next `fillCount` variates to the stream's `fillBuffer` and returns 0, or 1 without a buffer.
// Integers are returned as doubles. Invalid parameters and stuck engines result in the missing value ".".
#pragma once

#include "numeric/random/stream.h"

// Appends the parenthesized parameters or arguments of the table after the stream.
#define ZRAND_AFTER_STREAM(...) __VA_OPT__(, ) __VA_ARGS__

namespace zolt {

#define VARIATE(name, parameters, arguments) double (*name)(ZrandStream * ZRAND_AFTER_STREAM parameters);
// The functions that return one variate, by distribution.
struct GetOneVariateSlots {
#include "numeric/random/variates.def"
};
#undef VARIATE

#define VARIATE(name, parameters, arguments) \
  std::int32_t (*name)(ZrandStream * ZRAND_AFTER_STREAM parameters);
// The functions that fill a buffer, by distribution.
struct FillTheBufferSlots {
#include "numeric/random/variates.def"
};
#undef VARIATE

extern const GetOneVariateSlots kGetOneVariate;
extern const FillTheBufferSlots kFillTheBuffer;

}  // namespace zolt

#define VARIATE(name, parameters, arguments)                                                 \
  ZOLT_EXPORT double GetOneVariate##name(ZrandStream* stream ZRAND_AFTER_STREAM parameters); \
  ZOLT_EXPORT std::int32_t FillTheBuffer##name(ZrandStream* stream ZRAND_AFTER_STREAM parameters);
#include "numeric/random/variates.def"
#undef VARIATE
