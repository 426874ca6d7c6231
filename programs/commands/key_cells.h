// The values of the columns that make groups, as answers bring them: each as wide as its column. Numbers have
// blanks in front of them, which mean nothing, while those of texts belong to them.
#pragma once

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include "client/connection.h"

namespace zolt {

// Without blanks around a number, and without those behind a text.
std::string ShownValue(std::string_view value, bool isNumber);

class KeyCells {
 public:
  // Of these columns, perhaps with formats, as in day:MONYY7.
  KeyCells(const ServerAddress& server, const std::string& table, const std::vector<std::string>& by);

  std::string Show(std::size_t column, std::string_view value) const {
    return ShownValue(value, column >= areTexts.size() || !areTexts[column]);
  }
  std::vector<std::string> Show(const std::vector<std::string>& keys) const;
  bool IsText(std::size_t column) const { return areTexts.at(column); }
  bool AreTexts() const { return std::ranges::find(areTexts, false) == areTexts.end(); }

 private:
  std::vector<bool> areTexts;
};

}  // namespace zolt
