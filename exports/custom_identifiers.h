// Whole columns of values mapped onto custom intervals at once, for other modules.
#pragma once

#include "host/api/export.h"
#include "runtime/time/intervals.h"

namespace zolt {

class QJPool;

struct QJIntervalIdRequest {
  double reference;  // relative identifiers count from it; when missing, from the first value
  QJIntervalDesc interval;
  double* values;
  std::int64_t count;
  QJPool* pool;  // not needed
};

// What the functions below return.
enum IdentifierStatus : std::int32_t {
  kAllMapped = 0,
  kNotMapped = -1,  // a value or the reference lies in no interval, or there are no custom intervals
  kSomeMissing = 128,
  kNoValues = 32768,
};

// Flags of a value. Not mapped is both kBeginMissing and kEndMissing.
enum IdentifierFlag : std::int32_t {
  kNoLowerBound = 1,
  kBeginMissing = 2,
  kNoUpperBound = 4,
  kEndMissing = 8,
};

// Flags of the order of values.
enum OrderFlag : std::int32_t {
  kSameInterval = 1,     // as the value before
  kEarlierInterval = 2,  // than the value before
};

}  // namespace zolt

// Finds the identifier of each value's interval, -1 for those that have none. With an alignment (B, E or M)
// every value becomes the beginning, the end or the middle of its interval. After `errorLimit` values that
// can't be mapped the rest is left alone; 0 is no limit. Outputs may be null. The offsets are those of the
// last interval from the largest identifier met and of the first interval from the smallest one; `lowest` and
// `highest` are the aligned positions of the intervals with these two.
ZOLT_EXPORT std::int32_t qjzintctid(zolt::QJIntervalIdRequest* request, const zolt::QJChar* alignment,
                                    std::int64_t errorLimit, std::int64_t* identifiers,
                                    std::int64_t* relativeIdentifiers, std::int32_t* orderFlags,
                                    std::int32_t* allFlags, std::int32_t* flags, std::int64_t* lastOffset,
                                    std::int64_t* firstOffset, double* lowest, double* highest);
// The same. A table has fewer rows than identifiers that a double or an int64 can't hold.
ZOLT_EXPORT std::int32_t qjzintctidL(zolt::QJIntervalIdRequest* request, const zolt::QJChar* alignment,
                                     std::int64_t errorLimit, std::int64_t* identifiers,
                                     std::int64_t* relativeIdentifiers, std::int32_t* orderFlags,
                                     std::int32_t* allFlags, std::int32_t* flags, std::int64_t* lastOffset,
                                     std::int64_t* firstOffset, double* lowest, double* highest);
