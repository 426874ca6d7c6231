// Access rights as keys. A key is stored in an item store whose path may be public: the file's read
// permission determines who can use the right.
#pragma once

#include <sys/types.h>

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>

#include "host/api/items.h"
#include "host/api/kernel.h"
#include "host/api/status.h"
#include "host/api/text.h"

namespace zolt {

// Reference to a key: the path of its item store, and the key that a client has read there.
struct ProtectionEntry {
  static constexpr std::uint64_t kNoKey = ~std::uint64_t{0};  // sent by clients without a key

  Text name;  // path of the item store
  std::uint64_t key = kNoKey;
};

// Generates a random key; never 0 or all ones, which mean "no key".
std::uint64_t NewKey(QJHandle& host);

// Creates an empty item store with a unique name, accessible only by its owner. The name consists of the
// directory, the stem with all characters other than letters and digits replaced, a random number and the
// process id.
Status MakeFileName(TextView directory, std::string_view stem, Text& path);

// Default permission bits of files created by this process.
unsigned DefaultAccess();

// Writes the key of right 0, 1 or 2. `access` contains permission bits: users with read permission get the
// first right, with write permission the second, and with execute permission the third. 0 means the default
// permissions.
Status WriteKey(const ProtectionEntry& entry, int right, unsigned access = 0, std::optional<Item> about = {});

// Returns the key in the item store of this path, or kNoKey.
std::uint64_t getKeyFromStore(TextView path);

// Item with the user of the server. Only the key files of tables need it, as the client that has loaded the
// table owns them; servers write the files of their own rights themselves.
inline constexpr std::string_view kServerUser = "ServerUser";

// A key read from its item store, with the users whose servers may get it from a client: the owner of the
// file, and the one that the item kServerUser names.
struct StoredKey {
  std::uint64_t key = ProtectionEntry::kNoKey;
  uid_t owner = static_cast<uid_t>(-1);
  uid_t serverUser = static_cast<uid_t>(-1);
};
StoredKey ReadKey(TextView path);

// The keys of the three rights to the server or to a table. Their item stores exist as long as this object.
class PublishedKeys {
 public:
  PublishedKeys() = default;
  ~PublishedKeys() { Withdraw(); }
  PublishedKeys(const PublishedKeys&) = delete;
  PublishedKeys& operator=(const PublishedKeys&) = delete;

  // Generates the keys and creates their empty stores. After a failure no client has the keys.
  Status Create(QJHandle& host, TextView directory, std::string_view stem);

  // Writes the keys; see WriteKey.
  Status Publish(unsigned access, std::optional<std::int32_t> port = {}) const;

  // Removes the stores early. The rights remain valid.
  void Withdraw() const;

  const std::array<ProtectionEntry, 3>& Entries() const { return entries; }

 private:
  std::array<ProtectionEntry, 3> entries;
};
using SharedPublishedKeys = std::shared_ptr<const PublishedKeys>;

}  // namespace zolt
