// Copies tables of a grid to its replicas and keeps the copies up to date.
#pragma once

#include "request/request.h"

namespace zolt {

// Called after actions that may have changed tables: copies new states and drops outdated copies. Large
// tables are copied when they haven't changed for some seconds. Collective.
void UpdateReplicas(RequestContext& ccx);

// Drops copies that aren't needed any more, and starts copying the tables that had to wait. Called in the
// General, concurrently with requests.
void MaintainReplicas(InstanceState& instance);

}  // namespace zolt
