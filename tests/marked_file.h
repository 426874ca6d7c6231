// Table files with deleted rows.
#pragma once

#include <cstddef>
#include <memory>
#include <vector>

#include "tables/file.h"

namespace zolt {

// Returns a file with the same rows, marked by `markOf(row number)`.
template <typename MarkOf>
std::shared_ptr<TableFile> MarkRows(const TableFile& file, MarkOf markOf) {
  auto marked = std::make_shared<TableFile>(file.RowLength(), file.Limit(), file.IsCompressed());
  for (const TableFile::Place& place : file.Blocks()) {
    std::vector<RowMark> marks;
    for (std::int64_t row = 0; row < place.block->rows; ++row) {
      marks.push_back(markOf(static_cast<std::size_t>(place.firstRow + row)));
    }
    marked->ShareBlock(place.block, RowMarks::Of(std::move(marks)), place.numbers);
  }
  marked->globalRows = marked->LocalRows();
  marked->liveRows = marked->LocalLiveRows();
  return marked;
}

}  // namespace zolt
