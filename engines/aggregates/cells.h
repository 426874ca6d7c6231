// Finished statistics of groups: so many numbers and so many texts for each.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "groups/bytes.h"
#include "host/api/missing.h"

namespace zolt {

// Parts of groups that have them already and only move.
class Cells {
 public:
  Cells(std::size_t numbersPerGroup, std::size_t textsPerGroup)
      : numberCount(numbersPerGroup), textCount(textsPerGroup) {}

  std::span<double> Numbers(std::uint32_t group) { return {&numbers[group * numberCount], numberCount}; }
  std::span<std::string> Texts(std::uint32_t group) { return {&texts[group * textCount], textCount}; }

  std::size_t BytesPerGroup() const { return numberCount * sizeof(double) + textCount * sizeof(std::string); }
  void Grow(std::size_t groups) {
    AskForRoom(numbers, groups * numberCount);
    numbers.resize(groups * numberCount, kMissing);
    AskForRoom(texts, groups * textCount);
    texts.resize(groups * textCount);
  }
  Cells Fresh() const { return {numberCount, textCount}; }
  void Save(std::uint32_t group, std::vector<std::byte>& bytes) const {
    for (std::size_t i = 0; i < numberCount; ++i) Append(bytes, numbers[group * numberCount + i]);
    for (std::size_t i = 0; i < textCount; ++i) {
      const std::string& text = texts[group * textCount + i];
      Append(bytes, std::uint64_t{text.size()});
      Append(bytes, std::string_view(text));
    }
  }
  Status Merge(std::uint32_t group, std::span<const std::byte>& bytes) {
    for (double& number : Numbers(group)) {
      if (!TakeValue(bytes, number)) return ZOLT_E_INVALID_OPTION;
    }
    for (std::string& text : Texts(group)) {
      std::uint64_t length;
      if (!TakeValue(bytes, length) || length > bytes.size()) return ZOLT_E_INVALID_OPTION;
      const auto taken = TakeBytes(bytes, length);
      text.assign(reinterpret_cast<const char*>(taken.data()), taken.size());
    }
    return {};
  }
  Cells& operator[](std::uint32_t) { return *this; }

 private:
  std::size_t numberCount, textCount;
  std::vector<double> numbers;
  std::vector<std::string> texts;
};

}  // namespace zolt
