#include "actions/networks/wire.h"
#include "tests/server/smallest_requests.h"

namespace zolt {
namespace {

const SmallestRequests kNetworks{
    {action::neural, RawBytes(ANNParms{.targetVarName = U"y",
                                       .neuralFlags = ANNParms::kTrain,
                                       .missing = 1,
                                       .lowerBound = -10,
                                       .upperBound = 10,
                                       .biasValue = 1,
                                       .seed = 1,
                                       .fConv = 1e-5,
                                       .gConv = 1e-5})},
};

}  // namespace
}  // namespace zolt
