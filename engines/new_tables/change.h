// Changes to the rows of a table, which become visible atomically.
//
// An action copies a table, changes the rows of the copy and publishes it. Unchanged blocks are shared by
// both.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "request/request.h"
#include "tables/table.h"
#include "threads/pool.h"

namespace zolt {

// Changes the rows of a table, block by block. Each thread has its own changer.
class BlockChanger {
 public:
  virtual ~BlockChanger() = default;
  // `next` is the old block: its rows or marks may be replaced, or both set to null if nothing remains of it.
  virtual Status Change(TableFile::Place& next) = 0;
  // Saves the state that is carried from row to row, for changes that depend on previous rows, and restores
  // it in another process.
  virtual std::string SaveState() const { return {}; }
  virtual void RestoreState(std::string_view /*state*/) {}
};
using NewChanger = std::function<std::unique_ptr<BlockChanger>(PoolThread& thread)>;

// Applies changes in parallel to the blocks of `visible`, or of its only partition, and stores the result in
// `next`, a copy of its table. Not collective.
Status ChangeBlocks(ThreadPool& pool, const VisibleTable& visible, const NewChanger& begin,
                    ServerTable& next);
// The same for changes that need all rows in order. Collective.
Status ChangeInOrder(RequestContext& ccx, const VisibleTable& visible, const NewChanger& begin,
                     ServerTable& next);

// Replaces the request's table with the copy. Collective.
Status PublishRows(RequestContext& ccx, const std::shared_ptr<ServerTable>& next);

}  // namespace zolt
