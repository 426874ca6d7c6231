// Results of forecasts: result tables for each series, or server tables for all groups.
#pragma once

#include <vector>

#include "actions/stats/forecast_question.h"
#include "groups/scan_groups.h"
#include "results/answer.h"

namespace zolt {

std::vector<QJTable> ForecastTables(const RequestContext& ccx, const ForecastQuestion& question,
                                    const Calendar& calendar, const GroupFuture& future);

using FutureByGroup = Groups<PartPerGroup<GroupFuture>>;

// Makes server tables of the predictions, preceded by one of the information if the client wants it.
// Collective.
Status KeepForecasts(RequestContext& ccx, const ForecastQuestion& question, const Calendar& calendar,
                     const GroupBy& groupBy, const FutureByGroup& futures, TableAnswer& answer);

}  // namespace zolt
