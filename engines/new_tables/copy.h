// Makes a new table of the rows of another one, as far as a request sees them: copies of them, or what else
// becomes of each, in their order.
#pragma once

#include <cstddef>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "request/request.h"
#include "scan/row_reader.h"
#include "tables/columns/row_layout.h"
#include "tables/columns/row_map.h"
#include "tables/table.h"
#include "workers/pool.h"

namespace zolt {

// What rows take, in bytes.
struct TableSize {
  std::int64_t plain = 0;
  std::int64_t compressed = 0;  // 0: nobody knows
};

// The columns that are kept in rows, class columns as such. A request that may not see all of them gets no
// copy.
Status LayOutCopy(RequestContext& ccx, const Work& work, RowLayout& layout);

// `target` has the columns of such a layout and no rows, and gets the partitions of its source. Each process
// copies what it holds; `copied` tells how much that was, and how much it is or was or would be when
// compressed. Collective.
Status CopyRows(RequestContext& ccx, const Work& work, ServerTable& target, TableSize& copied);

// The same for some columns, or with their places changed. A table that says by which columns it is
// partitioned gets the partitions of its source.
Status CopyRows(RequestContext& ccx, const Work& work, ServerTable& target, const RowMap& map);

// Rows of a new table, as many as are made of some others.
class NewRows {
 public:
  explicit NewRows(const TableFile& file) : rowLength(file.RowLength()), limit(file.Limit()) {}

  // Makes room for some more. What `first` pointed to before is gone.
  Status Add(std::size_t count, std::byte*& first);
  // Takes some of the last ones back.
  void Drop(std::size_t count) { used -= count * rowLength; }
  std::span<const std::byte> Bytes() const { return {memory.data(), used}; }
  void Clear() { used = 0; }

 private:
  const std::size_t rowLength;
  const MemoryLimit limit;
  RowMemory memory;
  std::size_t used = 0;
};

// Serves one worker.
class RowMaker {
 public:
  virtual ~RowMaker() = default;
  // Rows begin that stand together, see Together.
  virtual Status Begin(const RowSource&, const Share&) { return {}; }
  virtual Status Make(const SelectedRows& rows, NewRows& made) = 0;
  // What it takes to go on where rows that stand together lie in several processes.
  virtual std::string Kept() const { return {}; }
  virtual void GoOn(std::string_view /*kept*/) {}
};

// Which rows one maker gets in their order, because they depend on each other. Where these are all rows each
// process takes its turn.
enum class Together { Some, Partition, All };

// Fills a table with what is made of the rows of `work`. A table that says by which columns it is
// partitioned gets the partitions of its source, whose rows must keep their values in these columns.
// Collective.
Status MakeRows(RequestContext& ccx, const Work& work, ServerTable& target,
                const std::function<std::unique_ptr<RowMaker>(Worker& worker)>& newMaker,
                Together together = Together::Some);

// Puts the rows of any table that this process holds behind those of a file. Not collective.
Status CollectRows(RequestContext& ccx, const Work& work, const RowMap& map, TableFile& target);

}  // namespace zolt
