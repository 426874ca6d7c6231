// Rows of a result table in the form in which tables of the server keep theirs.
#pragma once

#include <cstddef>

#include "host/api/results.h"
#include "tables/columns/row_layout.h"

namespace zolt {

struct RecordFormat {
  const qjVarList& columns;  // as many as the result table has, of the same types
  std::size_t rowLength;
  const Transcoder& encoding;
};

// Texts get the width that they have so far.
RowLayout LayOutRecords(const QJTable& table);

// Texts are cut or padded to the width of their columns. Allocates nothing when the encoding is UTF-8.
void WriteRecords(const QJTable& table, std::size_t firstRow, std::size_t count, const RecordFormat& format,
                  std::byte* target);

}  // namespace zolt
