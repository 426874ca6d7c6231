// Trees that tell the values of a column from those of others, alone or as forests.
#pragma once

#include "request/request.h"

namespace zolt {

Status DecisionTree(RequestContext& ccx);
Status RandomForest(RequestContext& ccx);

}  // namespace zolt
