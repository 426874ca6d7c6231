// Exchange of trees with clients: a record for each node, followed by its lists.
#pragma once

#include "engines/trees/tree_model.h"
#include "request/request.h"

namespace zolt {

// `packsTexts`: without padding.
void SendDTreeNodes(RequestContext& ccx, const TreeModel& tree, bool packsTexts);

// Reads `count` nodes from the client. AssembleTree validates them. Collective.
Status ReadDTreeNodes(RequestContext& ccx, std::int32_t count, TreeModel& tree);

}  // namespace zolt
