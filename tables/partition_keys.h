// Keys of partitions: the formatted values of the partition-by columns of a row.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "host/api/export.h"
#include "host/api/formats.h"
#include "runtime/util/numbering.h"
#include "runtime/varlist/varlist.h"
#include "tables/table.h"

namespace zolt {

// The columns by which the table is partitioned. Unknown names are ignored.
std::vector<const qjVar*> PartitionColumns(const ServerTable& table);
// Whether changing values of the column can move rows to other partitions.
bool IsPartitionColumn(const ServerTable& table, const qjVar& column);

// Writes the keys of rows: the formatted values of the partition-by columns, each in a field as wide as its
// format.
class PartitionKey {
 public:
  explicit PartitionKey(const ServerTable& table);

  // Whether there are columns, the key isn't too long, and the formats suit the columns. Failures are
  // journaled if there is a journal.
  Status Check(QJJournal* journal) const;

  std::size_t Length() const { return length; }
  std::string Write(const std::byte* row) const;

  // The unformatted values that determine the key: in the row itself or copied to `room`.
  std::size_t RawLength() const { return rawLength; }
  const char* Raw(const std::byte* row, char* room) const;

 private:
  struct Part {
    const qjVar* column;
    std::shared_ptr<const Format> format;  // null: no format
  };
  std::vector<Part> parts;
  std::size_t length = 0, rawLength = 0;
};

// Looks up a number for the partition of each row, and caches the result for each partition unless there are
// too many.
class PartitionLookup {
 public:
  using Find = std::function<std::uint32_t(const std::string& key)>;  // may return Numbering::kNone

  PartitionLookup(const ServerTable& table, Find itsFind) : key(table), find(std::move(itsFind)) {}

  // For consecutive rows in memory.
  void LookUp(const std::byte* rows, std::size_t rowLength, std::span<std::uint32_t> found);

 private:
  const PartitionKey key;
  const Find find;
  std::optional<Numbering> known;
  std::vector<char> raw;
};

// Returns the process that stores a partition: a hash of the key modulo the number of processes.
ZOLT_EXPORT std::uint32_t getHash(const void* bytes, std::int32_t length, std::uint32_t processes);

}  // namespace zolt
