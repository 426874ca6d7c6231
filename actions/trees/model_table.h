// Trees and forests that the server keeps as tables, with a row for each node.
#pragma once

#include "engines/trees/tree_model.h"
#include "request/temporary.h"

namespace zolt {

enum class Kept { Tree, Forest };

// Collective; all processes have the same trees.
Status SaveTrees(RequestContext& ccx, const Forest& forest, Kept kind, TemporaryTable& made);
// From the second table of the request. Fails with ZOLT_E_MODEL_TABLE_LAYOUT, journaled, for a table that has
// none. Collective; all processes get the same trees.
Status LoadTrees(RequestContext& ccx, Kept kind, Forest& forest);

}  // namespace zolt
