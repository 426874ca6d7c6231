// Rows on their way into a table. Compressed ones may be much shorter, so pack them before you request memory
// for them:
//
//   const RowsToStore packed = Pack(rows, file);
//   RETURN_IF_FAILED(Store(packed, file, block));  // requests only what is stored
#pragma once

#include <cstddef>
#include <memory>
#include <span>

#include "tables/file.h"

namespace zolt {

// Valid as long as the plain rows.
struct RowsToStore {
  std::span<const std::byte> stored{};  // the rows, or a zlib stream if that is shorter
  std::size_t bytes = 0;                // size of the plain rows
  std::unique_ptr<std::byte[]> stream{};

  bool IsStream() const { return stored.size() < bytes; }
};

// Compresses the rows if the file does so. Incomplete rows at the end are ignored.
RowsToStore Pack(std::span<const std::byte> rows, const TableFile& file);

// Copies them to a block that the caller can add to the file. Null without rows; throws std::bad_alloc.
std::shared_ptr<const FileBlock> MakeBlock(const RowsToStore& rows, const TableFile& file);
// The same, but checks the memory limit first.
Status Store(const RowsToStore& rows, const TableFile& file, std::shared_ptr<const FileBlock>& block);

}  // namespace zolt
