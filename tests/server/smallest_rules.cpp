#include "engines/rules/wire.h"
#include "host/api/missing.h"
#include "tests/server/smallest_requests.h"

namespace zolt {
namespace {

const SmallestRequests kRules{
    {action::arm, RawBytes(ARMParms{.itemName = U"x",
                                    .tranName = U"y",
                                    .maxNumItems = 2,
                                    .minSupport = kMissing,
                                    .maxSupport = kMissing,
                                    .ruleMaxConf = kMissing,
                                    .timeName = U"y",
                                    .sequMaxDuration = kMissing,
                                    .sequMaxWindow = kMissing,
                                    .sequMaxSupport = kMissing,
                                    .flags = ARMParms::kRules | ARMParms::kSequences})},
};

}  // namespace
}  // namespace zolt
