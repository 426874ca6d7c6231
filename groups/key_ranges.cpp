#include "groups/key_ranges.h"

#include <algorithm>
#include <bit>

#include "runtime/util/text_order.h"

namespace zolt {

KeyRanges::KeyRanges(const GroupKeys& keys, std::span<const std::uint32_t> someGroups, std::size_t count) {
  int left = 64;  // bits of a word
  for (std::size_t i = 0; i < keys.ColumnCount(); ++i) {
    const Levels& levels = keys.Column(i);
    const bool isText = levels.Key().place.isText;
    CommonBeginning common;
    for (std::uint32_t level = 0; isText && level < levels.Size(); ++level) common.Add(levels.Raw(level));
    Column column{isText, common.Size()};
    std::vector<std::uint64_t>& all = column.beginnings;
    for (std::uint32_t level = 0; level < levels.Size(); ++level)
      all.push_back(column.BeginningOf(levels.Raw(level)));
    std::ranges::sort(all);
    all.erase(std::unique(all.begin(), all.end()), all.end());
    column.shift = left -= static_cast<int>(std::bit_width(all.size()));
    if (left < 0) break;
    columns.push_back(std::move(column));
  }
  std::vector<std::uint64_t> words;
  for (const std::uint32_t group : someGroups) {
    std::uint64_t& word = words.emplace_back(0);
    for (std::size_t i = 0; i < columns.size(); ++i)
      word |= WordOf(i, keys.Column(i).Raw(keys.Level(group, i)));
  }
  std::ranges::sort(words);
  for (std::size_t i = 1; i < count; ++i) begins.push_back(words[i * words.size() / count]);
  for (std::size_t top = 1; top < byTop.size(); ++top) {
    const auto isBefore = [=](std::uint64_t begin) { return begin >> kOtherBits < top; };
    byTop[top] = static_cast<std::uint16_t>(std::ranges::count_if(begins, isBefore));
  }
}

}  // namespace zolt
