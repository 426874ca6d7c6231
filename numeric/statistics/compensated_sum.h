#pragma once

namespace zolt {

// Compensated summation, so that the order of numbers doesn't matter.
struct CompensatedSum {
  double count = 0, sum = 0, rest = 0;

  void Add(double number) {
    const double next = sum + number, added = next - sum;
    rest += (sum - (next - added)) + (number - added);
    sum = next;
  }
  void Merge(const CompensatedSum& other) {
    Add(other.sum);
    rest += other.rest;
    count += other.count;
  }
  double Total() const { return sum + rest; }
};

}  // namespace zolt
