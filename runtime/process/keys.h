// Rights as keys. A key lies in an item store whose path everybody may know: who can read the file may use
// the right.
#pragma once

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

struct ProtectionEntry {
  static constexpr std::uint64_t kNoKey = ~std::uint64_t{0};  // what a client answers who has none

  Text name;  // of the item store
  std::uint64_t key = kNoKey;
};

// From the system's random source; neither 0 nor all ones, which stand for no key.
std::uint64_t NewKey(QJHandle& host);

// Creates an empty item store, for its owner alone, under a name that nobody has: the directory, the stem
// with all but letters and digits replaced, the time and the process.
Status MakeFileName(TextView directory, std::string_view stem, Text& path);

// The permission bits that this process gives its files, where nothing else is said.
unsigned UsualAccess();

// Writes the key of right 0, 1 or 2. `access` are the permission bits of a file: who may read it has the
// first right, who may write it the second, who may execute it the third. 0 stands for the usual ones.
Status WriteKey(const ProtectionEntry& entry, int right, unsigned access = 0, std::optional<Item> about = {});

// The key in the item store of that path, or kNoKey.
std::uint64_t getKeyFromStore(TextView path);

// The same with the users who have it anyway. Servers write their files themselves. Those of a table belong
// to the client who has loaded it, and say in the item kServerUser for whom the server runs.
inline constexpr std::string_view kServerUser = "ServerUser";
struct StoredKey {
  std::uint64_t key = ProtectionEntry::kNoKey;
  uid_t owner = static_cast<uid_t>(-1);
  uid_t serverUser = static_cast<uid_t>(-1);
};
StoredKey ReadKey(TextView path);

// The three rights to the server or to a table. Their item stores exist as long as this object.
class PublishedKeys {
 public:
  PublishedKeys() = default;
  ~PublishedKeys() { Withdraw(); }
  PublishedKeys(const PublishedKeys&) = delete;
  PublishedKeys& operator=(const PublishedKeys&) = delete;

  // Draws the keys and creates their stores, still empty. After a failure nobody has the keys.
  Status Create(QJHandle& host, TextView directory, std::string_view stem);

  // Writes them, as WriteKey does.
  Status Publish(unsigned access, std::optional<std::int32_t> port = {}) const;

  // Removes the stores before the time. The rights stay.
  void Withdraw() const;

  const std::array<ProtectionEntry, 3>& Entries() const { return entries; }

 private:
  std::array<ProtectionEntry, 3> entries;
};
using SharedRights = std::shared_ptr<const PublishedKeys>;

}  // namespace zolt
