// Item stores: small files through which a server publishes its port and keys. Every user who can read the
// file may use its content, so its permissions are part of its meaning.
//
// A store is a text with a line for each item: its name, a tab, and its bytes in hexadecimal notation as they
// are in memory.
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

// A named value of a store.
struct Item {
  template <typename Value>
  requires std::is_trivially_copyable_v<Value> Item(std::string_view itemName, const Value& itemValue)
      : name(itemName), value(std::as_bytes(std::span(&itemValue, 1))) {}

  std::string_view name;
  std::span<const std::byte> value;  // owned by the caller
};

// Creates an empty store that only its owner can read. Fails if the path exists.
Status CreateItemStore(TextView path);

// Replaces the whole store atomically. Users without access by `rights`, the permission bits of the file,
// can't read the items at any time.
Status WriteItemStore(TextView path, unsigned rights, std::initializer_list<Item> items);

// The content and the owner of a store. Both are read from the same open file, since the file at the path may
// be replaced in the meantime.
class ItemStore {
 public:
  explicit ItemStore(TextView path);

  uid_t Owner() const { return owner; }  // -1 if the file can't be read
  // Fails if the item is missing or has another size.
  Status Read(std::string_view name, std::span<std::byte> value) const;
  template <typename Value>
  requires std::is_trivially_copyable_v<Value> Status Read(std::string_view name, Value& value)
  const { return Read(name, std::as_writable_bytes(std::span(&value, 1))); }

 private:
  uid_t owner = static_cast<uid_t>(-1);
  std::string text;
};

}  // namespace zolt
