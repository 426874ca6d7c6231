// The periods of a column as the steps of an axis: rows whose times have the same formatted text are in one.
#pragma once

#include <memory>
#include <vector>

#include "groups/axis.h"
#include "request/columns.h"

namespace zolt {

struct FoundPeriods {
  std::shared_ptr<const Axis> axis;  // null without a row that has a time
  std::vector<double> times;         // the smallest of each period, in their order
};

// Fails with ZOLT_E_INVALID_OPTION for a format whose texts come again, such as those of weekdays.
// Collective.
Status FindPeriods(RequestContext& ccx, const Work& work, const FormattedColumn& column, FoundPeriods& found);

}  // namespace zolt
