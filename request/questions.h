// Questions that take little more than a pass over the rows, leave nothing behind and show no order of rows.
#pragma once

#include <algorithm>
#include <cstdint>

#include "request/action_codes.h"

namespace zolt {

inline bool IsSmallQuestion(std::int32_t action) {
  static constexpr std::int32_t kQuestions[] = {
      action::numRows,     action::columnInfo, action::summary,   action::frequency,
      action::correlation, action::histogram,  action::boxPlot,   action::percentiles,
      action::crossTab,    action::topK,       action::aggregate, action::distinctCount,
  };
  return std::ranges::count(kQuestions, action) > 0;
}

}  // namespace zolt
