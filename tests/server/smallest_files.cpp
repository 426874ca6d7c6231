#include "actions/files/wire.h"
#include "tests/server/smallest_requests.h"

namespace zolt {
namespace {

const SmallestRequests kFiles{
    {action::saveTable, RawBytes(QJPLIM_SAVE_PARMS{.path = U"t", .replace = 1, .fullPath = 1}, FileKeyHead{}),
     true},
    {action::exportTable, RawBytes(std::int32_t{0}, std::int32_t{0}), true},
};

}  // namespace
}  // namespace zolt
