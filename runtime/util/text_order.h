// Speeds up sorting of many texts by their bytes.
#pragma once

#include <algorithm>
#include <cstddef>
#include <string_view>
#include <utility>

#include "host/api/value_ranks.h"

namespace zolt {

// The length of the common prefix of all texts, which needn't be compared.
class CommonPrefix {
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
