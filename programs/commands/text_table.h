// Tables of text that people like to read: numbers stand with their points under each other.
#pragma once

#include <string>
#include <vector>

#include "host/api/results.h"

namespace zolt {

struct Heading {
  std::string text;
  bool isOverNumbers = false;
};
inline constexpr bool kNumbers = true;

class TextTable {
 public:
  explicit TextTable(const std::vector<Heading>& headings);

  void AddRow(const std::vector<std::string>& cells);
  // What is too wide for the terminal stands in parts below each other, each with the first column.
  void Print() const;

 private:
  struct Column {
    Heading heading;
    std::vector<std::string> cells;

    // The heading and the cells, padded to one width.
    std::vector<std::string> Layout() const;
  };
  std::vector<Column> columns;
};

// Tables of groups begin with the columns that make the groups.
std::vector<Heading> KeyHeadings(const std::vector<std::string>& by);
std::vector<std::string> KeyCells(const std::vector<std::string>& keys);

// A result table with its label and notes. Columns have their labels above them, or their names. The first
// ones can be left out.
void Print(const QJTable& table, std::size_t firstColumn = 0);

// Texts come from anywhere: none may break the lines of a table or give orders to a terminal.
std::string WithoutControls(const std::string& text);

// With six digits, or all of a whole number; a missing value as it is written elsewhere.
std::string NumberText(double value);

}  // namespace zolt
