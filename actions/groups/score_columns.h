// Scores of groups in client requests.
#pragma once

#include <initializer_list>

#include "groups/group_scores.h"
#include "request/columns.h"

namespace zolt {

// Finds a numeric column by its name; an empty name means none. `notNumeric` is the status for text columns.
Status FindScoreColumn(RequestContext& ccx, TextView name, Status notNumeric,
                       std::optional<ValueLocation>& column);

// Selects the first of the `known` statistics that the client's flags contain, or the default for 0. Returns
// ZOLT_E_UNKNOWN_STATISTIC if there is none.
Status ChooseStatistic(std::initializer_list<ScoreRule::Statistic> known, std::int32_t flags,
                       std::int32_t& statistic);

}  // namespace zolt
