// Registers the server in named values of the host, where other modules of the process find it. The values
// exist as long as this object.
//
// "zolt.extension" is the ServerExtension and "zolt.checkSocketCallback" the function of that name in
// serve.h, both of the first server in the process. "QJPLIM.ZOLTPORT" with the number of a port exists if a
// server of this process uses that port; its value has no meaning.
#pragma once

#include <vector>

#include "host/api/server.h"

namespace zolt {

class Announcement {
 public:
  Announcement(QJHandle& host, ServerExtension& server);
  ~Announcement();
  Announcement(const Announcement&) = delete;
  Announcement& operator=(const Announcement&) = delete;

 private:
  void Publish(Text name, NamedValue value);

  QJHandle& host;
  std::vector<Text> names;
};

}  // namespace zolt
