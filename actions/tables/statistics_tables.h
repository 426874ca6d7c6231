// What the server tells about itself in the form of tables.
#pragma once

#include <string_view>

#include "threads/tables.h"

namespace zolt {

// The memory of the processes for kMemoryStatistics, the sizes of the tables for kTableStatistics; null for
// any other name. Collective.
SharedTable MakeStatisticsTable(RequestContext& ccx, std::string_view name);

}  // namespace zolt
