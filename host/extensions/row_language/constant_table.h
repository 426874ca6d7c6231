// Finds a value among constants in constant time: what `in`, `select` and long chains of `else if` compile
// to.
#pragma once

#include <deque>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "host/api/missing.h"

namespace zolt::programs {

// One key for all numbers that compare equal.
std::uint64_t KeyOf(double number);

class NumberTable {
 public:
  static constexpr int kAbsent = -1;  // values are other than that

  // The first entry for a constant holds.
  void Add(double constant, int value);
  // To be called after the last Add.
  void Finish();

  int Find(double number) const {
    const double place = number - first;  // rounded
    if (place >= 0 && place < directCount) {
      const auto index = static_cast<std::int32_t>(place);
      if (first + index == number) return direct[static_cast<std::size_t>(index)];
    }
    return others.empty() ? kAbsent : FindOther(number);
  }

 private:
  int FindOther(double number) const;

  double first = 0;
  double directCount = 0;
  std::vector<int> direct;  // of the numbers first, first + 1, ...
  std::unordered_map<std::uint64_t, int> others;
};

class TextTable {
 public:
  void Add(std::string_view constant, int value);
  void Finish() {}
  int Find(std::string_view text) const;

 private:
  std::deque<std::string> constants;
  std::unordered_map<std::string_view, int> values;
};

}  // namespace zolt::programs
