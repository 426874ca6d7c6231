#include "server/keys.h"

#include <sys/stat.h>

#include "host/api/files.h"
#include "host/api/items.h"

namespace zolt {
namespace {

constexpr unsigned kOwner = 0700;
constexpr unsigned kOthersRead = 0044;

unsigned UsualAccess() {
  const mode_t mask = umask(077);
  umask(mask);
  return 0666 & ~mask;
}

}  // namespace

PublishedKeys::~PublishedKeys() {
  for (const ProtectionEntry& entry : entries) {
    if (!entry.name.empty()) (void)RemovePath(entry.name);  // somebody else may have cleaned up
  }
}

Status PublishedKeys::Publish(QJHandle& host, TextView directory, std::int32_t port, unsigned access) {
  if (access == 0) access = UsualAccess();
  for (ProtectionEntry& entry : entries) {
    entry.key = NewKey(host);
    RETURN_IF_FAILED(MakeFileName(directory, "ZOLT", entry.name));
    const unsigned rights = kOwner | (access & kOthersRead);
    RETURN_IF_FAILED(WriteItemStore(entry.name, rights, {{"PortNumber", port}, {"Key", entry.key}}));
    access <<= 1;  // the bit of the next right takes the place of the reading bit
  }
  return {};
}

}  // namespace zolt
