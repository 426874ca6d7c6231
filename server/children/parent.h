// The grid beside which this server stands, when it is a child of one.
#pragma once

#include <mutex>
#include <string>
#include <vector>

#include "client/connection.h"
#include "request/request.h"

namespace zolt {

class Parent final : public KeptState {
 public:
  explicit Parent(InstanceState& instance) : server(instance) {}

  // The name of a new temporary table, under which clients of the grid find it here. It is made of the rows
  // of the request's table.
  Status NameTable(const RequestContext& ccx, std::string& name);
  // Tells the grid which of these tables have gone.
  void Housekeep() override;

 private:
  Connection Ask(QJPLIM_ACTION header);
  void TellGone(const std::string& name);

  struct Named {
    std::string name;
    bool isMissed = false;  // at the last look; one that has just got its name isn't there yet
  };

  InstanceState& server;
  std::mutex lock;  // never held while the grid is asked
  std::vector<Named> tables;
};

}  // namespace zolt
