// Rows of which each depends on all before it, where several processes have some of them.
#pragma once

#include <cstddef>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "request/request.h"
#include "tables/file.h"
#include "workers/pool.h"

namespace zolt {

// Goes through the blocks of this process, one after the other.
class BlockWalker {
 public:
  virtual ~BlockWalker() = default;
  virtual Status Take(std::size_t block) = 0;
  // What goes on from row to row, and how to take it over from another process.
  virtual std::string Kept() const = 0;
  virtual void GoOn(std::string_view kept) = 0;
};

// One worker of each process walks on when others have done with the rows before. Collective.
Status WalkInTurns(RequestContext& ccx, const TableFile& file,
                   const std::function<Status(Worker& worker, std::unique_ptr<BlockWalker>& walker)>& begin);

}  // namespace zolt
