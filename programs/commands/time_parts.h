// Years, months, hours and the like: all commands are asked for them in the same words, as in day:month, and
// show them in the same way.
#pragma once

#include <string>
#include <string_view>

#include "programs/commands/date_columns.h"
#include "runtime/time/intervals.h"

namespace zolt {

// A column and how it is taken. Without a colon there is no such word.
struct TakenColumn {
  explicit TakenColumn(const std::string& word)
      : name(word.substr(0, word.rfind(':'))),
        how(word.size() > name.size() ? word.substr(name.size() + 1) : std::string()) {}

  std::string name, how;
};

std::string TimeWords();  // year, quarter, month, ...

// day:month with the format that shows months, and day:DATE. with the width that the format needs; others as
// they are. Throws for what the column doesn't have.
std::string WithFormat(const std::string& word, const DateColumns& dates);

// Steps of time for a column, such as month, week2 or SEMIMONTH: how the server calls them, and a format that
// names each of them by its beginning. Throws for steps that the column doesn't have.
struct TimeStep {
  Text name;
  QJIntervalDesc interval{};
  Text format;
};
TimeStep ReadStep(const TakenColumn& column, const DateColumns& dates);

// For commands that add values up, also where people don't say how. Throws for dates and texts.
void CheckHasSum(const std::string& column, const DateColumns& dates);

}  // namespace zolt
