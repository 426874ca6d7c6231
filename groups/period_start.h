// Dates in tables of groups. A group whose text is 2024-07 has rows of many days: for our own client the
// first day of the month stands for them in every table, so that tables can be joined. Other clients get the
// smallest value that the rows have.
#pragma once

#include <cstddef>
#include <optional>

#include "groups/levels.h"
#include "runtime/time/date_formats.h"
#include "runtime/time/intervals.h"

namespace zolt {

class PeriodStart {
 public:
  PeriodStart() = default;  // all values stay as they are
  // Finds the periods that the texts of a key name, such as months. Texts that show whole values name none.
  PeriodStart(const KeyColumn& key, DateKind kind);

  double Of(double value) const { return period ? StepIntervals(value, 0, *period) : value; }
  // Values that lie `stride` bytes apart.
  void Replace(std::byte* values, std::size_t stride, std::size_t count) const;

 private:
  std::optional<QJIntervalDesc> period;
};

}  // namespace zolt
