// Rows with only the columns that a module has requested, if these are a small part. They are read from the
// table's column copies, which saves memory bandwidth.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <span>
#include <utility>
#include <vector>

#include "engines/external/columns.h"
#include "engines/external/row_supply.h"
#include "request/columns.h"

namespace zolt {

class NarrowRows {
 public:
  NarrowRows() = default;  // full rows
  NarrowRows(std::span<const qjVar* const> requested, std::size_t rowLength) {
    constexpr std::size_t kGain = 2, kMost = 16;
    for (const qjVar* const column : requested) {
      if (column->offset < 0) continue;  // computed values are stored separately
      columns.push_back(PlaceOf(*column));
    }
    const auto isNumber = [](const qjVar* column) { return column->type == qjVar::kNumeric; };
    const bool areNumbers = std::ranges::all_of(requested, isNumber);
    const bool areFew = columns.size() <= kMost && columns.size() * sizeof(double) * kGain <= rowLength;
    if (!areNumbers || !areFew) columns.clear();
  }

  std::size_t Length(std::size_t rowLength) const {
    return columns.empty() ? rowLength : columns.size() * sizeof(double);
  }

  // Sets the offsets of the requested columns in such rows.
  void Place(std::span<ExtColumn> requested) const {
    if (columns.empty()) return;
    std::int32_t next = 0;
    for (ExtColumn& column : requested) {
      if (column.offset >= 0) column.offset = std::exchange(next, next + std::int32_t{sizeof(double)});
    }
  }

  // `room` is a buffer that must live as long as `narrow`.
  void Narrow(const SelectedRows& rows, std::vector<char>& room, ModuleRowBatch& narrow) const {
    if (columns.empty()) return;
    if (columns.size() == 1) {
      const ColumnValues only = rows.Values(columns.front());
      narrow.first = only.first, narrow.rowLength = only.step;
      return;
    }
    const std::size_t length = columns.size() * sizeof(double);
    room.resize(SelectedRows::kMost * length);
    for (std::size_t i = 0; i < columns.size(); ++i) {
      const ColumnValues from = rows.Values(columns[i]);
      char* to = room.data() + i * sizeof(double);
      for (std::size_t row = 0; row < rows.count; ++row, to += length) {
        std::memcpy(to, from.Of(row), sizeof(double));
      }
    }
    narrow.first = room.data(), narrow.rowLength = length;
  }

 private:
  std::vector<ValueLocation> columns;  // in the rows of the table
};

}  // namespace zolt
