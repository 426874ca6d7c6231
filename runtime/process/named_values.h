// Typed access to the host's named values. Functions return the caller's fallback if a name doesn't exist;
// without a host no name exists, nor does an empty one. Other errors are reported in the host's journal.
//
// While the named value "OSENV.ULB_QJNR_DEBUG" exists, every access is logged in the journal.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>
#include <utility>

#include "host/api/kernel.h"

namespace zolt {

// The text of an option of this host; empty if there is none. Doesn't report errors.
Text Option(const QJHandle& host, TextView name);

Text qjnrtget(TextView name);  // empty if it doesn't exist
double qjnrdget(TextView name, double fallback);
std::int64_t qjnrlget(TextView name, std::int64_t fallback);  // also converts texts of integers

Status qjnrtset(TextView name, TextView value);
Status qjnrdset(TextView name, double value);
Status qjnrlset(TextView name, std::int64_t value);  // stores a text if the name contains one

// Converts a text to an integer of up to ±2^53; returns kNoInteger for any other text.
inline constexpr std::int64_t kLargestInteger = std::int64_t{1} << 53;
inline constexpr std::int64_t kNoInteger = -kLargestInteger;
std::int64_t qjnrstol(TextView text);

// A countdown stored in the named value: returns `limit` at the first call, then one less at each further
// call, down to -1.
std::int64_t qjnrlimit(TextView name, std::int64_t limit);

// Returns the code of the keyword stored in the named value, ignoring case. An unknown keyword is reported
// once and deleted. `keywords` must be in upper case.
using Keyword = std::pair<TextView, std::int32_t>;
std::int32_t qjnrlook(TextView name, std::int32_t fallback, std::span<const Keyword> keywords);
inline std::int32_t qjnrlook(TextView name, std::int32_t fallback, std::initializer_list<Keyword> keywords) {
  return qjnrlook(name, fallback, std::span(keywords.begin(), keywords.size()));
}

}  // namespace zolt
