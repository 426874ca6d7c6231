// What tells the partition of a row: the texts of some of its columns.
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

// By which a table says that it is partitioned. Names that no column has are left out.
std::vector<const qjVar*> PartitionColumns(const ServerTable& table);
// Whether new values of the column would belong to other partitions.
bool IsPartitionColumn(const ServerTable& table, const qjVar& column);

// Writes the keys of rows: the formatted values of these columns, each in a field of its format's width.
class PartitionKey {
 public:
  explicit PartitionKey(const ServerTable& table);

  // Whether there are columns, not too many for a key, and formats that suit them. Failures are journaled
  // where there is a journal.
  Status Check(QJJournal* journal) const;

  std::size_t Length() const { return length; }
  std::string Write(const std::byte* row) const;

  // What decides the key, before it is formatted: in the row itself or copied to `room`.
  std::size_t RawLength() const { return rawLength; }
  const char* Raw(const std::byte* row, char* room) const;

 private:
  struct Part {
    const qjVar* column;
    std::shared_ptr<const Format> format;  // null: as it is
  };
  std::vector<Part> parts;
  std::size_t length = 0, rawLength = 0;
};

// What belongs to the partitions of rows. It is found once for each, as long as there aren't too many of
// them.
class OfPartitions {
 public:
  using Find = std::function<std::uint32_t(const std::string& key)>;  // Numbering::kNone is no answer

  OfPartitions(const ServerTable& table, Find itsFind) : key(table), find(std::move(itsFind)) {}

  // For some rows that lie one after the other.
  void Look(const std::byte* rows, std::size_t rowLength, std::span<std::uint32_t> found);

 private:
  const PartitionKey key;
  const Find find;
  std::optional<Numbering> known;
  std::vector<char> raw;
};

// The process that holds a partition: a hash of the key chooses one of them.
ZOLT_EXPORT std::uint32_t getHash(const void* bytes, std::int32_t length, std::uint32_t processes);

}  // namespace zolt
