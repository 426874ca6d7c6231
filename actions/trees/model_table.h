// Saves trees and forests in tables with a row for each node.
#pragma once

#include "engines/trees/tree_model.h"
#include "request/temporary.h"

namespace zolt {

enum class TreeModelKind { Tree, Forest };

// Collective; all processes must have the same trees.
Status SaveTrees(RequestContext& ccx, const Forest& forest, TreeModelKind kind, TemporaryTable& newTable);
// Loads trees from the second table of the request. Returns ZOLT_E_MODEL_TABLE_LAYOUT, with a message in the
// journal, if it contains none. Collective; all processes get the same trees.
Status LoadTrees(RequestContext& ccx, TreeModelKind kind, Forest& forest);

}  // namespace zolt
