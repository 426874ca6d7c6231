// The values of a window that grows from step to step and is asked at each of them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "engines/aggregates/value_list.h"

namespace zolt {

// Different values in ascending order, with the number of times each occurs. Values are in blocks whose sizes
// grow with the root of their number, and so does the time of an insertion or a search.
class OrderedValues {
 public:
  // Returns how often the value occurs now.
  double Add(double value, double count);
  double Count() const { return all; }
  double CountDifferent() const { return different; }
  // The value at a place among all, from 0 on.
  double At(double place) const;

 private:
  struct Counted {
    double value, count;
  };
  std::vector<double> firsts;                // the smallest value of each block
  std::vector<double> counts;                // of the values of each block
  std::vector<std::vector<Counted>> blocks;  // none is empty
  double all = 0, different = 0;
};

// Answers as a ValueList does. Lists are searched as a whole as long as that is less work than to order them.
class GrowingValues {
 public:
  // Moves the values of a list here. False while it is better to ask the list itself.
  bool Take(ValueList& list, const ValueCodes& codes);

  double CountDifferent() const;
  double Mode(const ValueCodes& codes, bool always) const;
  double Percentile(double percentage) const;
  const SummaryStats& Sums() const { return sums; }

 private:
  void Add(double value, double count, const ValueCodes& codes);

  std::size_t searched = 0;  // values of the list, each as often as it was searched
  OrderedValues values;
  SummaryStats sums;
  double mode = kMissing, timesOfMode = 0;
  std::uint32_t missing = 0;  // as ValueList has them
};

}  // namespace zolt
