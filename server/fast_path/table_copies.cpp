#include "server/fast_path/table_copies.h"

#include <bit>

#include "engines/values/class_levels.h"
#include "runtime/process/clock.h"
#include "runtime/process/named_values.h"

namespace zolt {
namespace {

constexpr double kIdle = 60;  // seconds without a query after which a copy is removed

SharedTable MakeCopy(const ServerTable& table, std::span<const std::byte> rows) {
  const auto copy = std::make_shared<ServerTable>(table);
  copy->keys = nullptr;  // their files are removed with the table, and access has been checked already
  copy->file = std::make_shared<TableFile>(table.file->RowLength(), table.file->Limit());
  if (copy->file->AddBufToFile(rows).Failed()) return nullptr;
  copy->file->globalRows = copy->file->liveRows = copy->file->LocalRows();
  if (table.levels && table.levels->file.lock() == table.file) {
    const auto levels = std::make_shared<StoredLevels>(*table.levels);
    levels->file = copy->file;
    copy->levels = levels;
  }
  return copy;
}

}  // namespace

TableCopies::TableCopies(InstanceState& instance) : mostBytes(std::int64_t{1} << 20) {
  const std::int64_t wanted = qjnrstol(Option(instance.host, U"OSENV.ZOLT_SMALL_TABLE"));
  if (wanted >= 0) mostBytes = wanted;
}

void TableCopies::Housekeep() {
  const std::lock_guard guard(lock);
  const double end = SteadyTime() - kIdle;
  std::erase_if(entries,
                [end](const auto& entry) { return entry.first.expired() || entry.second.lastQuery < end; });
}

SharedTable TableCopies::Find(const SharedTable& table, bool isMuchWork, bool& isWanted) {
  const std::lock_guard guard(lock);
  Entry& entry = entries[table];
  entry.lastQuery = SteadyTime();
  // A single cheap query doesn't justify a copy. If creating it fails, later queries try again, at increasing
  // intervals.
  isWanted = !entry.copy && (isMuchWork || (++entry.queries > 1 && std::has_single_bit(entry.queries)));
  return entry.copy;
}

SharedTable TableCopies::Add(const SharedTable& table, std::span<const std::byte> rows) {
  SharedTable copy;
  (void)Attempt([&] { return copy = MakeCopy(*table, rows), Status(); });
  if (!copy) return nullptr;
  const std::lock_guard guard(lock);
  std::erase_if(entries, [](const auto& entry) { return entry.first.expired(); });
  Entry& entry = entries[table];
  entry.copy = copy;
  entry.lastQuery = SteadyTime();
  return copy;
}

}  // namespace zolt
