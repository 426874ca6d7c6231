// The tables of the server, as requests reach them.
#pragma once

#include "tables/memory.h"
#include "tables/table.h"
#include "threads/request.h"

namespace zolt {

class LoadedTables final : public KeptState {
 public:
  explicit LoadedTables(InstanceState& instance)
      : limit{instance.options.memoryPercent, instance.options.virtualBytes}, server(instance) {}

  // Drops the tables whose lifetime is over.
  void Housekeep() override;

  const MemoryLimit limit;  // outlives the tables
  TableList list;

 private:
  InstanceState& server;
};

inline LoadedTables& TablesOf(RequestContext& ccx) { return ccx.instance.Kept<LoadedTables>(); }

// Holds the list in all processes of the request.
inline TableLock LockTables(RequestContext& ccx) { return {TablesOf(ccx).list, ccx.Grid()}; }

}  // namespace zolt
