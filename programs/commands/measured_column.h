// A column of which rows that belong together make one value.
#pragma once

#include <cstdint>
#include <string>

#include "programs/commands/date_columns.h"

namespace zolt {

// As in price:mean. What stands behind another colon belongs to the name.
struct MeasuredColumn {
  explicit MeasuredColumn(const std::string& word, const char* usual = "sum");

  static std::string Statistics();  // mean, sum, ...

  std::string Word() const { return name + ':' + how; }
  // Dates have a largest value and a mean, but no sum.
  void Check(const DateColumns& dates) const;
  std::string Show(double value, const DateColumns& dates) const;

  std::string name, how;
  std::int32_t statistic;  // as clients know it
};

}  // namespace zolt
