// Catalog of the tables that a server has loaded, with their key files.
#pragma once

#include <memory>
#include <mutex>
#include <vector>

#include "tables/memory.h"
#include "tables/table.h"

namespace zolt {

// Releases the cached columns of the tables when memory is needed.
struct ColumnCaches final : ReclaimableMemory {
  bool ReleaseUnused() override;
};

class TableCatalog {
 public:
  // Registers keys whose files must be deleted when the server ends, even if the table isn't finished.
  void AddKeys(const std::shared_ptr<const PublishedKeys>& made);
  void WithdrawKeys();  // of all tables, including later ones

  TableList list;

 protected:
  ~TableCatalog() = default;

  const std::shared_ptr<ColumnCaches> columnCaches = std::make_shared<ColumnCaches>();

 private:
  std::mutex keysLock;
  std::vector<std::weak_ptr<const PublishedKeys>> keys;
  bool areWithdrawn = false;
};

}  // namespace zolt
