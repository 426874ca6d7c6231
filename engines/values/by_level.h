#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string_view>
#include <unordered_map>

#include "runtime/text/strings.h"

namespace zolt {

// What belongs to the levels of a column, by their texts. Another format may have written the same number.
class ByLevel {
 public:
  // Blanks in front only align a number, but tell texts apart.
  explicit ByLevel(bool isOfTexts = false) : hasLeadingBlanks(isOfTexts) {}

  // The first that is told about a level holds. The text must live on.
  void Add(std::string_view text, std::int32_t what);
  std::int32_t Find(std::string_view text, std::optional<double> number, std::int32_t otherwise) const;

 private:
  std::string_view KeyOf(std::string_view text) const {
    return hasLeadingBlanks ? TrimRight(text) : TrimBlanks(text);
  }

  bool hasLeadingBlanks;
  std::unordered_map<std::string_view, std::int32_t> texts;
  std::map<double, std::int32_t> numbers;
};

}  // namespace zolt
