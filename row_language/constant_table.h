// Lookup tables for constants with constant access time, to which `in`, `select` and long chains of `else if`
// are compiled.
#pragma once

#include <deque>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "host/api/missing.h"

namespace zolt::programs {

// Hash key that is the same for all numbers that compare equal.
std::uint64_t KeyOf(double number);

// Maps numbers to the values that were added with them.
class NumberTable {
 public:
  static constexpr int kAbsent = -1;  // no value is negative

  // The first value added for a constant applies.
  void Add(double constant, int value);
  // Must be called after the last Add.
  void Finish();

  int Find(double number) const {
    const double place = number - first;  // rounded
    // Branchless, as it is unpredictable which numbers are in the table.
    const bool isNear = (place >= 0) & (place < directCount);
    const auto index = static_cast<std::int32_t>(isNear ? place : 0);
    const bool isDirect = isNear & (first + index == number);
    const int found = direct[static_cast<std::size_t>(index)];
    const int value = isDirect ? found : kAbsent;
    return others.empty() || isDirect ? value : FindOther(number);
  }
  std::vector<double> Constants() const;

 private:
  int FindOther(double number) const;

  double first = 0;
  double directCount = 0;
  std::vector<int> direct{kAbsent};  // values of first, first + 1, ...; never empty
  std::unordered_map<std::uint64_t, int> others;
};

// The same for texts, ignoring trailing blanks.
class TextTable {
 public:
  void Add(std::string_view constant, int value);
  void Finish() {}
  int Find(std::string_view text) const;
  std::vector<std::string_view> ConstantsUpTo(std::size_t length) const;  // in bytes

 private:
  std::deque<std::string> constants;
  std::unordered_map<std::string_view, int> values;
};

}  // namespace zolt::programs
