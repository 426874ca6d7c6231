/*
 * Derives cut points between partitions from a sample of groups. Column after column, the
 * constructor turns values into ranks packed into one 64-bit word and cuts the sorted words at
 * even distances; Find later searches these cuts, narrowed by a word's top 12 bits.
 */
#include "groups/key_ranges.h"

#include <algorithm>
#include <bit>

#include "runtime/util/text_order.h"

namespace zolt {

KeyRanges::KeyRanges(const GroupKeys& keys, std::span<const std::uint32_t> someGroups, std::size_t count)
    : areExact(keys.HaveOwnTexts()) {
  int left = 64;  // bits of a word
  std::vector<std::uint64_t> words(someGroups.size());
  const auto areEnough = [&] {
    return areExact && !begins.empty() && std::ranges::adjacent_find(begins) == begins.end();
  };
  for (std::size_t i = 0; i < keys.ColumnCount() && !areEnough(); ++i) {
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
    // Ranks run from 0 to the number of beginnings, so 5 distinct ones need 3 bits and a first
    // column gets shift 61. A column without room is dropped, and the cuts from the previous ones
    // stay.
    column.shift = left -= static_cast<int>(std::bit_width(all.size()));
    if (left < 0) break;
    columns.push_back(std::move(column));
    for (std::size_t k = 0; k < words.size(); ++k)
      words[k] |= WordOf(i, levels.Raw(keys.Level(someGroups[k], i)));
    std::vector<std::uint64_t> sorted = words;
    std::ranges::sort(sorted);
    begins.clear();
    // With 10 sorted words and 4 ranges, the cuts are at 2, 5 and 7.
    for (std::size_t k = 1; k < count; ++k) begins.push_back(sorted[k * sorted.size() / count]);
  }
  for (std::size_t top = 1; top < byTop.size(); ++top) {
    const auto isBefore = [=](std::uint64_t begin) { return begin >> kOtherBits < top; };
    byTop[top] = static_cast<std::uint16_t>(std::ranges::count_if(begins, isBefore));
  }
}

}  // namespace zolt
