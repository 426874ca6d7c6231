#include "actions/texts/wire.h"
#include "tests/server/smallest_requests.h"

namespace zolt {
namespace {

const SmallestRequests kTexts{
    {action::txtParse,
     RawBytes(TxtParseParms{.textVarName = U"kind", .documentVarName = U"x", .reduceFreq = 1}),
     true},  // returns the name of the table that it creates
};

}  // namespace
}  // namespace zolt
