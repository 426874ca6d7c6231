// Shortcuts for whoever sorts many texts by their bytes.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string_view>
#include <utility>

namespace zolt {

// Orders texts as CompareBytes does, by their first eight bytes: that decides most comparisons.
inline std::uint64_t OrderWord(std::string_view text) {
  char bytes[9] = "        ";
  std::copy_n(text.begin(), std::min(text.size(), std::size_t{8}), bytes);
  std::uint64_t word;
  std::memcpy(&word, bytes, sizeof word);
  return __builtin_bswap64(word);
}

// How many bytes all texts begin with, which needn't be compared.
class CommonBeginning {
 public:
  std::size_t Add(std::string_view text) {
    if (std::exchange(isFirst, false)) shared = text;
    shared =
        shared.substr(0, static_cast<std::size_t>(std::ranges::mismatch(shared, text).in1 - shared.begin()));
    return shared.size();
  }
  std::size_t Size() const { return shared.size(); }

 private:
  bool isFirst = true;
  std::string_view shared;
};

}  // namespace zolt
