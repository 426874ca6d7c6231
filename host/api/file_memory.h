// Bytes of a file as memory, where they lie.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>

#include "host/api/folder.h"

namespace zolt {

// They stay as they are now, whatever becomes of the file: the system asks before it lets anybody write to it
// or cut it, and then this process puts a copy into their place. Whoever deletes or replaces the file changes
// nothing here.
class FileMemory {
 public:
  using HasRoom = std::function<bool(std::size_t bytes)>;  // for the copy, when it is needed

  // Null where the system doesn't promise to ask. It does for files of this user on this machine that nobody
  // is writing.
  static std::shared_ptr<const FileMemory> Hold(const Descriptor& file, std::int64_t begin, std::size_t bytes,
                                                HasRoom hasRoom);
  virtual ~FileMemory() = default;

  // Has some of them read from the disk, which takes no time when the system has them in memory. False when
  // the disk fails: who read them then would end with a fault.
  static bool Fetch(std::span<const std::byte> some);

  std::span<std::byte> Bytes() const { return bytes; }  // for reading only
  // When there was no room for the copy. Who reads has some seconds left before the bytes change.
  bool IsLost() const { return isLost; }

 protected:
  std::span<std::byte> bytes{};
  std::atomic<bool> isLost = false;
};

}  // namespace zolt
