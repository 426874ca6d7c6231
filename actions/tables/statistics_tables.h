// Tables about the server itself, which exist for the one request that names them.
#pragma once

#include <string_view>

#include "threads/tables.h"

namespace zolt {

// The memory of the processes for "_T_ZOLTMEMORY", the sizes of the tables for "_T_TABLEMEMORY"; null for any
// other name. Collective.
SharedTable MakeStatisticsTable(RequestContext& ccx, std::string_view name);

}  // namespace zolt
