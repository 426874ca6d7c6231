// Typed access to the host's named values. Names that are missing have the caller's fallback; without a host
// all are missing, and an empty name always is. What fails for another reason is reported in the host's
// journal.
//
// While the named value "OSENV.ULB_QJNR_DEBUG" exists, the journal shows every access.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>
#include <utility>

#include "host/api/kernel.h"

namespace zolt {

// The text of an option of this host, empty when there is none. Reports nothing.
Text Option(const QJHandle& host, TextView name);

Text qjnrtget(TextView name);  // empty when missing
double qjnrdget(TextView name, double fallback);
std::int64_t qjnrlget(TextView name, std::int64_t fallback);  // reads texts of whole numbers too

Status qjnrtset(TextView name, TextView value);
Status qjnrdset(TextView name, double value);
Status qjnrlset(TextView name, std::int64_t value);  // as a text where the name holds one

// The whole number that a text shows, at most 2^53 either way; kNoInteger for any other text.
inline constexpr std::int64_t kLargestInteger = std::int64_t{1} << 53;
inline constexpr std::int64_t kNoInteger = -kLargestInteger;
std::int64_t qjnrstol(TextView text);

// Counts down to -1 in the named value itself: `limit` at the first call, one less at each further one.
std::int64_t qjnrlimit(TextView name, std::int64_t limit);

// The value of the keyword that the named value holds, in any case. An unknown one is reported and forgotten,
// so that it is reported once. Keywords are given in upper case.
using Keyword = std::pair<TextView, std::int32_t>;
std::int32_t qjnrlook(TextView name, std::int32_t fallback, std::span<const Keyword> keywords);
inline std::int32_t qjnrlook(TextView name, std::int32_t fallback, std::initializer_list<Keyword> keywords) {
  return qjnrlook(name, fallback, std::span(keywords.begin(), keywords.size()));
}

}  // namespace zolt
