// The visible rows, distributed over the threads of a module: each thread gets whole partitions, or a row
// range if the table isn't partitioned.
#pragma once

#include <chrono>
#include <vector>

#include "actions/external/narrow_rows.h"
#include "engines/external/row_supply.h"
#include "request/temporary.h"
#include "workers/pool.h"

namespace zolt {

class DealtRows {
 public:
  explicit DealtRows(const NarrowRows& itsForm) : form(itsForm) {}

  Status Deal(RequestContext& ccx);

 private:
  friend class WorkerRows;

  const NarrowRows& form;
  RowSource source;
  bool isPartitioned = false;
  std::vector<std::vector<Share>> ofThreads;
};

class WorkerRows final : public ThreadRows {
 public:
  WorkerRows(RequestContext& request, const DealtRows& dealt, Worker& itsThread, TableFile& itsTarget);

  Status Open(std::unique_ptr<RowSupply>& rows) override;
  Status Open(std::unique_ptr<PartitionSupply>& partitions) override;
  Status Add(std::span<const std::byte> rows) override { return target.AddBufToFile(rows); }

 private:
  class Rows;
  class Group;
  class Groups;

  Status CheckGoingOn();

  RequestContext& ccx;
  const DealtRows& all;
  Worker& thread;
  TableFile& target;
  const std::vector<Share>& mine;
  std::chrono::steady_clock::time_point nextLook{};
  Status failure;  // from then on nothing more is read
};

}  // namespace zolt
