#include "actions/groups/wire.h"
#include "tests/server/smallest_requests.h"

namespace zolt {
namespace {

const SmallestRequests kGroups{
    {action::groupBy, Says(QJPLIM_GROUPBY_PARMS{.varNameCount = 1, .varNameChars = 2}, U'x', U'\0')},
    {action::topK, Says(QJPLIM_TOPK_PARMS{.k1 = 2, .k2 = 2})},
    {action::distinctCount, Says(QJPLIM_DISTINCT_COUNT_PARMS{})},
    {action::aggregate, Says(AggregateParms{})},
    {action::partDistinct, Says(QJPLIM_PART_DISTINCT_PARMS{}), false, 0, true},
};

}  // namespace
}  // namespace zolt
