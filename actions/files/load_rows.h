// Reads a table file into the processes of a grid.
#pragma once

#include <string>

#include "host/api/cipher.h"
#include "host/api/folder.h"
#include "request/request.h"
#include "tables/saved/saved_file.h"
#include "tables/table.h"

namespace zolt {

// The same file in all processes, though somebody may replace it meanwhile. Collective.
Status OpenSavedFile(RequestContext& ccx, const Folder& folder, const std::string& name, SavedFile& file);

// Fills in the rows of a table that has the columns of the file. Those of a partition come to one process.
// Collective.
Status FillFromHadoop(RequestContext& ccx, const SavedFile& file, const Secret& key, bool compress,
                      ServerTable& table);

}  // namespace zolt
