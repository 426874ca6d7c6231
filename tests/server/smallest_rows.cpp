#include "actions/rows/wire.h"
#include "tests/server/smallest_requests.h"

namespace zolt {
namespace {

const SmallestRequests kRows{
    {action::fetchRows, RawBytes(QJPLIM_FETCH_PARMS{.to = 9})},
    {action::fetchRowsOBY, RawBytes(QJPLIM_FETCH_PARMS{.from = 1})},
    // One column and one result, but no records.
    {action::streamScore, RawBytes(std::array{1, 2}, U'x', U'\0', std::array{1, 0, 8, 1, 2}, U'z', U'\0',
                                   std::int32_t{4}, std::array{U'z', U'=', U'x', U';'}, std::int32_t{0})},
    {action::addSortOrder, RawBytes(QJPLIM_SORT_PARMS{.nameCount = 1, .nameChars = 2}, U'x', U'\0', '\0'),
     false, 1},
    {action::sortOrderInfo},
    {action::score, RawBytes(QJPLIM_SCORE_PARMS{.programChars = 4}, std::array{U'z', U'=', U'x', U';'})},
};

}  // namespace
}  // namespace zolt
