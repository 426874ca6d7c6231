// Files of tables some of whose rows are deleted.
#pragma once

#include <cstddef>
#include <memory>
#include <vector>

#include "tables/file.h"

namespace zolt {

// The same rows with other marks, which `markOf` gives for the number of a row.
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
