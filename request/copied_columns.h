// New tables that have columns of others, with all values that a row has in each.
#pragma once

#include <vector>

#include "tables/columns/row_layout.h"
#include "tables/columns/row_map.h"
#include "tables/table.h"

namespace zolt {

// Adds a copy of a column to a new table, and tells where its values go. Texts get the encoding of that
// table, if it has another one.
RowMap::Move CopyColumn(const ServerTable& table, const qjVar& column, RowLayout& layout,
                        const FormatRecord& format = {}, const Transcoder* encoding = nullptr);

// Whether the column is among those that have been copied from its table, whatever its name is there.
bool IsCopied(const qjVar& column, const RowLayout& to, const std::vector<RowMap::Move>& moves);

// How many bytes of a row its values take.
std::size_t BytesInRow(const ServerTable& table, const qjVar& column);

}  // namespace zolt
