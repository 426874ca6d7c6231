#include "actions/trees/wire.h"
#include "tests/server/smallest_requests.h"

namespace zolt {
namespace {

const SmallestRequests kTrees{
    {action::decisionTree,
     RawBytes(QJPLIM_DTREE_PARMS{.targetVarName = U"y", .treeFlag = QJPLIM_DTREE_PARMS::kGrow})},
    {action::randomForest,
     RawBytes(QJPLIM_DTREE_PARMS{.targetVarName = U"y"},
              RandomForestOptions{.flags = RandomForestOptions::kTreeInfo, .nTree = 3, .seed = 1})},
};

}  // namespace
}  // namespace zolt
