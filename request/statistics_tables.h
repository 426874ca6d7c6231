// What the server tells about itself in the form of tables: the memory of the processes in
// kMemoryStatistics, the sizes of the tables in kTableStatistics.
#pragma once

#include <string_view>

#include "request/tables.h"
#include "tables/columns/row_layout.h"

namespace zolt {

RowLayout LayOutStatistics(const InstanceState& instance, std::string_view name);

// Collective.
SharedTable MakeStatisticsTable(RequestContext& ccx, std::string_view name);

}  // namespace zolt
