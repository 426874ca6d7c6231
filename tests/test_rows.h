// Tables for tests, described column by column:
//   {{U"units", {3, 7, kMissing}}, {U"region", {}, {"East", "West", ""}}}
#pragma once

#include <algorithm>
#include <cstddef>
#include <string>
#include <vector>

#include "tables/columns/row_layout.h"

namespace zolt {

// A column with its values.
struct TestColumn {
  TextView name;
  std::vector<double> values;
  std::vector<std::string> texts{};  // instead of numbers; the longest one determines the width
};

// The rows of these columns as the server stores them, after a column `kind` of empty texts.
class TestRows {
 public:
  explicit TestRows(const std::vector<TestColumn>& ofTable) : columns(ofTable) {
    layout.AddChrVar(U"kind", 3);
    for (const TestColumn& column : columns) {
      if (column.texts.empty()) {
        layout.AddNumVar(column.name);
      } else {
        const auto widest = std::ranges::max_element(column.texts, {}, &std::string::size);
        layout.AddChrVar(column.name, std::max<std::size_t>(widest->size(), 1));
      }
    }
  }

  const RowLayout& Layout() const { return layout; }
  std::size_t Count() const { return std::max(columns[0].values.size(), columns[0].texts.size()); }

  std::vector<std::byte> Bytes(std::size_t begin, std::size_t end) const {
    RowWriter writer(layout);
    for (std::size_t row = begin; row < std::min(end, Count()); ++row) {
      writer.Add("");
      for (const TestColumn& column : columns) {
        column.texts.empty() ? writer.Add(column.values.at(row)) : writer.Add(column.texts.at(row));
      }
    }
    return writer.Take();
  }

 private:
  const std::vector<TestColumn> columns;
  RowLayout layout;
};

}  // namespace zolt
