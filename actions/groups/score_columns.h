// What clients score groups by.
#pragma once

#include <initializer_list>

#include "groups/group_scores.h"
#include "request/columns.h"

namespace zolt {

// Finds a numeric column by its name; an empty name stands for none. `notNumeric` is what a text fails with.
Status FindScoreColumn(RequestContext& ccx, TextView name, Status notNumeric,
                       std::optional<ValuePlace>& column);

// The first of the statistics that the flags of a client name, the usual one for 0. Fails with
// ZOLT_E_UNKNOWN_STATISTIC when there is none among them.
Status ChooseStatistic(std::initializer_list<ScoreRule::Statistic> known, std::int32_t flags,
                       std::int32_t& statistic);

}  // namespace zolt
