// How often values occur, alone and together.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "actions/stats/frequency_wire.h"
#include "client/selection.h"
#include "host/api/missing.h"

namespace zolt {

struct Level {
  std::string text;
  double value;  // of a number; the middle of a bin
  double rows;
};
struct ColumnLevels {
  Text name;
  bool isNumeric;
  std::vector<Level> levels;
};

// The limits, flags and missing values of `rows.by` count for the levels. Formats may be fewer than columns.
std::vector<ColumnLevels> AskFrequencies(const ServerAddress& server, const Selection& rows,
                                         std::span<const Text> columns, std::span<const Text> formats = {});

// Those of class columns over the whole table: of all, or of one that is named; none when that has no levels.
std::vector<ColumnLevels> AskClassLevels(const ServerAddress& server, const std::string& table,
                                         const Text& column = {}, const Text& where = {});

// Without a column the table has one column, or one row.
struct CrossTabQuestion {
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

struct CrossTabAnswer {
  struct Side {
    std::vector<std::string> labels;
    std::vector<double> values;                   // of numbers
    std::vector<std::vector<double>> statistics;  // when they were asked for; as for cells
  };
  std::vector<std::string> key;
  Side rows, columns;
  std::vector<std::int32_t> codes;                  // of the statistics
  std::vector<std::vector<double>> cells;           // for each statistic those of all cells, row by row
  std::vector<std::int32_t> cellRows, cellColumns;  // of a sparse table
  std::vector<std::vector<double>> totals;
  std::vector<AssociationRecord> measures;
};

// A table for each group of `rows.by`.
std::vector<CrossTabAnswer> AskCrossTab(const ServerAddress& server, const Selection& rows,
                                        const CrossTabQuestion& question);
// The same as a table of the server with a row for each cell. Returns its name; an empty one when nothing was
// counted.
std::string AskCrossTabTable(const ServerAddress& server, const Selection& rows,
                             const CrossTabQuestion& question);

}  // namespace zolt
