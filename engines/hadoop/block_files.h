// Opens block files of a data node on this machine. A service of the data node passes them on; without one
// they are searched in directories that the server can read.
#pragma once

#include <string>
#include <vector>

#include "engines/hadoop/commands.h"
#include "host/api/folder.h"
#include "request/request.h"

namespace zolt {

// Returns an empty descriptor for each file that can't be opened. Fails with ZOLT_E_HDFS_UNREACHABLE if the
// service is unavailable, with a message in the journal.
Status OpenFiles(RequestContext& ccx, const BlockLocations& locations, const std::vector<std::string>& names,
                 std::vector<Descriptor>& files);

}  // namespace zolt
