#include "actions/rules/wire.h"
#include "host/api/missing.h"
#include "tests/server/smallest_requests.h"

namespace zolt {
namespace {

const SmallestRequests kRules{
    {action::arm,
     Says(ARMParms{.itemName = U"x", .tranName = U"y", .minSupport = kMissing, .maxSupport = kMissing})},
};

}  // namespace
}  // namespace zolt
