// Item stores: small files that tell other processes a server's port and keys. Who may read the file may use
// what it says, so its rights are part of its meaning.
//
// A store is a text with a line for each item: its name, a tab, and its bytes in hexadecimal as they lie in
// memory.
#pragma once

#include <cstddef>
#include <initializer_list>
#include <span>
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

// Fails when the store can't be read (with the status of the path if it is missing), or when the item is
// absent or of another size.
Status ReadItem(TextView path, std::string_view name, std::span<std::byte> value);
template <typename Value>
requires std::is_trivially_copyable_v<Value> Status ReadItem(TextView path, std::string_view name,
                                                             Value& value) {
  return ReadItem(path, name, std::as_writable_bytes(std::span(&value, 1)));
}

}  // namespace zolt
