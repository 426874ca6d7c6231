// Missing values are NaNs whose second-highest byte contains the kind; every NaN counts as missing. Copy them
// bytewise and test with IsMissing. Never store a NaN that results from arithmetic, because it has no defined
// kind.
#pragma once

#include <bit>
#include <cmath>
#include <cstdint>
#include <span>

namespace zolt {

inline constexpr std::uint64_t kMissingBits = 0xFFFFFE0000000000;            // "."
inline constexpr std::uint64_t kMissingUnderscoreBits = 0xFFFFFF0000000000;  // "._"

inline constexpr double kMissing = std::bit_cast<double>(kMissingBits);
// Missing result of a calculation, while a program runs that must tell it from values that are meant to be
// missing. It equals "." and isn't stored in tables.
inline constexpr double kNoResult = std::bit_cast<double>(kMissingBits | 1);

inline bool IsMissing(double value) { return std::isnan(value); }
inline bool IsNoResult(double value) {
  return std::bit_cast<std::uint64_t>(value) == std::bit_cast<std::uint64_t>(kNoResult);
}

// Rank of a missing value in the order ._ < . < .A < ... < .Z: 0 to 27. Any other NaN counts as ".".
constexpr int MissingRank(double missing) {
  const auto bits = std::bit_cast<std::uint64_t>(missing);
  const auto rank = 0xFF - static_cast<int>(bits >> 40 & 0xFF);
  return (bits & 0xFFFF00FFFFFFFFFF) == 0xFFFF000000000000 && rank <= 27 ? rank : 1;
}

constexpr double MissingOfRank(int rank) {
  return std::bit_cast<double>(kMissingUnderscoreBits - (static_cast<std::uint64_t>(rank) << 40));
}

// Missing value for a character: "_" or "-", a letter in either case, and "." for all others.
constexpr double skMissVal(std::int32_t kind) {
  if (kind == '_' || kind == '-') return MissingOfRank(0);
  if (kind >= 'a' && kind <= 'z') kind += 'A' - 'a';
  return kind >= 'A' && kind <= 'Z' ? MissingOfRank(2 + kind - 'A') : kMissing;
}

// Whether any of the values is missing.
bool skMissArray(std::span<const double> values);

// Total order of numbers: missing values by kind, then -infinity to infinity.
inline int CompareNumbers(double a, double b) {
  if (a < b) return -1;
  if (a > b) return 1;
  if (a == b) return 0;
  if (!IsMissing(a)) return 1;
  if (!IsMissing(b)) return -1;
  const int difference = MissingRank(a) - MissingRank(b);
  return (difference > 0) - (difference < 0);
}

// Maps numbers to unsigned integers with the same order. -0 equals 0.
inline std::uint64_t OrderWord(double value) {
  constexpr std::uint64_t kSign = std::uint64_t{1} << 63;
  if (IsMissing(value)) return static_cast<std::uint64_t>(MissingRank(value));
  const auto bits = std::bit_cast<std::uint64_t>(value + 0.0);
  return bits & kSign ? ~bits : bits | kSign;
}
// The inverse function for numbers that aren't missing.
constexpr double NumberOfWord(std::uint64_t word) {
  constexpr std::uint64_t kSign = std::uint64_t{1} << 63;
  return std::bit_cast<double>(word & kSign ? word & ~kSign : ~word);
}

}  // namespace zolt
