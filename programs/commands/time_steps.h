// Time steps and date parts, written as in day:month.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "programs/commands/date_columns.h"
#include "runtime/time/intervals.h"

namespace zolt {

// A column with a suffix after the last colon, which may be empty. The colon belongs to the name if only the
// whole word is a column, such as units:sum in a saved result.
struct SuffixedColumn {
  SuffixedColumn(const std::string& word, const DateColumns& columns);

  std::string name, how;
};

std::string TimeStepNames();  // year, quarter, month, ...
// The time step for the server's name of an interval: month for MONTH. Others, such as MINUTE30, have no
// different name.
std::string TimeStepOf(std::string_view interval);

// Replaces a date part by the format that shows it, and completes formats with their default width:
// day:month, day:DATE. Throws if the column doesn't support it.
std::string WithFormat(const std::string& word, const DateColumns& dates);

// A time step such as month, week2 or SEMIMONTH: the server's name for it, and a format for its beginning.
struct TimeStep {
  Text name;
  QJIntervalDesc interval{};
  Text format;
};
// Throws if the column doesn't support the step.
TimeStep ReadStep(const SuffixedColumn& column, const DateColumns& dates);

// The interval of the periods that a format shows, such as weeks for WEEKV8. Without value for other formats.
std::optional<QJIntervalDesc> IntervalShownBy(const std::string& format, DateKind kind);

// Throws for dates, which can't be summed. `advice` is added to the message.
void CheckHasSum(const std::string& column, const DateColumns& dates, const std::string& advice = "");

}  // namespace zolt
