// What clients get of an assessment: tables of lifts, and of how well each cut-off divides the rows.
#pragma once

#include "engines/models/assessment.h"
#include "results/answer.h"

namespace zolt {

// Those that stay here tell of the first event alone. Collective.
Status MakeAssessTables(RequestContext& ccx, const Assessment& of, TableAnswer& answer);

}  // namespace zolt
