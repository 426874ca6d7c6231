// An axis whose steps are the periods of a formatted column: times with the same text are in one period.
#pragma once

#include <memory>
#include <vector>

#include "groups/axis.h"
#include "request/columns.h"

namespace zolt {

// The periods of a column.
struct PeriodList {
  std::shared_ptr<const Axis> axis;  // null if no row has a time
  std::vector<double> times;         // smallest time of each period, in ascending order
};

// Fails with ZOLT_E_INVALID_OPTION if texts of the format recur, such as weekdays. Collective.
Status FindPeriods(RequestContext& ccx, const VisibleTable& visible, const FormattedColumn& column,
                   PeriodList& found);

}  // namespace zolt
