// Rows that a request sees, in an order over all its processes, of which each keeps its own rows.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "engines/sort/record_layout.h"
#include "request/request.h"

namespace zolt {

// Some rows of one process. Those of several follow each other by their keys, rows with the same key in the
// order of the processes.
struct RecordBatch {
  std::vector<char> records;
  std::string keys;
  std::vector<std::uint32_t> keyEnds;  // none: all keys are the same
};

class OrderedRows {
 public:
  virtual ~OrderedRows() = default;

  std::int64_t Total() const { return total; }
  std::int64_t Here() const { return here; }  // in this process
  // How many of this process's rows are among the first `count` of all. Collective.
  virtual std::int64_t CountAmong(std::int64_t count) = 0;
  // This process's rows from one place to another.
  virtual Status Read(std::int64_t begin, std::int64_t end, const RecordLayout& records,
                      RecordBatch& batch) = 0;
  // How many of them are worth reading at once; the same in all processes.
  std::int64_t WindowRows(std::size_t recordLength) const;

 protected:
  // Tells the others how many rows this process has. Collective.
  void Join(Communicator& processes, std::int64_t mine);

  std::vector<std::int64_t> counts;  // of rows, by process
  std::size_t windowBytes = std::size_t{4} << 20;
  std::size_t keyLength = 0;  // of what each record brings along to find its place

 private:
  std::int64_t total = 0;
  std::int64_t here = 0;
};

// The order of the table. Rows behind the first `most` may be left out. `work` must outlive `rows`.
// Collective.
Status FindTableOrder(RequestContext& ccx, const Work& work, std::int64_t most,
                      std::unique_ptr<OrderedRows>& rows);

// Writes the records of the rows from `begin` to `end` to the client. Collective; the status is that of all
// processes.
Status SendRows(RequestContext& ccx, OrderedRows& rows, std::int64_t begin, std::int64_t end,
                const RecordLayout& records);

}  // namespace zolt
