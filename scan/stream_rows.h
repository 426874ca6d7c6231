// Reads rows for transfer out of the process, in table order.
#pragma once

#include <functional>
#include <span>

#include "scan/row_reader.h"

namespace zolt {

// Calls `take` with consecutive chunks of whole rows: large blocks in place, small ones joined in a buffer.
Status StreamRows(const RowSource& source,
                  const std::function<Status(std::span<const std::byte> rows)>& take);

// Chunk size in bytes; larger blocks are passed whole.
inline constexpr std::size_t kStreamChunkBytes = std::size_t{256} << 10;

}  // namespace zolt
