// Gives a table file to a grid that runs already, and that needn't reach the file: from another grid of as
// many processes. Each of them reads some of the blocks and sends their rows to the server process of its own
// rank.
#pragma once

#include <string>

#include "client/connection.h"
#include "host/api/cipher.h"
#include "host/api/grid.h"
#include "tables/saved/saved_file.h"

namespace zolt {

// Failures are thrown in all processes, as by a connection. Collective.
void HandOver(Communicator& grid, const ServerAddress& server, const SavedFile& file, const Secret& key,
              std::string_view table);

}  // namespace zolt
