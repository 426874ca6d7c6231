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

#include "host/api/export.h"
#include "host/api/formats.h"
#include "runtime/varlist/varlist.h"
#include "tables/row_order.h"
#include "tables/table.h"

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

// By which a table says that it is partitioned. Names that no column has are left out.
std::vector<const qjVar*> PartitionColumns(const ServerTable& table);

// Writes the keys of rows: the formatted values of these columns, each in a field of its format's width.
class PartitionKey {
 public:
  explicit PartitionKey(const ServerTable& table);

  // Whether there are columns, not too many for a key, and formats that suit them. Failures are journaled
  // where there is a journal.
  Status Check(QJJournal* journal) const;

  std::size_t Length() const { return length; }
  std::string Write(const std::byte* row) const;
  // What decides the key, before it is formatted.
  void AppendRaw(const std::byte* row, std::string& raw) const;

 private:
  struct Part {
    const qjVar* column;
    std::shared_ptr<const Format> format;  // null: as it is
  };
  std::vector<Part> parts;
  std::size_t length = 0;
};

// Groups and orders the rows of a table that says by which columns, and has them in a plain file. In front of
// a name in the order "-" means descending and "+" ascending.
Status PartitionTable(ServerTable& table, const Locale& locale, Collation collation, bool compress);
// In an order that there is already, of columns at the same places.
Status PartitionTable(ServerTable& table, std::shared_ptr<const RowOrder> order, bool compress);

// Shares the rows of one partition.
std::shared_ptr<TableFile> RowsOf(const Partition& partition, const TableFile& file);

// The process that holds a partition: a hash of the key chooses one of them.
ZOLT_EXPORT std::uint32_t getHash(const void* bytes, std::int32_t length, std::uint32_t processes);

}  // namespace zolt
