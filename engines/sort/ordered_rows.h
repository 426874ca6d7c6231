// Interface for rows in an order that spans all processes of a request, while each process stores its own
// rows.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "engines/sort/record_layout.h"
#include "request/request.h"

namespace zolt {

// Records of one process. Batches of several processes are merged by key or, without keys, by the ranges that
// OwnersInOrder returns.
struct RecordBatch {
  std::vector<char> records;
  std::string keys;
  std::vector<std::uint32_t> keyEnds;  // empty if there are no keys
};

// Consecutive rows of one process.
struct RowSequence {
  int owner;
  std::int64_t rows;
};

// Rows in an order that spans all processes of a request, while each process stores its own rows.
class OrderedRows {
 public:
  virtual ~OrderedRows() = default;

  std::int64_t Total() const { return total; }
  std::int64_t Here() const { return here; }  // in this process
  // Returns how many rows of this process are among the first `count` of all. Collective.
  virtual std::int64_t CountAmong(std::int64_t count) = 0;
  // Returns the owners of the rows from `begin` to `end` of all; empty if keys determine the order.
  virtual std::vector<RowSequence> OwnersInOrder(std::int64_t /*begin*/, std::int64_t /*end*/) const {
    return {};
  }
  // Reads rows of this process, by their position among these.
  virtual Status Read(std::int64_t begin, std::int64_t end, const RecordLayout& records,
                      RecordBatch& batch) = 0;
  // The number of rows to read at once; the same in all processes.
  std::int64_t WindowRows(std::size_t recordLength) const;

 protected:
  // `ofProcesses` has the number of rows of each process.
  void Join(const Communicator& processes, std::vector<std::int64_t> ofProcesses);

  std::vector<std::int64_t> counts;  // by process
  std::size_t windowBytes = std::size_t{4} << 20;
  std::size_t keyLength = 0;  // bytes added to each record for merging

 private:
  std::int64_t total = 0;
  std::int64_t here = 0;
};

// Orders rows as in the table. Rows after the first `most` may be omitted. `visible` must outlive `rows`.
// Collective.
Status FindTableOrder(RequestContext& ccx, const VisibleTable& visible, std::int64_t most,
                      std::unique_ptr<OrderedRows>& rows);

// Writes the records of rows `begin` to `end` to the client. With `compress`, long ones that are mostly
// padding are compressed as described in actions/rows/wire.h. Collective; returns the common status of all
// processes.
Status SendRows(RequestContext& ccx, OrderedRows& rows, std::int64_t begin, std::int64_t end,
                const RecordLayout& records, bool compress = false);

}  // namespace zolt
