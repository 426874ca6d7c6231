// How other modules of the process find the server: by named values, which exist as long as this object.
//
// "zolt.extension" is its ServerExtension and "zolt.checkSocketCallback" the function of that name in
// serve.h, both of the first server where a process has several. "QJPLIM.ZOLTPORT" and the number of a port
// tell that a server of this process answers there; what they hold has no meaning.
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
