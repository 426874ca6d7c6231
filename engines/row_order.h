// Rows that a request sees, in an order over all its processes, read a window at a time.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "engines/row_records.h"
#include "request/request.h"
#include "workers/pool.h"

namespace zolt {

// What one process knows of a window.
struct RecordBatch {
  std::vector<std::uint32_t> places;  // in the window, ascending
  std::vector<char> records;
};

class RowOrder {
 public:
  virtual ~RowOrder() = default;
  virtual std::int64_t Total() const = 0;  // in all processes
  // Those of the rows from `begin` to `end` that this process holds.
  virtual Status Read(WorkerPool& pool, std::int64_t begin, std::int64_t end, const RecordLayout& records,
                      RecordBatch& batch) = 0;
};

// The order of the table. Rows behind the first `most` may be left out. Collective.
Status FindTableOrder(RequestContext& ccx, std::int64_t most, std::unique_ptr<RowOrder>& order);

// Writes the records of a window to the client. Collective; the status is that of all processes.
Status SendRows(RequestContext& ccx, RowOrder& order, std::int64_t begin, std::int64_t end,
                const RecordLayout& records);

}  // namespace zolt
