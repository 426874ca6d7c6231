#pragma once

#include <exception>
#include <string>
#include <utility>

#include "client/tables.h"

namespace zolt {

// A temporary table that goes when nobody needs it any more.
class PassingTable {
 public:
  explicit PassingTable(const ServerAddress& itsServer, std::string itsName = {})
      : server(itsServer), name(std::move(itsName)) {}
  PassingTable(const PassingTable&) = delete;
  PassingTable& operator=(const PassingTable&) = delete;
  ~PassingTable() {
    try {
      Take({});
    } catch (const std::exception&) {  // it goes with its server, or when its time is over
    }
  }

  const std::string& Name() const { return name; }
  void Take(std::string next) {
    const std::string before = std::exchange(name, std::move(next));
    if (!before.empty()) AskDrop(server, before);
  }
  std::string Release() { return std::exchange(name, {}); }

 private:
  const ServerAddress& server;
  std::string name;
};

}  // namespace zolt
