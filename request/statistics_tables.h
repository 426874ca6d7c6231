// Tables with statistics about the server: the memory of its processes in kMemoryStatistics, the sizes of
// tables in kTableStatistics.
#pragma once

#include <string_view>

#include "request/tables.h"
#include "tables/columns/row_layout.h"

namespace zolt {

// The columns of one of these tables.
RowLayout LayOutStatistics(const InstanceState& instance, std::string_view name);

// Creates one of these tables with its current values. Collective.
SharedTable MakeStatisticsTable(RequestContext& ccx, std::string_view name);

}  // namespace zolt
