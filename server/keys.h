// The item stores in which the server publishes its port and its keys, one for each of its rights. They exist
// as long as this object.
#pragma once

#include <array>
#include <cstdint>

#include "threads/protection.h"

namespace zolt {

class PublishedKeys {
 public:
  PublishedKeys() = default;
  ~PublishedKeys();
  PublishedKeys(const PublishedKeys&) = delete;
  PublishedKeys& operator=(const PublishedKeys&) = delete;

  // `access` are the permission bits of a file: who may read it may use the server, who may write it may add
  // tables, who may execute it may administer the server. 0 stands for the rights that this process gives its
  // files, without the last.
  Status Publish(QJHandle& host, TextView directory, std::int32_t port, unsigned access);

  const std::array<ProtectionEntry, 3>& Entries() const { return entries; }

 private:
  std::array<ProtectionEntry, 3> entries;
};

}  // namespace zolt
