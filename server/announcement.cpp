/*
 * Sets named values in the host on construction, notes which of them were accepted, and removes
 * just these on destruction.
 */
#include "server/announcement.h"

#include <utility>

#include "runtime/text/format.h"
#include "server/serve.h"

namespace zolt {

Announcement::Announcement(QJHandle& theHost, ServerExtension& server) : host(theHost) {
  // A second server in the same process finds this name taken and adds at most the value for its
  // port.
  if (!host.NamedValueExists(U"zolt.extension")) {
    Publish(U"zolt.extension", static_cast<void*>(&server));
    Publish(U"zolt.checkSocketCallback", reinterpret_cast<void*>(&checkSocketCallback));
  }
  if (server.Port() != 0) {
    Publish(qjzFormat("QJPLIM.ZOLTPORT%d", {std::int64_t{server.Port()}}), Text(U"foo"));
  }
}

Announcement::~Announcement() {
  for (const Text& name : names) host.RemoveNamedValue(name);
}

void Announcement::Publish(Text name, NamedValue value) {
  if (host.SetNamedValue(name, std::move(value)).Ok()) names.push_back(std::move(name));
}

}  // namespace zolt
