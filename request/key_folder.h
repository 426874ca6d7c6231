// The folder for the key files of tables.
//
// Clients create these files as their own users. The server can't delete other users' files in /tmp, but it
// can in a folder that it owns. It deletes them when the last request releases the table, or when it stops.
#pragma once

#include <mutex>

#include "request/instance.h"

namespace zolt {

class KeyFolder final : public InstanceData {
 public:
  explicit KeyFolder(InstanceState& instance) : server(instance) {}

  // Creates the folder if it doesn't exist. Thread-safe.
  Text Path();
  // Called when the server stops, and again when no request runs any more: until then clients may write keys.
  void Remove();

 private:
  void Create();

  InstanceState& server;
  std::mutex lock;
  Text path;
  bool isOver = false;
};

}  // namespace zolt
