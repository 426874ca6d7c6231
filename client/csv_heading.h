// Finds out how the lines of a CSV file are divided, and which one names the columns.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "client/csv_column.h"
#include "client/csv_fields.h"

namespace zolt {

struct CsvHeading {
  CsvSeparator separator;
  std::size_t begin = 0;          // offset of the line with the names
  std::int64_t skippedLines = 0;  // above it, without empty ones
  std::string title{};            // the first of these
};

// Examines the first hundred lines. The separator is the one that divides most of them alike, unless the file
// declares it; the names are in the first line with as many fields. `isCut`: the text ends within a line.
CsvHeading FindHeading(std::string_view text, bool isCut, char declared);

// Whether names are probably the values of a first row: dates or numbers above others, except for whole
// numbers that ascend from column to column, such as years.
bool AreValues(std::span<const std::string> names, std::span<const CsvColumnStatistics> columns);

}  // namespace zolt
