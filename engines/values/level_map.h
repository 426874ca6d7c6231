#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string_view>
#include <unordered_map>

#include "runtime/text/strings.h"

namespace zolt {

// Maps the levels of a column to numbers, by text. Numeric levels also match if another format wrote them.
class LevelMap {
 public:
  // Leading blanks only align numbers, but distinguish texts.
  explicit LevelMap(bool isOfTexts = false) : hasLeadingBlanks(isOfTexts) {}

  // If a level is added again, its first number remains. `text` must outlive this object.
  void Add(std::string_view text, std::int32_t itsNumber);
  // Finds the number of a level by its text, or by its value if another format wrote it.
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
