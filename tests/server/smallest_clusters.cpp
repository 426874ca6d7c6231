#include "engines/clusters/wire.h"
#include "tests/server/smallest_requests.h"

namespace zolt {
namespace {

const SmallestRequests kClusters{
    {action::cluster,
     RawBytes(ClusterParms{.varNamesLength = 4, .initType = 3}, std::array<QJChar, 4>{U'x', 0, U'y', 0})},
};

}  // namespace
}  // namespace zolt
