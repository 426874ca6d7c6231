// Rows on their way out of the process, in their order.
#pragma once

#include <functional>
#include <span>

#include "scan/row_reader.h"

namespace zolt {

// Shows all rows of a source in pieces of whole rows: large blocks in place, those of small ones together.
Status PassRows(const RowSource& source, const std::function<Status(std::span<const std::byte> rows)>& take);

// Bytes, unless a block is larger.
inline constexpr std::size_t kPassedPiece = std::size_t{256} << 10;

}  // namespace zolt
