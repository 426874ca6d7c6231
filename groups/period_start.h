// Values of date keys in tables of groups. A group with the text 2024-07 has rows of many days. For our own
// client, its value is always the first day of the month, so that tables can be joined; other clients get the
// smallest value among the rows.
//
// In tables for people, it is an ordinary date, and a year is a number such as 2024. With the format of the
// texts, day + 14 would show and group months, and year - 2000 would be a number of days.
#pragma once

#include <cstddef>
#include <optional>

#include "groups/levels.h"
#include "request/columns.h"
#include "runtime/time/intervals.h"

namespace zolt {

// Whether the keys of a new table are for people, rather than for requests that choose groups from it.
bool HasPlainKeys(const RequestContext& ccx);

class PeriodStart {
 public:
  PeriodStart() = default;  // keeps all values
  // Detects the period, such as a month, that the texts of a key represent. There is none if texts represent
  // the values exactly. `column` has the format of the texts.
  PeriodStart(const KeyColumn& key, const FormattedColumn& column, bool isPlain);

  const FormatRecord& Format() const { return format; }  // of the values
  double Of(double value) const;
  // Replaces `count` values that are `stride` bytes apart.
  void Replace(std::byte* values, std::size_t stride, std::size_t count) const;

 private:
  FormatRecord format;
  std::optional<QJIntervalDesc> period;
  bool isYear = false;  // values are numbers of years
};

}  // namespace zolt
