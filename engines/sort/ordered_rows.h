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

// Some rows of one process. Those of several follow each other by their keys, or the processes take turns.
struct RecordBatch {
  std::vector<char> records;
  std::string keys;
  std::vector<std::uint32_t> keyEnds;  // none: there are no keys
};

// Rows of one process that follow each other.
struct Turn {
  int owner;
  std::int64_t rows;
};

class OrderedRows {
 public:
  virtual ~OrderedRows() = default;

  std::int64_t Total() const { return total; }
  std::int64_t Here() const { return here; }  // in this process
  // How many of this process's rows are among the first `count` of all. Collective.
  virtual std::int64_t CountAmong(std::int64_t count) = 0;
  // Whose rows come from one place to another of all; nothing where keys tell it.
  virtual std::vector<Turn> Turns(std::int64_t /*begin*/, std::int64_t /*end*/) const { return {}; }
  // This process's rows from one place to another.
  virtual Status Read(std::int64_t begin, std::int64_t end, const RecordLayout& records,
                      RecordBatch& batch) = 0;
  // How many of them are worth reading at once; the same in all processes.
  std::int64_t WindowRows(std::size_t recordLength) const;

 protected:
  // How many rows each process has.
  void Join(const Communicator& processes, std::vector<std::int64_t> ofProcesses);

  std::vector<std::int64_t> counts;  // these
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
