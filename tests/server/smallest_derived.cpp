#include "actions/derived/wire.h"
#include "tests/server/smallest_requests.h"

namespace zolt {
namespace {

const SmallestRequests kDerived{
    {action::partitionTable, RawBytes(QJPLIM_PARTITION_PARMS{}), true},
    {action::deriveTable, RawBytes(QJPLIM_DERIVE_PARMS{}), true},
    {action::defineSchema, RawBytes(QJPLIM_SCHEMA_PARMS{}), true},
};

}  // namespace
}  // namespace zolt
