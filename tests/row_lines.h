// Rows as tests like to compare them.
#pragma once

#include <string>
#include <vector>

#include "host/api/formats.h"
#include "host/api/results.h"

namespace zolt {

// A line for each row, with blanks between the cells: "new 7 .".
inline std::vector<std::string> RowLines(const QJTable& table) {
  std::vector<std::string> lines(table.Rows());
  for (const QJTabColumn& column : table.Columns()) {
    for (std::size_t row = 0; row < lines.size(); ++row) {
      if (&column != table.Columns().data()) lines[row] += ' ';
      lines[row] += column.IsNumeric() ? NumberToText(column.Numbers()[row], 24) : column.TextAt(row);
    }
  }
  return lines;
}

}  // namespace zolt
