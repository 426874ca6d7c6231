#include "actions/derived/wire.h"
#include "tests/server/smallest_requests.h"

namespace zolt {
namespace {

const SmallestRequests kDerived{
    {action::partitionTable, Says(QJPLIM_PARTITION_PARMS{}), true},
    {action::deriveTable, Says(QJPLIM_DERIVE_PARMS{}), true},
    {action::defineSchema, Says(QJPLIM_SCHEMA_PARMS{}), true},
};

}  // namespace
}  // namespace zolt
