// Very long rows without their padding, which would take many times as much memory as their values.
#pragma once

#include <cstddef>
#include <memory>
#include <mutex>
#include <span>
#include <string_view>
#include <vector>

#include "tables/file.h"
#include "threads/pool.h"

namespace zolt {

// Like TrimRight, but faster for wide columns, which mostly consist of blanks.
std::string_view TrimLong(std::string_view text);

// Copies of rows, as a view. Its references are pointers to the copies.
class UnpaddedRows final : public ViewRows {
 public:
  static constexpr std::size_t kReferenceLength = sizeof(std::byte*);

  // Whether rows of this length may consist mostly of padding.
  static bool AreWorthwhile(std::size_t rowLength) { return rowLength >= 4096; }

  explicit UnpaddedRows(std::size_t itsRowLength) : rowLength(itsRowLength) {}

  // Copies the rows, and writes a reference to each. Thread-safe.
  Status Add(std::span<const std::byte> rows, const MemoryLimit& limit, std::byte* references);
  static const std::byte* CopyOf(const std::byte* reference);
  // Writes the bytes of a copied row from this offset on.
  void Restore(const std::byte* copy, std::size_t begin, std::byte* target) const;
  void Fill(const FileBlock& block, std::byte* rows) const override;

 private:
  const std::size_t rowLength;
  std::mutex adding;
  std::vector<RowMemory> copies;
};

// Replaces compressed rows by such a view, so that they can be read one by one.
Status Unpad(ThreadPool& threads, std::shared_ptr<TableFile>& rows);

}  // namespace zolt
