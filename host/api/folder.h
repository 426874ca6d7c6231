// Files below one folder, by paths that strangers give: neither ".." nor a link leads out of it.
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

// Of a write that finds no more room. Callers say it in words of their own: nobody outside sees this status.
inline constexpr Status kDiskFull(0x80BFE81C);

// An open file or directory of the system.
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
  // The same numbers for the same state of a file, on every machine that sees it.
  std::array<std::int64_t, 3> Identity() const;
  // A name that the system keeps with the file: empty where nobody has set one, or the system can't.
  std::string Owner() const;
  bool CanHaveOwner() const;
  void SetOwner(const std::string& name) const;
  // All of the bytes, or QJ_E_SERVICE_MISSING. Writing and flushing may also fail with kDiskFull. Any
  // number of threads at once.
  Status ReadAt(std::int64_t offset, std::span<std::byte> target) const;
  Status WriteAt(std::int64_t offset, std::span<const std::byte> data) const;
  // Returns when what was written would outlast a loss of power. Who has said before what he has written has
  // less to wait for.
  Status Flush() const;
  void BeginFlush(std::int64_t offset, std::size_t bytes) const;
  // Whoever wants to write this file, which is open for reading, has to wait until it is closed, if the
  // system has the patience. False when somebody writes it already or has it in his memory, even in another
  // container.
  bool HoldBackWriters() const;

 private:
  int number;
};

// For reading. Empty when the system refuses.
Descriptor OpenFile(const std::string& path);

enum class Existing { Replace, Refuse };

// Several processes may write one file together: one of them creates it aside, the others join it, and the
// first one puts it in its place when all are done. Until then, and whatever happens meanwhile, everybody
// sees the file that was there before.
class NewFile {
 public:
  NewFile() = default;
  NewFile& operator=(NewFile&& other) noexcept;
  ~NewFile();

  const Descriptor& File() const { return file; }
  bool IsReplacing() const { return isReplacing; }  // a file that was there when this one was begun
  // Returns when the file would outlast a loss of power. ZOLT_E_FILE_EXISTS when it mustn't replace one that
  // has come meanwhile.
  Status Keep();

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

  // Links are no files here, wherever they lead.
  Descriptor Open(std::string_view file) const;

  using Existing = zolt::Existing;
  // Makes the directories on the way, too. `rights` are those of the file, 0 the usual ones.
  // ZOLT_E_FILE_EXISTS when it can't be made or somebody else is making it.
  Status Create(std::string_view file, Existing existing, mode_t rights, NewFile& made) const;
  Status Join(std::string_view file, NewFile& joined) const;

 private:
  // The directory that holds the file, and the name that it has there.
  Descriptor OpenDirectory(std::string_view file, bool make, std::string& name) const;

  const std::string path;
};

}  // namespace zolt
