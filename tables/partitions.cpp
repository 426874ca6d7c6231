#include "tables/partitions.h"

#include <algorithm>
#include <cstring>
#include <numeric>
#include <unordered_map>
#include <utility>

#include "host/api/interruption.h"
#include "host/api/missing.h"
#include "runtime/text/strings.h"
#include "tables/columns/formats.h"

namespace zolt {
namespace {

constexpr std::size_t kLongestKey = std::size_t{1} << 20;
constexpr std::size_t kEffort = 10;  // of a look at a row or a key

double NumberAt(const std::byte* row, const qjVar& column) {
  double value;
  std::memcpy(&value, row + column.offset, sizeof value);
  return value;
}

std::string_view BytesAt(const std::byte* row, const qjVar& column) {
  return {reinterpret_cast<const char*>(row) + column.offset, static_cast<std::size_t>(column.length)};
}

// Rows whose columns hold the same bytes. Only the first one of a group is formatted, so that several groups
// may have one key.
struct Groups {
  std::vector<std::uint32_t> ofRows;
  std::vector<std::string> keys;
};

Status FindGroups(const TableFile& source, const PartitionKey& key, Groups& groups) {
  constexpr std::size_t kWorthACheck = std::size_t{16} << 20;  // bytes
  constexpr std::size_t kGroup = 400;                          // bytes that it and its partition take, about
  std::size_t taken = 0;
  std::unordered_map<std::string, std::uint32_t> known;
  std::string raw, last;
  std::uint32_t current = 0;
  Effort effort;
  groups.ofRows.reserve(static_cast<std::size_t>(source.LocalRows()));
  for (const TableFile::Place& place : source.Blocks()) {
    const std::byte* row = place.block->stored.data();
    for (std::int64_t i = 0; i < place.block->rows; ++i, row += source.RowLength()) {
      effort.Spend(kEffort);
      raw.clear();
      key.AppendRaw(row, raw);
      if (known.empty() || raw != last) {
        const auto [found, isNew] = known.try_emplace(raw, static_cast<std::uint32_t>(groups.keys.size()));
        if (isNew) {
          taken += kGroup + raw.size() + key.Length();
          if (taken >= kWorthACheck) {
            RETURN_IF_FAILED(source.Limit().CheckMemLimit(static_cast<double>(std::exchange(taken, 0))));
          }
          groups.keys.push_back(key.Write(row));
        }
        current = found->second;
        last.swap(raw);
      }
      groups.ofRows.push_back(current);
    }
  }
  return {};
}

// Makes a partition for every key, in their order, and turns the groups of rows into partitions.
std::vector<Partition> MakePartitions(Groups& groups) {
  std::vector<std::uint32_t> sorted(groups.keys.size()), partitionOf(groups.keys.size());
  std::iota(sorted.begin(), sorted.end(), 0u);
  Effort effort;
  std::ranges::sort(
      sorted, {}, [&](std::uint32_t group) -> const auto& {
        effort.Spend(kEffort);
        return groups.keys[group];
      });
  std::vector<Partition> partitions;
  for (const std::uint32_t group : sorted) {
    std::string& key = groups.keys[group];
    if (partitions.empty() || partitions.back().key != key) partitions.push_back({std::move(key), 0, 0, 0});
    partitionOf[group] = static_cast<std::uint32_t>(partitions.size() - 1);
  }
  for (std::uint32_t& place : groups.ofRows) {
    place = partitionOf[place];
    ++partitions[place].rows;
  }
  return partitions;
}

using Rows = std::vector<const std::byte*>;

// One partition after the other.
Rows ArrangeRows(const TableFile& source, const std::vector<std::uint32_t>& partitionOf,
                 const std::vector<Partition>& partitions) {
  std::vector<std::int64_t> next;
  std::int64_t begin = 0;
  for (const Partition& partition : partitions) next.push_back(std::exchange(begin, begin + partition.rows));
  Rows rows(partitionOf.size());
  auto partition = partitionOf.begin();
  for (const TableFile::Place& place : source.Blocks()) {
    const std::byte* row = place.block->stored.data();
    for (std::int64_t i = 0; i < place.block->rows; ++i, row += source.RowLength()) {
      rows[static_cast<std::size_t>(next[*partition++]++)] = row;
    }
  }
  return rows;
}

Status AddRows(std::span<const std::byte* const> rows, TableFile& target) {
  const std::size_t rowLength = target.RowLength();
  const std::size_t most = std::max(kLargestBlock / rowLength, std::size_t{1});
  for (std::size_t first = 0; first < rows.size(); first += most) {
    const std::size_t count = std::min(most, rows.size() - first);
    RowMemory block(count * rowLength);
    for (std::size_t i = 0; i < count; ++i) {
      std::memcpy(block.data() + i * rowLength, rows[first + i], rowLength);
    }
    RETURN_IF_FAILED(target.AddBlockToFile(std::move(block), count * rowLength));
  }
  return {};
}

// Copies the rows of a plain file into an empty one.
Status GroupRows(const TableFile& source, const PartitionKey& key, const RowOrder& order, TableFile& target,
                 PartitionIndex& index) {
  Groups groups;
  RETURN_IF_FAILED(FindGroups(source, key, groups));
  index = {.keyLength = key.Length(), .partitions = MakePartitions(groups), .order = nullptr};
  Rows rows = ArrangeRows(source, groups.ofRows, index.partitions);
  groups = {};
  auto begin = rows.begin();
  Effort effort;
  const auto isBefore = [&](const std::byte* a, const std::byte* b) {
    effort.Spend(kEffort);
    return order(a, b);
  };
  for (Partition& partition : index.partitions) {
    effort.Spend(10 * kEffort);
    const auto end = begin + partition.rows;
    if (order.IsNeeded()) std::stable_sort(begin, end, isBefore);
    partition.firstBlock = target.Blocks().size();
    RETURN_IF_FAILED(AddRows({begin, end}, target));
    partition.blockCount = target.Blocks().size() - partition.firstBlock;
    begin = end;
  }
  return {};
}

}  // namespace

const Partition* PartitionIndex::Find(std::string_view key) const {
  std::string whole(key);
  whole.resize(keyLength, ' ');
  const auto found = std::ranges::lower_bound(partitions, whole, {}, &Partition::key);
  return found != partitions.end() && found->key == whole ? &*found : nullptr;
}

std::vector<const qjVar*> PartitionColumns(const ServerTable& table) {
  std::vector<const qjVar*> columns;
  for (TextView names = table.partitionBy; !names.empty();) {
    if (const qjVar* const column = table.columns->FindName(TakeName(names))) columns.push_back(column);
  }
  return columns;
}

PartitionKey::PartitionKey(const ServerTable& table) {
  Formatter formats(*table.encoding);
  for (const Text& catalog : table.formatCatalogs) formats.AddFormatCatalog(catalog);
  for (const qjVar* const column : PartitionColumns(table)) {
    if (length > kLongestKey) return;
    parts.push_back(
        {column, column->format.empty() ? nullptr : formats.GetFormat(column->format, column->formatD)});
    length += static_cast<std::size_t>(column->formatWidth);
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
      const std::string_view text = BytesAt(row, *column).substr(0, field.size());
      std::copy(text.begin(), text.end(), field.begin());
    }
  }
  return key;
}

void PartitionKey::AppendRaw(const std::byte* row, std::string& raw) const {
  for (const Part& part : parts) raw += BytesAt(row, *part.column);
}

Status PartitionTable(ServerTable& table, const Locale& locale, Collation collation, bool compress) {
  RETURN_IF_FAILED(PartitionKey(table).Check(nullptr));
  auto textOrder = CreateCollator(locale, table.encoding->Id(), collation);
  if (!textOrder) return ZOLT_E_NO_MEMORY;
  return PartitionTable(
      table, std::make_shared<const RowOrder>(*table.columns, table.orderBy, std::move(textOrder)), compress);
}

Status PartitionTable(ServerTable& table, std::shared_ptr<const RowOrder> order, bool compress) {
  const PartitionKey key(table);
  const MemoryLimit& limit = table.file->Limit();
  const std::size_t bytesPerRow =
      table.file->RowLength() + sizeof(Rows::value_type) + sizeof(std::uint32_t);  // with its place
  RETURN_IF_FAILED(
      limit.CheckMemLimit(static_cast<double>(table.file->LocalRows()) * static_cast<double>(bytesPerRow)));
  auto index = std::make_shared<PartitionIndex>();
  auto grouped = std::make_shared<TableFile>(table.file->RowLength(), limit, compress);
  RETURN_IF_FAILED(GroupRows(*table.file, key, *order, *grouped, *index));
  index->order = std::move(order);
  table.file = std::move(grouped);
  table.partitions = std::move(index);
  GiveBackPieces(table.partitions->partitions.size());  // of what it took to find them
  return {};
}

std::shared_ptr<TableFile> RowsOf(const Partition& partition, const TableFile& file) {
  auto part = std::make_shared<TableFile>(file.RowLength(), file.Limit(), file.IsCompressed());
  const auto places = file.Blocks().subspan(partition.firstBlock, partition.blockCount);
  for (const TableFile::Place& place : places) part->ShareBlock(place.block, place.marks);
  return part;
}

std::uint32_t getHash(const void* bytes, std::int32_t length, std::uint32_t processes) {
  std::uint32_t hash = 0;
  const auto* const first = static_cast<const unsigned char*>(bytes);
  for (const unsigned char byte : std::span(first, static_cast<std::size_t>(length))) {
    hash += byte;
    hash += hash << 10;
    hash ^= hash >> 6;
  }
  return processes ? hash % processes : hash;
}

}  // namespace zolt
