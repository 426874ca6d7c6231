// Formats the values of grouping columns. The server pads them to the width of the column: numbers on the
// left, texts on the right. Leading spaces of texts are part of the value.
#pragma once

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include "client/connection.h"
#include "programs/commands/text_table.h"

namespace zolt {

// Trims both sides of a number, and only trailing spaces of a text.
std::string ShownValue(std::string_view value, bool isNumber);

// Headings for the grouping columns.
std::vector<Heading> GroupingHeadings(const std::vector<std::string>& by);

class GroupCells {
 public:
  // `by` are column names, optionally with formats, as in day:MONYY7.
  GroupCells(const ServerAddress& server, const std::string& table, const std::vector<std::string>& by);

  std::string Show(std::size_t column, std::string_view value) const;
  std::vector<std::string> Show(const std::vector<std::string>& keys) const;
  bool IsText(std::size_t column) const { return areTexts.at(column); }
  bool AreTexts() const { return std::ranges::find(areTexts, false) == areTexts.end(); }

 private:
  std::vector<bool> areTexts, arePercentages;  // the latter only for people
};

}  // namespace zolt
