#pragma once

#include "engines/models/design.h"
#include "request/request.h"

namespace zolt {

// For models of binary events. Finds the two levels of the response. The event is the first one, or the last
// if `isLastEvent`. From then on all readers of the design return 1 for it and 0 for the other. Fails with
// ZOLT_E_MODEL_RESPONSE_LEVELS, with a message in the journal, if there are more levels. Collective.
Status FindResponseLevels(RequestContext& ccx, const FormattedColumn& response, bool isLastEvent,
                          ModelDesign& design);

}  // namespace zolt
