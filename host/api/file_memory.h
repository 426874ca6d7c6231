// Memory-mapped files.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>

#include "host/api/folder.h"

namespace zolt {

// A part of a file mapped into memory that doesn't change when the file does: the system notifies this
// process before another one writes to the file or truncates it, and the process then replaces the mapping by
// a copy. Deleting or replacing the file has no effect.
class FileMemory {
 public:
  // Whether there is memory for the copy, if it becomes necessary.
  using HasRoom = std::function<bool(std::size_t bytes)>;

  // Maps a part of a file. Returns null if the system can't guarantee the notification. It can for local
  // files of this user that no process is writing.
  static std::shared_ptr<const FileMemory> Map(const Descriptor& file, std::int64_t begin, std::size_t bytes,
                                               HasRoom hasRoom);
  virtual ~FileMemory() = default;

  // Reads a part from the disk unless it is in memory already. Returns false after a disk error, which would
  // otherwise crash the process on access.
  static bool Fetch(std::span<const std::byte> some);

  std::span<std::byte> Bytes() const { return bytes; }  // read-only
  // True if there was no memory for the copy. Readers then have a few seconds before the data changes.
  bool IsLost() const { return isLost; }

 protected:
  std::span<std::byte> bytes{};
  std::atomic<bool> isLost = false;
};

}  // namespace zolt
