// Fixture that fits models of small tables, and functions that read their result tables. Expected values were
// computed with R.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <string>
#include <vector>

#include "client/models.h"
#include "client/rows.h"
#include "host/api/missing.h"
#include "results/model_tables.h"
#include "tests/row_lines.h"
#include "tests/service_fixture.h"

namespace zolt {

class ModelsTest : public ServiceTest {
 protected:
  // Unbalanced data with the classes `size` and `type`. With `hasMissing`, some numbers and classes are
  // missing.
  void AddMeasures(bool hasMissing = false) {
    std::vector<Column> columns{{U"size", {}}, {U"type", {}}, {U"x", {}}, {U"z", {}},
                                {U"w", {}},    {U"f", {}},    {U"y", {}}};
    for (int i = 0; i < 60; ++i) {
      const int size = i % 3, type = i / 3 % 2;
      if ((i % 5 == 0 && type == 1) || (size == 2 && i % 4 == 1)) continue;
      const double x = i * 37 % 23 / 4.0, z = i * 53 % 17 - 8;
      const double y = 2 + 0.5 * x - 0.1 * z + size * 1.5 - type * 0.7 + i * 29 % 13 / 6.0;
      double row[] = {double(size), double(type), x, z, 1.0 + i % 4, 1.0 + i % 3, y};
      if (hasMissing && i % 11 == 4) row[0] = kMissing;
      if (hasMissing && i == 7) row[1] = kMissing;
      if (hasMissing && i % 7 == 2) row[2] = kMissing;
      for (std::size_t k = 0; k < columns.size(); ++k) columns[k].values.push_back(row[k]);
    }
    AddTable("M", columns);
  }

  ModelResult Fit(const ModelRequest& query, const Selection& rows = {"M"}) {
    return AskFitModel(address, rows, query);
  }
};

// Returns the cell in the row with the given label: the first text column that isn't the same in all rows.
inline double Cell(const ModelResult& answer, TextView tableName, std::string_view row, TextView column,
                   std::size_t group = 0) {
  const QJTable* const table = answer.Find(tableName, group);
  if (!table) return ADD_FAILURE() << "The result table is missing.", 0;
  for (std::size_t i = 0; i < table->Rows(); ++i) {
    const bool isIt = std::ranges::any_of(table->Columns(), [&](const QJTabColumn& each) {
      return !each.IsNumeric() && each.Name() != U"Table" && each.TextAt(i) == row;
    });
    if (!isIt) continue;
    for (const QJTabColumn& each : table->Columns()) {
      if (each.Name() == column) return each.Numbers()[i];
    }
  }
  return ADD_FAILURE() << "There is no row " << row, 0;
}

// Returns a column of a result table, or an empty list if there is no such table.
inline std::vector<double> Numbers(const ModelResult& answer, TextView tableName, TextView column,
                                   std::size_t group = 0) {
  const QJTable* const table = answer.Find(tableName, group);
  return table ? Numbers(*table, column) : std::vector<double>();
}

inline void ExpectNear(double found, double expected) {
  constexpr double kTiny = 1e-10;
  EXPECT_NEAR(found, expected, std::abs(expected) * kTiny) << expected;
}

// Returns the numeric columns of a table by name.
inline std::map<Text, std::vector<double>> ReadNumbers(const ServerAddress& server,
                                                       const std::string& table) {
  const QJTable rows = AskRows(server, {{table}, {}, 0, 1000});
  std::map<Text, std::vector<double>> columns;
  for (const QJTabColumn& column : rows.Columns()) {
    if (column.IsNumeric()) columns[column.Name()] = {column.Numbers().begin(), column.Numbers().end()};
  }
  return columns;
}

}  // namespace zolt
