// Results of forecasts: result tables for each series, or server tables for all groups.
#pragma once

#include <vector>

#include "actions/stats/forecast_query.h"
#include "groups/scan_groups.h"
#include "results/table_reply.h"

namespace zolt {

std::vector<QJTable> ForecastTables(const RequestContext& ccx, const ForecastQuery& query,
                                    const Calendar& calendar, const GroupForecasts& groupForecasts);

using ForecastsByGroup = Groups<StatePerGroup<GroupForecasts>>;

// Makes server tables of the predictions, preceded by one of the information if the client wants it.
// Collective.
Status StoreForecasts(RequestContext& ccx, const ForecastQuery& query, const Calendar& calendar,
                      const GroupBy& groupBy, const ForecastsByGroup& forecastsByGroup, TableReply& result);

}  // namespace zolt
