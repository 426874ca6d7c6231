// Saves trees and forests in tables with a row for each node.
#pragma once

#include "engines/trees/flat_forest.h"
#include "request/temporary.h"

namespace zolt {

enum class TreeModelKind { Tree, Forest };

// The length of a row grows by this for each level of the text column with most of them.
inline constexpr std::size_t kBytesOfLevel = 5 * sizeof(double);

// The forests of our own client are compressed, since they have five columns for each level of a text column,
// and most nodes use few of them. The General needs all trees, each other process those of ItemsOfProcess.
// Collective.
Status SaveTrees(RequestContext& ccx, const TreeDesign& design, std::span<const GrownTree> trees,
                 TreeModelKind kind, TemporaryTable& newTable);
// Fails like SaveTrees if a forest of our own client with so many trees like this one would be too large.
Status CheckForestSize(RequestContext& ccx, const TreeDesign& design, const GrownTree& tree,
                       std::int32_t trees);
// Load a tree or a forest from the second table of the request. Return ZOLT_E_MODEL_TABLE_LAYOUT, with a
// message in the journal, if it contains none. Collective; all processes get the same trees.
Status LoadTree(RequestContext& ccx, TreeModel& tree, FlatForest& forest);
// `outline` gets one tree with a root, which describes the target.
Status LoadForest(RequestContext& ccx, Forest& outline, FlatForest& forest);

}  // namespace zolt
