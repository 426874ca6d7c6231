// A file that several threads read part by part, more than once: it must stay as it is meanwhile. What is
// wrong with it is thrown as std::runtime_error.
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
  // A part in the memory of a thread, with room for a word on either side.
  struct Part {
    std::string_view text;
    std::size_t begin;  // in the file
  };

  void Open(const std::string& path);
  std::size_t Size() const { return size; }
  std::span<const std::int64_t> Identity() const { return identity; }
  void CheckIsUnchanged() const;

  Part Read(std::size_t begin, std::size_t length) const;  // valid until this thread reads more
  // "Line 12", for messages.
  std::string LineOf(const Part& part, const char* place) const;
  void CheckIsUtf8(const Part& part) const;  // without NUL bytes

 private:
  // Files aren't mapped: who cuts one would take pages away that are read here.
  void ReadAt(std::size_t begin, std::span<char> target) const;

  Descriptor file;
  std::array<std::int64_t, 3> identity{};
  std::size_t size = 0;
};

// What was learnt about a file must still be true of it.
void CheckIsTheSame(bool isTheSame);

}  // namespace zolt
