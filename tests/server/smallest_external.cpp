#include "actions/external/wire.h"
#include "tests/server/smallest_requests.h"

namespace zolt {
namespace {

const SmallestRequests kExternal{
    {action::executeExternal,
     RawBytes(QJPLIM_EXTERNAL_PARMS{.moduleChars = 8},
              std::array{U't', U'r', U'i', U'e', U'd', U'.', U's', U'o'}),
     true},
};

}  // namespace
}  // namespace zolt
