/*
 * Keeps weak references to published keys, so that those still in use can be withdrawn together,
 * under one lock with registration.
 */
#include "tables/catalog.h"

#include <algorithm>

#include "runtime/process/keys.h"
#include "tables/columns/cached_columns.h"

namespace zolt {

bool ColumnCaches::ReleaseUnused() { return CachedColumns::ReleaseUnused(); }

void TableCatalog::AddKeys(const std::shared_ptr<const PublishedKeys>& made) {
  const std::lock_guard guard(keysLock);
  std::erase_if(keys, [](const auto& table) { return table.expired(); });
  keys.push_back(made);
  // Keys that arrive after WithdrawKeys were not in its loop, so they are withdrawn here.
  if (areWithdrawn) made->Withdraw();
}

void TableCatalog::WithdrawKeys() {
  const std::lock_guard guard(keysLock);
  areWithdrawn = true;
  for (const auto& table : keys) {
    if (const auto left = table.lock()) left->Withdraw();
  }
}

}  // namespace zolt
