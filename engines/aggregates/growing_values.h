// The values of a window that grows from step to step and is read at each of them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "engines/aggregates/value_list.h"

namespace zolt {

// Sorted multiset with positional access. Values are stored in blocks whose size grows with the square root
// of their number, and so does the time of an insertion or a lookup.
class OrderedValues {
 public:
  // Returns the new number of occurrences of the value.
  double Add(double value, double count);
  double Count() const { return all; }
  double CountDifferent() const { return different; }
  // Returns the value at a rank, counted from 0.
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

// The values of a window that only grows. Computes the same statistics as ValueList. The list is scanned as a
// whole until that has cost as much as sorting it.
class GrowingValues {
 public:
  // Moves the values of `list` here. Returns false while it is faster to query the list itself.
  bool Take(ValueList& list, const ValueCodes& codes);

  double CountDifferent() const;
  double Mode(const ValueCodes& codes, bool always) const;
  double Percentile(double percentage) const;
  const SummaryStats& Sums() const { return sums; }

 private:
  void Add(double value, double count, const ValueCodes& codes);

  std::size_t searched = 0;  // total number of values scanned in the list
  OrderedValues values;
  SummaryStats sums;
  double mode = kMissing, timesOfMode = 0;
  std::uint32_t missing = 0;  // bits as in ValueList
};

}  // namespace zolt
