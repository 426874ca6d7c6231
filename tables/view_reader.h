// Reads single rows of a view without the rest of their blocks.
#pragma once

#include <algorithm>
#include <cstddef>
#include <span>

#include "tables/file.h"

namespace zolt {

// For use by one thread. Blocks of a view store a reference of fixed length for each row.
class ViewReader {
 public:
  static constexpr std::size_t kMost = 256;  // rows at once

  // Can be used for all blocks of the same view.
  explicit ViewReader(const FileBlock& block)
      : referenceLength(block.stored.size() / static_cast<std::size_t>(block.rows)),
        rowLength(block.bytes / static_cast<std::size_t>(block.rows)),
        some{RowMemory(kMost * referenceLength), 0, 0, true, block.view} {}

  bool Reads(const FileBlock& block) const { return block.view == some.view; }
  std::size_t ReferenceLength() const { return referenceLength; }
  const std::byte* ReferenceOf(const FileBlock& block, std::size_t row) const {
    return block.stored.data() + row * referenceLength;
  }

  // Assembles the rows for these references, one after the other.
  void Fill(std::span<const std::byte* const> references, std::byte* rows) {
    std::byte* next = some.stored.data();
    for (const std::byte* const reference : references) next = std::copy_n(reference, referenceLength, next);
    some.rows = static_cast<std::int64_t>(references.size());
    some.bytes = references.size() * rowLength;
    some.view->Fill(some, rows);
  }

 private:
  const std::size_t referenceLength, rowLength;
  FileBlock some;
};

}  // namespace zolt
