// The folder for the key files of tables.
//
// Clients create these files as their own users. The server can't delete other users' files in /tmp, but it
// can in a folder that it owns. It deletes them when the last request releases the table, or when it stops.
#pragma once

#include <mutex>

#include "host/api/folder.h"
#include "request/instance.h"

namespace zolt {

class KeyFolder final : public InstanceData {
 public:
  explicit KeyFolder(InstanceState& instance) : server(instance) {}

  // Creates the folder if it doesn't exist. If this fails, or the server has stopped, no files can be created
  // at this path. Thread-safe.
  Text Path();
  // Called when the server stops, and again when no request runs any more: until then clients may write keys.
  void Remove();

 private:
  bool IsThere() const;
  void Create();

  InstanceState& server;
  std::mutex lock;
  Text path;
  Descriptor folder;
  bool isOver = false;
};

}  // namespace zolt
