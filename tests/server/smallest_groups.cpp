#include "actions/groups/wire.h"
#include "tests/server/smallest_requests.h"

namespace zolt {
namespace {

const SmallestRequests kGroups{
    {action::groupBy, RawBytes(QJPLIM_GROUPBY_PARMS{.varNameCount = 1, .varNameChars = 2}, U'x', U'\0')},
    {action::topK, RawBytes(QJPLIM_TOPK_PARMS{.k1 = 2, .k2 = 2})},
    {action::distinctCount, RawBytes(QJPLIM_DISTINCT_COUNT_PARMS{})},
    {action::aggregate, RawBytes(AggregateParms{})},
    {action::partDistinct, RawBytes(QJPLIM_PART_DISTINCT_PARMS{}), false, 0, true},
};

}  // namespace
}  // namespace zolt
