#include "actions/models/wire.h"
#include "host/api/missing.h"
#include "tests/server/smallest_requests.h"

namespace zolt {
namespace {

const SmallestRequests kModels{
    {action::pSpline, RawBytes(QJPLIM_PSPLINE_PARMS{.splines = 2})},
    {action::optimize, RawBytes(QJPLIM_OPTIMIZE_PARMS{.optimizeFlags = QJPLIM_OPTIMIZE_PARMS::kEmptyIsFine,
                                                      .maximumIterations = kMissing,
                                                      .maximumFunctionCalls = kMissing,
                                                      .gradientTolerance = kMissing,
                                                      .programLength = 14},
                                std::array{U'_', U'o', U'b', U'j', U'f', U'n', U'c', U'_', U'=', U'-', U'm',
                                           U'*', U'm', U';'})},
    {action::assess, RawBytes(QJPLIM_ASSESS_PARMS{.yVarName = U"y"})},
    {action::fitModel, RawBytes(QJPLIM_FITMODEL_PARMS{.effectCount = 1, .responseVar = U"y"},
                                QJPLIM_EFFECT_PARMS{.varCount = 1}, std::int32_t{2}, std::int32_t{0})},
};

}  // namespace
}  // namespace zolt
