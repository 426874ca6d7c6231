// Access to files below a folder by untrusted paths: neither ".." nor links can lead out of the folder.
#pragma once

#include <sys/types.h>

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <utility>

#include "host/api/status.h"

namespace zolt {

// Status of a write when the disk is full. Callers replace it by a message of their own, so clients never see
// it.
inline constexpr Status kDiskFull(0x80BFE81C);

// Owns an open file descriptor.
class Descriptor {
 public:
  explicit Descriptor(int opened = -1) : number(opened) {}
  Descriptor(Descriptor&& other) noexcept : number(std::exchange(other.number, -1)) {}
  Descriptor& operator=(Descriptor&& other) noexcept {
    std::swap(number, other.number);
    return *this;
  }
  ~Descriptor();

  int Number() const { return number; }
  explicit operator bool() const { return number >= 0; }

  std::int64_t Size() const;
  // Reads the next bytes, also from a pipe. Returns fewer than requested only at the end, and -1 after an
  // error.
  std::int64_t Read(std::span<std::byte> target) const;
  // Identifies the state of a file; equal on all machines that can access it.
  std::array<std::int64_t, 3> Identity() const;
  // A user name that is stored with the file. Empty if none has been set or the file system doesn't support
  // it.
  std::string Owner() const;
  bool CanHaveOwner() const;
  void SetOwner(const std::string& name) const;
  // Transfer all bytes or fail with QJ_E_SERVICE_MISSING. Writing and flushing can also fail with kDiskFull.
  // Thread-safe.
  Status ReadAt(std::int64_t offset, std::span<std::byte> target) const;
  Status WriteAt(std::int64_t offset, std::span<const std::byte> data) const;
  // Returns when all written data is on the disk. BeginFlush starts writing a part early, which shortens the
  // wait.
  Status Flush() const;
  void BeginFlush(std::int64_t offset, std::size_t bytes) const;
  // Takes a lease on this file, which is open for reading: other processes that want to write must wait until
  // it is closed, within the limits of the system. Returns false if a process is writing the file or has
  // mapped it, even in another container.
  bool AcquireLease() const;

 private:
  int number;
};

// Opens a file for reading. Returns an empty descriptor if the system refuses.
Descriptor OpenFile(const std::string& path);

enum class Existing { Replace, Refuse };

// Atomically creates or replaces a file. Several processes can write it together: the first one creates a
// temporary file, the others join it, and the first one renames it when all have finished. Until then readers
// see the old file, even if a process fails.
class NewFile {
 public:
  NewFile() = default;
  NewFile& operator=(NewFile&& other) noexcept;
  ~NewFile();

  const Descriptor& File() const { return file; }
  bool IsReplacing() const { return isReplacing; }  // whether the file existed when this one was created
  // Puts the file in place and returns when it is on the disk. Fails with ZOLT_E_FILE_EXISTS if it must not
  // replace a file that has been created in the meantime.
  Status Commit();

 private:
  friend class Folder;

  Descriptor directory;
  Descriptor file;
  std::string name;  // in the directory
  bool isCreator = false;
  bool isReplacing = false;
  Existing existing = Existing::Refuse;
};

class Folder {
 public:
  explicit Folder(std::string itsPath) : path(std::move(itsPath)) {}

  // Opens a file for reading; links aren't followed.
  Descriptor Open(std::string_view file) const;

  using Existing = zolt::Existing;
  // Creates a file and missing directories. `rights` are the permission bits; 0: default. Fails with
  // ZOLT_E_FILE_EXISTS if the file can't be created or another process is creating it.
  Status Create(std::string_view file, Existing existing, mode_t rights, NewFile& made) const;
  Status Join(std::string_view file, NewFile& joined) const;

 private:
  // Returns the directory that contains the file, and the name of the file there.
  Descriptor OpenDirectory(std::string_view file, bool make, std::string& name) const;

  const std::string path;
};

}  // namespace zolt
