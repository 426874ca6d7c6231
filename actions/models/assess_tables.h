// Result tables of an assessment: lift, and classification measures for each cutoff.
#pragma once

#include "engines/models/assessment.h"
#include "results/table_reply.h"

namespace zolt {

// Temporary tables on the server only contain the first event. Collective.
Status MakeAssessTables(RequestContext& ccx, const Assessment& of, TableReply& result);

}  // namespace zolt
