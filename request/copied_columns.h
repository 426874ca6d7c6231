// Copies columns of a table, including columns with several values per row, to a new table.
#pragma once

#include <vector>

#include "tables/columns/row_layout.h"
#include "tables/columns/row_map.h"
#include "tables/table.h"

namespace zolt {

// Adds a copy of a column to the layout of a new table and returns the mapping for its values. Texts are
// converted if the new table has another encoding.
RowMap::Move CopyColumn(const ServerTable& table, const qjVar& column, RowLayout& layout,
                        const FormatRecord& format = {}, const Transcoder* encoding = nullptr);

// Whether `moves` contain the column, whatever its name is in the new table.
bool IsCopied(const qjVar& column, const RowLayout& to, const std::vector<RowMap::Move>& moves);

// Size of the column's values in a row.
std::size_t BytesInRow(const ServerTable& table, const qjVar& column);

}  // namespace zolt
