// Changes to the rows of a table, which others see all at once or not at all.
//
// An action makes a copy of a table, gives it other rows and publishes it. Blocks that stay as they are
// belong to both.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "request/request.h"
#include "tables/table.h"
#include "workers/pool.h"

namespace zolt {

// Serves one worker.
class BlockChanger {
 public:
  virtual ~BlockChanger() = default;
  // What becomes of a block. `next` is the block as it was: its rows or marks may be replaced, or both be
  // null when nothing is left of it.
  virtual Status Change(TableFile::Place& next) = 0;
  // What goes on from row to row, for changes that depend on the rows before.
  virtual std::string Kept() const { return {}; }
  virtual void GoOn(std::string_view /*kept*/) {}
};
using NewChanger = std::function<std::unique_ptr<BlockChanger>(Worker& worker)>;

// Gives `next`, a copy of the table of `work`, the blocks that workers make of its blocks: of all, or of
// those of its only partition. Not collective.
Status ChangeBlocks(WorkerPool& pool, const Work& work, const NewChanger& begin, ServerTable& next);
// The same for changes that need all rows in their order. Collective.
Status ChangeInOrder(RequestContext& ccx, const Work& work, const NewChanger& begin, ServerTable& next);

// Puts the copy into the place of the request's table. Collective.
Status PublishRows(RequestContext& ccx, const std::shared_ptr<ServerTable>& next);

}  // namespace zolt
