// Tables of text that people like to read: numbers stand with their points under each other.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "host/api/results.h"

namespace zolt {

struct Heading {
  std::string text;
  bool isOverNumbers = false;
  bool isOverPictures = false;  // as columns without a heading are, apart from the first
};
inline constexpr bool kNumbers = true;

class TextTable {
 public:
  explicit TextTable(const std::vector<Heading>& headings);

  void AddRow(const std::vector<std::string>& cells);
  // What is too wide for the terminal stands in parts below each other, each with the first column. Texts
  // that are too long even for that end in "…".
  void Print();

  // For other programs: numbers with all their digits and no pictures. It holds for all tables.
  static inline bool areCsv = false;

 private:
  enum class Line { OfHeadings, OfCells };

  struct Column {
    Heading heading;
    std::size_t width = 0;     // of texts and headings, or of what stands before the points
    std::size_t fraction = 0;  // places behind that

    void MakeRoom(std::string_view cell);
    void Limit(std::size_t most);  // texts only: numbers stay whole
    std::size_t Width() const;
    void Append(std::string_view cell, Line line, std::string& lines) const;
  };

  // The first column and those from `begin` to `end`.
  void AppendLine(Line line, const std::vector<std::string_view>& texts, std::size_t begin, std::size_t end,
                  std::string& lines) const;

  void PrintCsv() const;

  std::vector<Column> columns;
  std::string cells;  // row by row, each ended by a NUL: there may be millions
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
