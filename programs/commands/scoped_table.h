#pragma once

#include <exception>
#include <string>
#include <utility>

#include "client/tables.h"

namespace zolt {

// Owner of a temporary table, which is dropped with this object.
class ScopedTable {
 public:
  explicit ScopedTable(const ServerAddress& itsServer, std::string itsName = {})
      : server(itsServer), name(std::move(itsName)) {}
  ScopedTable(const ScopedTable&) = delete;
  ScopedTable& operator=(const ScopedTable&) = delete;
  ~ScopedTable() {
    try {
      Take({});
    } catch (const std::exception&) {  // the server ended, or will drop it after some time
    }
  }

  const std::string& Name() const { return name; }
  void Take(std::string next) {
    const std::string before = std::exchange(name, std::move(next));
    if (before.empty()) return;
    AskDrop(server, before);
    if (server.snapshot) std::erase(server.snapshot->temporaries, before);
  }
  std::string Release() { return std::exchange(name, {}); }

 private:
  const ServerAddress& server;
  std::string name;
};

}  // namespace zolt
