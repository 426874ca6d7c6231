// Converts rows of a result table to the format of server tables.
#pragma once

#include <cstddef>

#include "host/api/results.h"
#include "tables/columns/row_layout.h"

namespace zolt {

// The columns of the server table, and the encoding of its texts.
struct RecordFormat {
  const qjVarList& columns;  // same number and types as in the result table
  std::size_t rowLength;
  const Transcoder& encoding;
};

// Text columns get the width of their longest text.
RowLayout LayOutRecords(const QJTable& table);

// Truncates or pads texts to the width of their columns. Doesn't allocate memory if the encoding is UTF-8.
void WriteRecords(const QJTable& table, std::size_t firstRow, std::size_t count, const RecordFormat& format,
                  std::byte* target);

}  // namespace zolt
