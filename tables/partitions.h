// Tables whose rows are grouped by the texts of some of their columns. All rows of one combination are a
// partition: they lie in blocks of their own, one after the other, in the order that the table may have.
// Blocks of partitions follow each other in the order of the keys.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "tables/partition_keys.h"
#include "tables/row_order.h"
#include "tables/table.h"
#include "workers/pool.h"

namespace zolt {

// Bytes of the blocks that changes make: small enough to be shared and copied one by one.
inline constexpr std::size_t kLargestBlock = std::size_t{8} << 20;

struct Partition {
  std::string key;
  std::size_t firstBlock;
  std::size_t blockCount;
  std::int64_t rows;
};

struct PartitionIndex {
  std::size_t keyLength = 0;
  std::vector<Partition> partitions;      // in the order of their keys
  std::shared_ptr<const RowOrder> order;  // of the rows in each of them

  // Null for a key that no row has. Keys are filled up with blanks or cut to their length.
  const Partition* Find(std::string_view key) const;
};

// Groups and orders the rows of a table that says by which columns, and has them in a plain file or those of
// a view. In front of a name in the order "-" means descending and "+" ascending. After a failure the table
// has no rows: the memory of the old ones goes to the new ones.
Status PartitionTable(WorkerPool& workers, ServerTable& table, const Locale& locale, Collation collation,
                      bool compress);
// In an order that there is already, of columns at the same places.
Status PartitionTable(WorkerPool& workers, ServerTable& table, std::shared_ptr<const RowOrder> order,
                      bool compress);

// Shares the rows of one partition; there are none without it, as where another process has it.
std::shared_ptr<TableFile> RowsOf(const Partition* partition, const TableFile& file);

}  // namespace zolt
