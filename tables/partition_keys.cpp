/*
 * Turns the partition-by values of a row into a fixed-width text key, and rows into the numbers of
 * their partitions. A PartitionKey resolves columns and formats once, and its Check must succeed
 * before keys are written. PartitionLookup then compares the unformatted bytes of rows with those
 * it has seen, and formats a key for its callback only if they are new. Its cache and buffer
 * change with each call, so threads can't share one lookup.
 */
#include "tables/partition_keys.h"

#include <algorithm>
#include <cstring>

#include "host/api/interruption.h"
#include "host/api/missing.h"
#include "runtime/text/strings.h"
#include "tables/columns/formats.h"

namespace zolt {
namespace {

constexpr std::size_t kLongestKey = std::size_t{1} << 20;

// Copies the bytes because a column's offset in the row needn't be aligned for a double.
double NumberAt(const std::byte* row, const qjVar& column) {
  double value;
  std::memcpy(&value, row + column.offset, sizeof value);
  return value;
}

std::string_view BytesAt(const std::byte* row, const qjVar& column) {
  return {reinterpret_cast<const char*>(row) + column.offset, static_cast<std::size_t>(column.length)};
}

}  // namespace

std::vector<const qjVar*> PartitionColumns(const ServerTable& table) {
  std::vector<const qjVar*> columns;
  for (TextView names = table.partitionBy; !names.empty();) {
    if (const qjVar* const column = table.columns->FindName(TakeName(names))) columns.push_back(column);
  }
  return columns;
}

bool IsPartitionColumn(const ServerTable& table, const qjVar& column) {
  return std::ranges::any_of(PartitionColumns(table),
                             [&](const qjVar* other) { return isSameVar(column, *other); });
}

PartitionKey::PartitionKey(const ServerTable& table) {
  Formatter formats(*table.encoding);
  for (const Text& catalog : table.formatCatalogs) formats.AddFormatCatalog(catalog);
  for (const qjVar* const column : PartitionColumns(table)) {
    // Stops once the key is too long. The parts are then incomplete, but the length stays above
    // the limit, so Check refuses the key.
    if (length > kLongestKey) return;
    parts.push_back({column, column->format.empty()
                                 ? nullptr
                                 : formats.GetFormat(column->format, column->formatD, column->formatW)});
    length += static_cast<std::size_t>(column->formatWidth);
    rawLength += static_cast<std::size_t>(column->length);
  }
}

Status PartitionKey::Check(QJJournal* journal) const {
  for (const auto& [column, format] : parts) {
    const bool isNumeric = column->type == qjVar::kNumeric;
    RETURN_IF_FAILED(CheckFormatCompat(journal, format.get(), column->format, isNumeric, column->name));
  }
  return parts.empty() || length > kLongestKey ? ZOLT_E_INVALID_OPTION : Status();
}

std::string PartitionKey::Write(const std::byte* row) const {
  // Blanks fill whatever a short text leaves of its field, so all keys of a table have the same
  // length.
  std::string key(length, ' ');
  std::span<char> rest(key);
  for (const auto& [column, format] : parts) {
    const std::span<char> field = rest.first(static_cast<std::size_t>(column->formatWidth));
    rest = rest.subspan(field.size());
    const bool isNumeric = column->type == qjVar::kNumeric;
    if (format && isNumeric) {
      format->Write(NumberAt(row, *column), field);
    } else if (format) {
      format->Write(BytesAt(row, *column), field);
    } else if (isNumeric) {
      NumberToText(NumberAt(row, *column), field);
    } else {
      // Without a format, text is cut to its field: of 8 bytes in a field of width 5, the first 5
      // count.
      const std::string_view text = BytesAt(row, *column).substr(0, field.size());
      std::copy(text.begin(), text.end(), field.begin());
    }
  }
  return key;
}

const char* PartitionKey::Raw(const std::byte* row, char* room) const {
  // A single column needs no copy. The result then points into the row and is valid only as long
  // as the row is.
  if (parts.size() == 1) return BytesAt(row, *parts[0].column).data();
  char* end = room;
  for (const Part& part : parts) {
    const std::string_view value = BytesAt(row, *part.column);
    end = std::copy_n(value.data(), value.size(), end);
  }
  return room;
}

void PartitionLookup::LookUp(const std::byte* rows, std::size_t rowLength, std::span<std::uint32_t> found) {
  constexpr std::size_t kMany = 256;
  constexpr std::size_t kMostCached = std::size_t{64} << 20;  // bytes
  // Sized before the loop, since `values` may point into this buffer and growing it would
  // invalidate them.
  raw.resize(kMany * key.RawLength());
  std::array<const char*, kMany> values;
  while (!found.empty()) {
    CheckInterruption();
    // A full cache is dropped as a whole, and only between batches. This costs repeated calls of
    // `find`, but doesn't change results.
    if (!known || known->Bytes() >= kMostCached) known.emplace(key.RawLength());
    const std::span<std::uint32_t> some = found.first(std::min(found.size(), kMany));
    for (std::size_t i = 0; i < some.size(); ++i) {
      values[i] = key.Raw(rows + i * rowLength, &raw[i * key.RawLength()]);
    }
    const auto valueAt = [&](std::size_t i) { return values[i]; };
    const bool areKnown = known->FindMany(some.size(), valueAt, some.data());
    for (std::size_t i = 0; !areKnown && i < some.size(); ++i) {
      const auto only = [&](std::size_t) { return values[i]; };
      // Looks again, because an earlier row of this batch may have added the same value. Different
      // values with the same formatted text are cached separately, and `find` gets that key for
      // each.
      if (some[i] != Numbering::kNone || known->FindMany(1, only, &some[i])) continue;
      some[i] = find(key.Write(rows + i * rowLength));
      known->Add(known->Word(values[i]), values[i], some[i]);
    }
    rows += some.size() * rowLength;
    found = found.subspan(some.size());
  }
}

// The result depends on every byte, including trailing blanks. For the single byte 1, the hash
// becomes 1, 1025 and then 1025 ^ 16 = 1041; of 4 processes, that selects number 1. A negative
// length counts as empty, which gives 0. With 0 processes, the whole hash is returned.
std::uint32_t getHash(const void* bytes, std::int32_t length, std::uint32_t processes) {
  std::uint32_t hash = 0;
  const auto* const first = static_cast<const unsigned char*>(bytes);
  for (const unsigned char byte : std::span(first, static_cast<std::size_t>(std::max(length, 0)))) {
    hash += byte;
    hash += hash << 10;
    hash ^= hash >> 6;
  }
  return processes ? hash % processes : hash;
}

}  // namespace zolt
