// Item stores: small files that tell other processes a server's port and keys. Who may read the file may use
// what it says, so its rights are part of its meaning.
//
// A store is a text with a line for each item: its name, a tab, and its bytes in hexadecimal as they lie in
// memory.
#pragma once

#include <sys/types.h>

#include <cstddef>
#include <initializer_list>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>

#include "host/api/status.h"
#include "host/api/text.h"

namespace zolt {

struct Item {
  template <typename Value>
  requires std::is_trivially_copyable_v<Value> Item(std::string_view itemName, const Value& itemValue)
      : name(itemName), value(std::as_bytes(std::span(&itemValue, 1))) {}

  std::string_view name;
  std::span<const std::byte> value;  // of the caller
};

// An empty store that its owner alone can read. Fails when anything of that name exists.
Status CreateItemStore(TextView path);

// Replaces the store as a whole: readers see all the old items or all the new ones, and nobody sees them whom
// `rights`, the permission bits of the file, shut out.
Status WriteItemStore(TextView path, unsigned rights, std::initializer_list<Item> items);

// What a store says, and whose file that is. Both are read at once: whoever has named the path may put
// another file there meanwhile.
class ItemStore {
 public:
  explicit ItemStore(TextView path);

  uid_t Owner() const { return owner; }  // -1 when it can't be read
  // Fails when the item is absent or of another size.
  Status Read(std::string_view name, std::span<std::byte> value) const;
  template <typename Value>
  requires std::is_trivially_copyable_v<Value> Status Read(std::string_view name, Value& value)
  const { return Read(name, std::as_writable_bytes(std::span(&value, 1))); }

 private:
  uid_t owner = static_cast<uid_t>(-1);
  std::string text;
};

}  // namespace zolt
