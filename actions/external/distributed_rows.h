// The visible rows, distributed over the threads of a module: each thread gets whole partitions, or a row
// range if the table isn't partitioned.
#pragma once

#include <chrono>
#include <vector>

#include "actions/external/narrow_rows.h"
#include "engines/external/row_supply.h"
#include "request/temporary.h"
#include "threads/pool.h"

namespace zolt {

class DistributedRows {
 public:
  explicit DistributedRows(const NarrowRows& itsForm) : form(itsForm) {}

  Status Distribute(RequestContext& ccx);

 private:
  friend class RowsForModuleThread;

  const NarrowRows& form;
  RowSource source;
  bool isPartitioned = false;
  std::vector<std::vector<RowChunk>> chunksByThread;
};

// Supplies one thread of a module with its rows, and adds the rows that it creates to the new table.
class RowsForModuleThread final : public ModuleRows {
 public:
  RowsForModuleThread(RequestContext& request, const DistributedRows& distributed, PoolThread& itsThread,
                      TableFile& itsTarget);

  Status Open(std::unique_ptr<RowSupply>& rows) override;
  Status Open(std::unique_ptr<PartitionSupply>& partitions) override;
  Status Add(std::span<const std::byte> rows) override { return target.AddBufToFile(rows); }

 private:
  class Rows;
  class Group;
  class Groups;

  Status CheckGoingOn();

  RequestContext& ccx;
  const DistributedRows& all;
  PoolThread& thread;
  TableFile& target;
  const std::vector<RowChunk>& ownChunks;
  std::chrono::steady_clock::time_point nextCheck{};
  Status failure;  // from then on nothing more is read
};

}  // namespace zolt
