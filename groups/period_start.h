// Values of date keys in tables of groups. A group with the text 2024-07 has rows of many days. For our own
// client, its value is always the first day of the month, so that tables can be joined; other clients get the
// smallest value among the rows.
#pragma once

#include <cstddef>
#include <optional>

#include "groups/levels.h"
#include "runtime/time/date_formats.h"
#include "runtime/time/intervals.h"

namespace zolt {

class PeriodStart {
 public:
  PeriodStart() = default;  // keeps all values
  // Detects the period, such as a month, that the texts of a key represent. There is none if texts represent
  // the values exactly.
  PeriodStart(const KeyColumn& key, DateKind kind);

  double Of(double value) const { return period ? StepIntervals(value, 0, *period) : value; }
  // Replaces `count` values that are `stride` bytes apart.
  void Replace(std::byte* values, std::size_t stride, std::size_t count) const;

 private:
  std::optional<QJIntervalDesc> period;
};

}  // namespace zolt
