// Files of a data node on this machine. Its service hands them over; where there is none they lie below
// directories that the server may read.
#pragma once

#include <string>
#include <vector>

#include "engines/hadoop/commands.h"
#include "host/api/folder.h"
#include "request/request.h"

namespace zolt {

// An empty descriptor for each file that can't be had. Fails with ZOLT_E_HDFS_UNREACHABLE, journaled, when
// the service gives none at all.
Status OpenFiles(RequestContext& ccx, const BlockLocations& locations, const std::vector<std::string>& names,
                 std::vector<Descriptor>& files);

}  // namespace zolt
