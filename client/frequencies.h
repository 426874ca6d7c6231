// Frequencies of values, and cross-tabulations.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "actions/stats/frequency_wire.h"
#include "client/selection.h"
#include "host/api/missing.h"

namespace zolt {

// A level of a column: its formatted value, and the number of its rows.
struct Level {
  std::string text;
  double value;  // of a number, or the middle of a bin
  double rows;
};
// The levels of a column.
struct ColumnLevels {
  Text name;
  bool isNumeric;
  std::vector<Level> levels;
};

// Frequencies of the levels of each column. Limits, flags and the treatment of missing values are those of
// `rows.by`. There may be fewer formats than columns.
std::vector<ColumnLevels> AskFrequencies(const ServerAddress& server, const Selection& rows,
                                         std::span<const Text> columns, std::span<const Text> formats = {});

// Stored levels of the categorical columns of a table, or of one column.
std::vector<ColumnLevels> AskClassLevels(const ServerAddress& server, const std::string& table,
                                         const Text& column = {}, const Text& where = {});

// If a column is empty, the table has a single row or column.
struct CrossTabRequest {
  struct Side {
    Text column{};
    Text format{};
    std::int32_t bins = 0;
    double lowest = kMissing, highest = kMissing;
  };
  Side rows{}, columns{};
  Text weight{};
  std::int32_t statistics = 0;
  std::int32_t margins = 0;
};

// The cross table of one group.
struct CrossTabResult {
  struct Side {
    std::vector<std::string> labels;
    std::vector<double> values;                   // of numeric columns
    std::vector<std::vector<double>> statistics;  // margins, if requested; as for cells
  };
  std::vector<std::string> key;
  Side rows, columns;
  std::vector<std::int32_t> codes;                  // codes of the statistics
  std::vector<std::vector<double>> cells;           // for each statistic, the values of all cells, row by row
  std::vector<std::int32_t> cellRows, cellColumns;  // indexes of the cells of a sparse table
  std::vector<std::vector<double>> totals;
  std::vector<AssociationRecord> measures;
};

// Returns a table for each group of `rows.by`.
std::vector<CrossTabResult> AskCrossTab(const ServerAddress& server, const Selection& rows,
                                        const CrossTabRequest& query);
// Saves a row for each cell as a temporary table. Returns its name, or an empty one if there are no cells.
std::string AskCrossTabTable(const ServerAddress& server, const Selection& rows,
                             const CrossTabRequest& query);

}  // namespace zolt
