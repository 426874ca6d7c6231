#include "actions/transform/wire.h"
#include "tests/server/smallest_requests.h"

namespace zolt {
namespace {

const SmallestRequests kTransform{
    {action::transform, RawBytes(TransRequestParms{}, std::int32_t{0})},
};

}  // namespace
}  // namespace zolt
