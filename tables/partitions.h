// Partitioned tables: all rows with the same combination of formatted values in the partition-by columns are
// a partition. Each partition has blocks of its own, which are consecutive and sorted if the table has an
// order. Partitions are ordered by their keys.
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
#include "threads/pool.h"

namespace zolt {

// Maximum size of blocks that are created by changes: small enough for sharing and copying single blocks.
inline constexpr std::size_t kLargestBlock = std::size_t{8} << 20;

// The rows with one key.
struct Partition {
  std::string key;
  std::size_t firstBlock;
  std::size_t blockCount;
  std::int64_t rows;
};

// All partitions of a table that are in this process.
struct PartitionIndex {
  std::size_t keyLength = 0;
  std::vector<Partition> partitions;      // ordered by key
  std::shared_ptr<const RowOrder> order;  // of the rows in each partition

  // Null if there is no such partition. Keys are padded with blanks or truncated to their length.
  const Partition* Find(std::string_view key) const;
};

// Partitions and sorts the rows of a table by the columns that it names. The rows must be in an uncompressed
// file or in a view. In the order-by names "-" means descending and "+" ascending. After a failure the table
// has no rows, because the memory of the old rows is reused.
Status PartitionTable(ThreadPool& threads, ServerTable& table, const Locale& locale, Collation collation,
                      bool compress);
// The same with an existing order of columns at the same offsets.
Status PartitionTable(ThreadPool& threads, ServerTable& table, std::shared_ptr<const RowOrder> order,
                      bool compress);

// The rows of one partition, which are shared with `file`. Empty for null, for example if another process has
// the partition.
std::shared_ptr<TableFile> RowsOf(const Partition* partition, const TableFile& file);

}  // namespace zolt
