// In a replica: its connection to the grid.
#pragma once

#include <mutex>
#include <string>
#include <vector>

#include "client/connection.h"
#include "request/request.h"

namespace zolt {

class GridOfReplica final : public InstanceData {
 public:
  explicit GridOfReplica(InstanceState& instance) : server(instance) {}

  // Returns the name of a new temporary table, by which clients of the grid find the table in this replica.
  // The table is derived from the request's table.
  Status NameTable(const RequestContext& ccx, std::string& name);
  // Reports to the grid which of these tables have been dropped.
  void Housekeep() override;

 private:
  Connection Ask(QJPLIM_ACTION header);
  void ReportDropped(const std::string& name);

  // A temporary table to which the grid has assigned a name.
  struct Named {
    std::string name;
    bool isMissed = false;  // at the last check; a table that has just got its name isn't in the list yet
  };

  InstanceState& server;
  std::mutex lock;  // not held during requests to the grid
  std::vector<Named> tables;
};

}  // namespace zolt
