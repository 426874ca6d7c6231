// Ordered processing of rows that are distributed over several processes, if each row depends on all before
// it.
#pragma once

#include <cstddef>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "request/request.h"
#include "tables/file.h"
#include "threads/pool.h"

namespace zolt {

// Gets the blocks of this process in row order.
class OrderedBlockProcessor {
 public:
  virtual ~OrderedBlockProcessor() = default;
  virtual Status Process(std::size_t block) = 0;
  // Saves the state that is carried from row to row, and restores it in another process.
  virtual std::string SaveState() const = 0;
  virtual void RestoreState(std::string_view state) = 0;
};

// Processes all rows in table order: one thread of each process continues when the process with the previous
// rows is done. Collective.
Status ProcessInRowOrder(
    RequestContext& ccx, const TableFile& file,
    const std::function<Status(PoolThread& thread, std::unique_ptr<OrderedBlockProcessor>& processor)>&
        begin);

}  // namespace zolt
