// Finished statistics of groups, as rows of numbers and texts.
#pragma once

#include <cstdint>
#include <limits>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "groups/serialization.h"
#include "host/api/missing.h"
#include "runtime/process/memory_cache.h"

namespace zolt {

// Finished statistics of groups, as rows of numbers and texts: aggregate states that are already final and
// are only moved between partitions and processes.
class Cells {
 public:
  Cells(std::size_t numbersPerRow, std::size_t textsPerRow)
      : numberCount(numbersPerRow), textCount(textsPerRow) {}

  // Adds a row to a group, which usually has one. A group's rows keep the order in which they are added.
  std::uint32_t AddRow(std::uint32_t group) {
    const auto row = static_cast<std::uint32_t>(rowCount);
    if (!isLinked && group != row) Link();
    ++rowCount;
    CheckCapacity(numbers, numbers.size() + numberCount);
    for (std::size_t i = 0; i < numberCount; ++i) numbers.push_back(kMissing);
    if (textCount > 0) texts.resize(texts.size() + textCount);
    if (isLinked) LinkRow(group, row);
    return row;
  }
  // Adds a row for each group before `end`, for groups with exactly one row of numbers. Returns the first new
  // row.
  double* AddRowsUpTo(std::uint32_t end) {
    numbers.resize(end * numberCount, kMissing);
    return &numbers[std::exchange(rowCount, end) * numberCount];
  }
  template <typename Visit>
  void ForRows(std::uint32_t group, Visit visit) const {
    if (!isLinked) return group < rowCount ? visit(group) : void();
    for (std::uint32_t row = groups[group].first; row != kNone; row = next[row]) visit(row);
  }
  // Prefetches the row of a group, assuming that it has one.
  void Prefetch(std::uint32_t group) const {
    const double* const its = numbers.data() + group * numberCount;
    __builtin_prefetch(its);
    __builtin_prefetch(its + numberCount - 1);
  }
  std::span<double> Numbers(std::uint32_t row) { return {numbers.data() + row * numberCount, numberCount}; }
  std::span<std::string> Texts(std::uint32_t row) { return {texts.data() + row * textCount, textCount}; }
  std::size_t Rows() const { return rowCount; }

  std::size_t BytesPerGroup() const {
    return sizeof(Ends) + numberCount * sizeof(double) + textCount * sizeof(std::string);
  }
  void Grow(std::size_t count) {
    groupCount = count;
    if (!isLinked) return;
    CheckCapacity(groups, count);
    groups.resize(count);
  }
  // For callers that know the number of rows.
  void Reserve(std::size_t rows) { ReserveMemory(numbers, rows * numberCount); }
  Cells Fresh() const { return {numberCount, textCount}; }
  void Save(std::uint32_t group, std::vector<std::byte>& bytes) const {
    std::uint64_t count = 0;
    ForRows(group, [&](std::uint32_t) { ++count; });
    Append(bytes, count);
    ForRows(group, [&](std::uint32_t row) {
      for (std::size_t i = 0; i < numberCount; ++i) Append(bytes, numbers[row * numberCount + i]);
      for (std::size_t i = 0; i < textCount; ++i) {
        const std::string& text = texts[row * textCount + i];
        Append(bytes, std::uint64_t{text.size()});
        Append(bytes, std::string_view(text));
      }
    });
  }
  Status Merge(std::uint32_t group, std::span<const std::byte>& bytes) {
    std::uint64_t left;
    if (!TakeValue(bytes, left)) return ZOLT_E_INVALID_OPTION;
    for (; left > 0; --left) {
      const std::uint32_t row = AddRow(group);
      for (double& number : Numbers(row)) {
        if (!TakeValue(bytes, number)) return ZOLT_E_INVALID_OPTION;
      }
      for (std::string& text : Texts(row)) {
        std::uint64_t length;
        if (!TakeValue(bytes, length) || length > bytes.size()) return ZOLT_E_INVALID_OPTION;
        const auto taken = TakeBytes(bytes, length);
        text.assign(reinterpret_cast<const char*>(taken.data()), taken.size());
      }
    }
    return {};
  }
  Cells& operator[](std::uint32_t) { return *this; }

 private:
  static constexpr std::uint32_t kNone = std::numeric_limits<std::uint32_t>::max();
  // The linked list of a group's rows.
  struct Ends {
    std::uint32_t first = kNone, last = kNone;
  };

  void LinkRow(std::uint32_t group, std::uint32_t row) {
    next.push_back(kNone);
    auto& [first, last] = groups[group];
    (first == kNone ? first : next[last]) = row;
    last = row;
  }
  void Link() {
    isLinked = true;
    Grow(groupCount);
    for (std::uint32_t row = 0; row < rowCount; ++row) LinkRow(row, row);
  }

  std::size_t numberCount, textCount;
  AreaVector<double> numbers;
  std::vector<std::string> texts;
  std::size_t rowCount = 0, groupCount = 0;
  bool isLinked = false;            // if false, row i belongs to group i
  std::vector<std::uint32_t> next;  // next row of the same group
  std::vector<Ends> groups;
};

}  // namespace zolt
