/*
 * Reads columns one at a time into a block of doubles, then scatters each block so that a row's
 * values lie side by side.
 */
#include "groups/aggregate_states.h"

#include <algorithm>
#include <cstring>

#include "host/api/missing.h"

namespace zolt {

void GatherValues(const SelectedRows& rows, const ValueLocation& column, double* values) {
  if (!column.isText) return rows.Gather(column, values);
  for (std::size_t i = 0; i < rows.Size(); ++i) {
    const char* const text = (column.isComputed ? rows.Computed(i) : rows.Row(i)) + column.offset;
    const auto isBlank = [](char byte) { return byte == ' '; };
    // The length is tested first because all_of accepts an empty range: a text of length 0 gives
    // 0, not kMissing.
    values[i] =
        column.length > 0 && *text == ' ' && std::all_of(text, text + column.length, isBlank) ? kMissing : 0;
  }
}

void BufferValues(const SelectedRows& rows, std::span<const ValueLocation> columns, char* const* places,
                  std::size_t offset) {
  double values[SelectedRows::kMost];
  for (std::size_t column = 0; column < columns.size(); ++column) {
    GatherValues(rows, columns[column], values);
    // Copied bytewise, as places need not be aligned; with offset 8, column 2 starts at byte 24.
    for (std::size_t i = 0; i < rows.Size(); ++i)
      std::memcpy(places[i] + offset + column * sizeof(double), &values[i], sizeof(double));
  }
}

}  // namespace zolt
