// Rows in forms that are easy to compare.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "host/api/formats.h"
#include "host/api/results.h"

namespace zolt {

// Returns a text for each row, with blanks between the cells: "new 7 .".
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

// Returns the numbers of a column.
inline std::vector<double> Numbers(const QJTable& table, TextView name) {
  for (const QJTabColumn& column : table.Columns()) {
    if (column.Name() == name) return {column.Numbers().begin(), column.Numbers().end()};
  }
  ADD_FAILURE() << "There is no such column.";
  return {};
}

}  // namespace zolt
