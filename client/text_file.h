// A file that several threads read in parts, more than once. Errors are thrown as std::runtime_error, also if
// the file changes meanwhile.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "host/api/folder.h"

namespace zolt {

class TextFile {
 public:
  // A part of the file in thread-local memory, with 8 readable bytes before and after it.
  struct Part {
    std::string_view text;
    std::size_t begin;  // in the file

    std::size_t OffsetOf(const char* place) const {
      return begin + static_cast<std::size_t>(place - text.data());
    }
  };

  void Open(const std::string& path);
  std::size_t Size() const { return size; }
  std::span<const std::int64_t> Identity() const { return identity; }
  void CheckIsUnchanged() const;

  Part Read(std::size_t begin, std::size_t length) const;  // valid until the next call in this thread
  // "Line 12", for messages.
  std::string LineOf(const Part& part, const char* place) const;
  // Throws if a part has another encoding or NUL bytes. Returns whether it may have blanks that aren't ASCII.
  bool CheckIsUtf8(const Part& part) const;

 private:
  // The file isn't memory-mapped, since truncating it would cause a crash.
  void ReadAt(std::size_t begin, std::span<char> target) const;

  Descriptor file;
  std::array<std::int64_t, 3> identity{};
  std::size_t size = 0;
};

[[noreturn]] void RefuseChangedFile();
// Throws if a property of the file has changed since it was first read.
inline void CheckIsTheSame(bool isTheSame) {
  if (!isTheSame) RefuseChangedFile();
}

}  // namespace zolt
