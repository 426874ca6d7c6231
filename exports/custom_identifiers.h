// Maps arrays of values to custom intervals, for other modules.
#pragma once

#include "host/api/export.h"
#include "runtime/time/intervals.h"

namespace zolt {

class QJPool;

// The values to map and the intervals to which they are mapped.
struct QJIntervalIdRequest {
  // Relative identifiers are relative to its interval; if missing, to that of the first value.
  double reference;
  QJIntervalDesc interval;
  double* values;
  std::int64_t count;
  QJPool* pool;  // ignored
};

// Results of the functions below.
enum IdentifierStatus : std::int32_t {
  kAllMapped = 0,
  kNotMapped = -1,  // a value or the reference isn't in any interval, or there are no custom intervals
  kSomeMissing = 128,
  kNoValues = 32768,
};

// Flags of a value. Values without an interval have both kBeginMissing and kEndMissing.
enum IdentifierFlag : std::int32_t {
  kNoLowerBound = 1,
  kBeginMissing = 2,
  kNoUpperBound = 4,
  kEndMissing = 8,
};

// Flags of the order of values.
enum OrderFlag : std::int32_t {
  kSameInterval = 1,     // as the value before
  kEarlierInterval = 2,  // than the previous value
};

}  // namespace zolt

// Returns the identifier of each value's interval, or -1. With an alignment (B, E or M) each value is
// replaced by the beginning, the end or the middle of its interval. After `errorLimit` failures the remaining
// values aren't changed; 0 means no limit. Outputs may be null. `lastOffset` is the distance of the last
// interval from the largest identifier found, `firstOffset` that of the first interval from the smallest one;
// `lowest` and `highest` are the aligned positions of the intervals with these two identifiers.
ZOLT_EXPORT std::int32_t qjzintctid(zolt::QJIntervalIdRequest* request, const zolt::QJChar* alignment,
                                    std::int64_t errorLimit, std::int64_t* identifiers,
                                    std::int64_t* relativeIdentifiers, std::int32_t* orderFlags,
                                    std::int32_t* allFlags, std::int32_t* flags, std::int64_t* lastOffset,
                                    std::int64_t* firstOffset, double* lowest, double* highest);
// The same, because no table has more rows than a double or an int64 can represent.
ZOLT_EXPORT std::int32_t qjzintctidL(zolt::QJIntervalIdRequest* request, const zolt::QJChar* alignment,
                                     std::int64_t errorLimit, std::int64_t* identifiers,
                                     std::int64_t* relativeIdentifiers, std::int32_t* orderFlags,
                                     std::int32_t* allFlags, std::int32_t* flags, std::int64_t* lastOffset,
                                     std::int64_t* firstOffset, double* lowest, double* highest);
