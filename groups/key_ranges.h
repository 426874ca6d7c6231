// Where keys stand among those of some rows: partitions that are ranges of keys follow each other in about
// the order of an answer.
//
//   KeyRanges ranges(keys, groupsOfSomeRows, 256);
//   word = ranges.WordOf(0, valueOfFirstKey) | ranges.WordOf(1, valueOfSecondKey);
//   partition = ranges.Find(word);
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "groups/keys.h"
#include "host/api/value_ranks.h"

namespace zolt {

class KeyRanges {
 public:
  // Cuts at the keys of some rows, so that about as many rows come to each range.
  KeyRanges(const GroupKeys& keys, std::span<const std::uint32_t> someGroups, std::size_t count);

  std::size_t Count() const { return begins.size() + 1; }
  std::size_t ColumnCount() const { return columns.size(); }  // that decide
  // Whether each value has a text of its own, as far as these rows show. Where some share theirs, parts are
  // merged in the order of all columns.
  bool AreExact() const { return areExact; }
  // What a value, as rows keep it, contributes to the word of its row.
  std::uint64_t WordOf(std::size_t column, std::string_view value) const {
    if (column >= columns.size()) return 0;
    const Column& its = columns[column];
    const auto place = std::ranges::upper_bound(its.beginnings, its.BeginningOf(value));
    return static_cast<std::uint64_t>(place - its.beginnings.begin()) << its.shift;
  }
  std::uint16_t Find(std::uint64_t word) const {
    const std::size_t top = word >> kOtherBits;
    const auto first = begins.begin();
    return static_cast<std::uint16_t>(std::upper_bound(first + byTop[top], first + byTop[top + 1], word) -
                                      first);
  }

 private:
  static constexpr int kTopBits = 12, kOtherBits = 64 - kTopBits;

  struct Column {
    std::uint64_t BeginningOf(std::string_view value) const {
      return OrderWordAt(value.data() + common, isText, value.size() - common);
    }

    bool isText;
    std::size_t common;                       // bytes with which all texts of some rows begin
    std::vector<std::uint64_t> beginnings{};  // of the values of these rows, in their order
    int shift = 0;
  };
  const bool areExact;
  std::vector<Column> columns;        // the first ones that tell the ranges apart, as far as a word has room
  std::vector<std::uint64_t> begins;  // of all ranges but the first
  std::array<std::uint16_t, (1 << kTopBits) + 1> byTop{};  // the first of these whose word begins so or later
};

}  // namespace zolt
