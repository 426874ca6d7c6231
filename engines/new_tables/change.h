// Changes to the rows of a table, which others see all at once or not at all.
//
// An action makes a copy of a table, gives it other rows and publishes it. Blocks that stay as they are
// belong to both.
#pragma once

#include <functional>
#include <memory>

#include "request/request.h"
#include "tables/table.h"
#include "workers/pool.h"

namespace zolt {

// What becomes of a block. `next` is the block as it was: its rows or marks may be replaced, or both be null
// when nothing is left of it. Serves one worker.
using ChangeBlock = std::function<Status(TableFile::Place& next)>;

// Gives `next`, a copy of the table of `work`, the blocks that workers make of its blocks: of all, or of
// those of its only partition. A single worker takes them in their order. Not collective.
Status ChangeBlocks(WorkerPool& pool, const Work& work,
                    const std::function<ChangeBlock(Worker& worker)>& begin, ServerTable& next,
                    std::size_t workers);

// Puts the copy into the place of the request's table. Collective.
Status PublishRows(RequestContext& ccx, const std::shared_ptr<ServerTable>& next);

}  // namespace zolt
