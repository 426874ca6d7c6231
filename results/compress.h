#pragma once

#include "host/api/results.h"
#include "threads/request.h"

namespace zolt {

// What rows take, in bytes.
struct TableSize {
  std::int64_t plain = 0;
  std::int64_t compressed = 0;  // 0: nobody knows
};

// "Compress", which tells how large a table is and would be. `written` is the table that holds the rows now.
QJTable CompressTable(const RequestContext& ccx, TextView written, const TableSize& size);

}  // namespace zolt
