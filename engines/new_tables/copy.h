// Creates a table from the rows of another one, as far as a request sees them: copies, or rows derived from
// each, in the same order.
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
#include "threads/pool.h"

namespace zolt {

// The size of rows in bytes.
struct TableSize {
  std::int64_t plain = 0;
  std::int64_t compressed = 0;  // 0: unknown
};

// Lays out the stored columns; class columns remain class columns. Fails if the request may not see all of
// them.
Status LayOutCopy(RequestContext& ccx, const VisibleTable& visible, RowLayout& layout);

// `target` has the columns of such a layout and no rows, and gets the partitions of its source. Each process
// copies its own rows. `copied` returns the size of the rows, and their size when compressed, even if they
// aren't. Collective.
Status CopyRows(RequestContext& ccx, const VisibleTable& visible, ServerTable& target, TableSize& copied);

// The same for some columns, or with other offsets. The partitions of the source are kept if `target` names
// the columns that it is partitioned by.
Status CopyRows(RequestContext& ccx, const VisibleTable& visible, ServerTable& target, const RowMap& map);

// A buffer for new rows.
class NewRows {
 public:
  explicit NewRows(const TableFile& file) : rowLength(file.RowLength()), limit(file.Limit()) {}

  // Appends space for `count` rows. Invalidates earlier pointers.
  Status Add(std::size_t count, std::byte*& first);
  // Removes the last `count` rows.
  void Drop(std::size_t count) { used -= count * rowLength; }
  std::span<const std::byte> Bytes() const { return {memory.data(), used}; }
  void Clear() { used = 0; }

 private:
  const std::size_t rowLength;
  const MemoryLimit limit;
  RowMemory memory;
  std::size_t used = 0;
};

// Creates new rows from those of a source. Not thread-safe.
class RowMaker {
 public:
  virtual ~RowMaker() = default;
  // Called before each group of rows that depend on each other, see RowDependency.
  virtual Status Begin(const RowSource&, const RowChunk&) { return {}; }
  virtual Status Make(const SelectedRows& rows, NewRows& made) = 0;
  // Saves and restores the state if rows that belong together are on several processes.
  virtual std::string SaveState() const { return {}; }
  virtual void RestoreState(std::string_view /*state*/) {}
};

// Which rows depend on each other, so that a single RowMaker must get them in order: those of a partition, or
// all. With All, processes take turns.
enum class RowDependency { None, Partition, All };

// How many rows are made from each. If none is left out, memory for all new rows is reserved first: otherwise
// several large requests at the same time could all run out of it.
enum class RowYield { Any, AtLeastOne };

// Fills a table with rows made from those of `visible`. If it names the columns that it is partitioned by, it
// gets the partitions of its source, whose rows must keep their values in these columns. Collective.
Status MakeRows(RequestContext& ccx, const VisibleTable& visible, ServerTable& target,
                const std::function<std::unique_ptr<RowMaker>(PoolThread& thread)>& newMaker,
                RowDependency dependency = RowDependency::None, RowYield yield = RowYield::Any);

// Appends the rows of this process of any table to a file. Not collective.
Status CollectRows(RequestContext& ccx, const VisibleTable& visible, const RowMap& map, TableFile& target);

}  // namespace zolt
