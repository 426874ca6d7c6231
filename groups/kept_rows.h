// Rows that wait until somebody works on their partition: the key of each, and its values behind it.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <memory>

#include "host/api/interruption.h"

namespace zolt {

class KeptRows {
 public:
  std::size_t Bytes() const { return size; }
  const char* Begin() const { return bytes.get(); }

  void Reserve(std::size_t more) {
    constexpr std::size_t kMuch = std::size_t{1} << 20;
    if (more <= room - size) return;
    const std::size_t wanted = std::max(size + more, 2 * size);
    if (wanted >= kMuch) CheckInterruption(wanted);
    auto larger = std::make_unique_for_overwrite<char[]>(wanted);
    if (size > 0) std::memcpy(larger.get(), bytes.get(), size);
    bytes = std::move(larger);
    room = wanted;
  }
  void Append(const char* row, std::size_t length) {
    if (length > room - size) Reserve(length);
    std::memcpy(bytes.get() + size, row, length);
    size += length;
  }

 private:
  std::unique_ptr<char[]> bytes;
  std::size_t size = 0;
  std::size_t room = 0;
};

}  // namespace zolt
