// Detects periods of which a table only has a part, such as the week of its last rows.
#pragma once

#include <vector>

namespace zolt {

struct PeriodCoverage {
  double rows;  // their number
  double rest;  // the time without rows at the outer end of the period
};

enum class OuterPeriod { First, Last };

// Whether the first or last period seems incomplete: its rows begin much later, or end much earlier, than
// those of the other periods. `length` is that of a period.
bool SeemsIncomplete(OuterPeriod which, const PeriodCoverage& period,
                     const std::vector<PeriodCoverage>& others, double length);

}  // namespace zolt
