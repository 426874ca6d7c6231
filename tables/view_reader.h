// Some rows of a view, without the others of their blocks.
#pragma once

#include <algorithm>
#include <cstddef>
#include <span>

#include "tables/file.h"

namespace zolt {

// Serves one thread. Blocks of a view store a reference for each row, and all of them are as long.
class ViewReader {
 public:
  static constexpr std::size_t kMost = 256;  // rows at once

  // For all blocks of the view that this one is a part of.
  explicit ViewReader(const FileBlock& block)
      : referenceLength(block.stored.size() / static_cast<std::size_t>(block.rows)),
        rowLength(block.bytes / static_cast<std::size_t>(block.rows)),
        some{RowMemory(kMost * referenceLength), 0, 0, true, block.view} {}

  bool Reads(const FileBlock& block) const { return block.view == some.view; }
  std::size_t ReferenceLength() const { return referenceLength; }
  const std::byte* ReferenceOf(const FileBlock& block, std::size_t row) const {
    return block.stored.data() + row * referenceLength;
  }

  // Puts the rows together that these references are for, one behind the other.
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
