// Uploads a table for a benchmark.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string_view>

#include "client/tables.h"
#include "tables/columns/row_layout.h"

namespace zolt {

// Calls write(row, writer) for each row.
template <typename Write>
void LoadRows(const ServerAddress& server, std::string_view name, const RowLayout& layout, std::uint64_t rows,
              Write write) {
  constexpr std::uint64_t kBlockRows = 100'000;
  TableUpload upload(server, name, *layout.Columns(),
                     {.recordLength = static_cast<std::int32_t>(layout.RowLength())});
  // The inner loop advances row. For 250,000 rows, it fills blocks of 100,000, 100,000 and 50,000
  // rows. Without rows, no block is sent, but the upload is still finished.
  for (std::uint64_t row = 0; row < rows;) {
    RowWriter block(layout);
    for (const std::uint64_t end = std::min(row + kBlockRows, rows); row < end; ++row) write(row, block);
    upload.Send(block.Take());
  }
  upload.Finish();
}

}  // namespace zolt
