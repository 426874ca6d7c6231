/*
 * Finds the custom interval of each value in an array and reports identifiers, flags and summary
 * figures. MapValues makes the single pass over the values, may replace them by aligned positions,
 * and collects a MappedValues; qjzintctid then derives relative identifiers, offsets and extreme
 * positions from it. Identifier arrays must be filled with -1 before that pass, because it writes
 * only the identifiers of values that have an interval.
 */
#include "exports/custom_identifiers.h"

#include <algorithm>

#include "exports/arguments.h"
#include "runtime/time/custom_intervals.h"

namespace zolt {
namespace {

std::int32_t FlagsOf(const CustomInterval& interval) {
  std::int32_t flags = 0;
  // A missing bound is either open, if it is the place before or after all intervals, or unknown.
  // An interval with both bounds present has no flags.
  if (IsMissing(interval.begin)) {
    flags |= IsPlace(interval.begin, kBeforeIntervals) ? kNoLowerBound : kBeginMissing;
  }
  if (IsMissing(interval.end)) flags |= IsPlace(interval.end, kAfterIntervals) ? kNoUpperBound : kEndMissing;
  return flags;
}

double Align(const CustomInterval& interval, QJChar alignment) {
  if (alignment == U'E') return interval.end;
  if (alignment != U'M') return interval.begin;
  // The middle needs both bounds: 10 and 20 give 15, but an interval with an open side gives a
  // missing value.
  return FlagsOf(interval) == 0 ? (interval.begin + interval.end) * 0.5 : kMissing;
}

// Summary of all values that MapValues has mapped: the range of their identifiers, and flags.
struct MappedValues {
  std::int64_t smallest = -1;  // identifiers; -1 if no value has been mapped
  std::int64_t largest = -1;
  std::int32_t orderFlags = 0;
  std::int32_t allFlags = 0;
  double reference = kMissing;
  bool anyMissing = false;
  bool anyUnmapped = false;
  bool isStopped = false;

  std::int32_t Status() const { return anyUnmapped ? kNotMapped : anyMissing ? kSomeMissing : kAllMapped; }
};

MappedValues MapValues(const QJIntervalIdRequest& request, QJChar alignment, std::int64_t errorLimit,
                       std::int64_t* identifiers, std::int32_t* flags) {
  MappedValues mapped;
  mapped.reference = request.reference;
  std::int64_t previous = -1, errors = 0;
  for (std::int64_t i = 0; i < request.count && !mapped.isStopped; ++i) {
    double& value = request.values[i];
    // Without a usable reference the first usable value takes its role. It is copied here, before
    // alignment can overwrite it.
    if (!IsCustomValue(mapped.reference)) mapped.reference = value;
    const auto interval = IsCustomValue(value) ? findIndexC(request.interval, value) : std::nullopt;
    const std::int32_t valueFlags = interval ? FlagsOf(*interval) : kBeginMissing | kEndMissing;
    mapped.allFlags |= valueFlags;
    if (flags) flags[i] = valueFlags;
    if (!interval) {
      (IsCustomValue(value) ? mapped.anyUnmapped : mapped.anyMissing) = true;
      // Missing and unmapped values both count. The count is at least 1 here, so a limit of 0 is
      // never met; a limit of 2 stops at the second failure.
      mapped.isStopped = ++errors == errorLimit;
      continue;
    }
    const auto identifier = static_cast<std::int64_t>(interval->identifier);
    if (identifiers) identifiers[i] = identifier;
    // `previous` skips values without an interval. For identifiers 4, 4, 2 the second value sets
    // kSameInterval and the third kEarlierInterval.
    if (identifier == previous) mapped.orderFlags |= kSameInterval;
    if (identifier < previous) mapped.orderFlags |= kEarlierInterval;
    previous = identifier;
    mapped.smallest = mapped.smallest < 0 ? identifier : std::min(mapped.smallest, identifier);
    mapped.largest = std::max(mapped.largest, identifier);
    if (alignment == U'B' || alignment == U'E' || alignment == U'M') value = Align(*interval, alignment);
  }
  return mapped;
}

// Distance between the interval and an identifier that was found; -1 if it is unknown.
std::int64_t OffsetOf(const std::optional<CustomInterval>& interval, const QJIntervalDesc& desc,
                      std::int64_t identifier) {
  // Looking up the interval's own beginning yields its identifier: 40 for the last interval and 37
  // as the largest found give 3.
  const auto found = interval && identifier >= 0 ? findIndexC(desc, interval->begin) : std::nullopt;
  return found ? static_cast<std::int64_t>(found->identifier) - identifier : -1;
}

// Converts identifiers to distances from that of the reference; both arrays may be the same. Returns false if
// the reference has no interval.
bool Relate(const QJIntervalIdRequest& request, double reference, const std::int64_t* identifiers,
            std::int64_t* relative) {
  const auto origin = findIndexC(request.interval, reference);
  for (std::int64_t i = 0; i < request.count; ++i) {
    const bool isKnown = origin && identifiers[i] >= 0;
    // Each element is read before it is written, so one array can serve for both. With 7 as
    // origin, 5, -1 and 9 become -2, -1 and 2.
    relative[i] = isKnown ? identifiers[i] - static_cast<std::int64_t>(origin->identifier) : -1;
  }
  return origin.has_value();
}

}  // namespace
}  // namespace zolt

using namespace zolt;

std::int32_t qjzintctid(QJIntervalIdRequest* request, const QJChar* alignment, std::int64_t errorLimit,
                        std::int64_t* identifiers, std::int64_t* relativeIdentifiers,
                        std::int32_t* orderFlags, std::int32_t* allFlags, std::int32_t* flags,
                        std::int64_t* lastOffset, std::int64_t* firstOffset, double* lowest,
                        double* highest) {
  // These defaults also hold for early returns, whereas `lowest` and `highest` are written only
  // after a complete pass.
  for (std::int32_t* output : {orderFlags, allFlags}) Store(output, -1);
  for (std::int64_t* output : {lastOffset, firstOffset}) Store<std::int64_t>(output, -1);
  if (request->count <= 0) return kNoValues;
  const QJIntervalDesc& interval = request->interval;
  if (!request->values || interval.code != kCustomInterval) return kNotMapped;

  for (std::int64_t* output : {identifiers, relativeIdentifiers}) {
    if (output) std::fill_n(output, request->count, -1);
  }
  // Relative identifiers are computed from the absolute ones, which are stored in the same array if
  // necessary.
  std::int64_t* const found = identifiers ? identifiers : relativeIdentifiers;
  // Only the first character counts. Without an alignment the values stay as they are, and Align
  // returns beginnings.
  const QJChar letter = alignment ? *alignment : U'\0';
  MappedValues mapped = MapValues(*request, letter, errorLimit, found, flags);
  Store(orderFlags, mapped.orderFlags);
  Store(allFlags, mapped.allFlags);
  if (mapped.isStopped) {
    // The shared array holds absolute identifiers at this point, so they are wiped; a separate
    // array still has its -1.
    if (!identifiers && relativeIdentifiers) std::fill_n(relativeIdentifiers, request->count, -1);
    return mapped.Status();
  }
  // If there is no usable reference even now, no value had an interval, and the relative
  // identifiers are all -1 already.
  if (relativeIdentifiers && IsCustomValue(mapped.reference) &&
      !Relate(*request, mapped.reference, found, relativeIdentifiers)) {
    mapped.anyUnmapped = true;
  }

  Store(firstOffset, OffsetOf(getIndexC(interval, interval.shiftIndex + 1), interval, mapped.smallest));
  // Stepping back from the place after all intervals leads to the last one.
  Store(lastOffset, OffsetOf(StepCustom(interval, kAfterIntervals, -1), interval, mapped.largest));
  const auto position = [&](std::int64_t identifier) {
    const auto place = getIndexC(interval, static_cast<double>(identifier));
    return place ? Align(*place, letter) : kMissing;
  };
  Store(lowest, position(mapped.smallest));
  Store(highest, position(mapped.largest));
  return mapped.Status();
}

std::int32_t qjzintctidL(QJIntervalIdRequest* request, const QJChar* alignment, std::int64_t errorLimit,
                         std::int64_t* identifiers, std::int64_t* relativeIdentifiers,
                         std::int32_t* orderFlags, std::int32_t* allFlags, std::int32_t* flags,
                         std::int64_t* lastOffset, std::int64_t* firstOffset, double* lowest,
                         double* highest) {
  return qjzintctid(request, alignment, errorLimit, identifiers, relativeIdentifiers, orderFlags, allFlags,
                    flags, lastOffset, firstOffset, lowest, highest);
}
