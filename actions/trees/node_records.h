// Trees as clients send and get them: a record for each node, with its lists behind it.
#pragma once

#include "engines/trees/tree_model.h"
#include "request/request.h"

namespace zolt {

void SendDTreeNodes(RequestContext& ccx, const TreeModel& tree);

// Takes so many nodes from the client. They may say anything: see CheckTrees. Collective.
Status ReadDTreeNodes(RequestContext& ccx, std::int32_t count, TreeModel& tree);

}  // namespace zolt
