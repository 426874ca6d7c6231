// Random access to single rows by their number within the process.
#pragma once

#include <algorithm>
#include <array>
#include <memory>
#include <optional>
#include <vector>

#include "scan/row_reader.h"
#include "tables/view_reader.h"

namespace zolt {

// For use by one thread. It caches the last decompressed block, so ascending row numbers are fast. For views
// it assembles only the requested row.
class RowLookup {
 public:
  // Also finds rows that a WHERE clause excludes.
  explicit RowLookup(const RowSource& rows)
      : source{rows.file, nullptr, rows.computed, rows.fresh},
        program(rows.fresh ? rows.fresh->program->CreateProgram() : nullptr),
        freshValues(rows.fresh ? rows.fresh->RowLength() : 0) {}

  // Valid until the next call.
  Status Find(std::int64_t number, const char*& row, const char*& computed) {
    const auto places = source.file->Blocks();
    const auto place = std::ranges::upper_bound(places, number, {}, &TableFile::Place::firstRow) - 1;
    const auto inBlock = static_cast<std::size_t>(number - place->firstRow);
    // An uncompressed block may be mapped from a file that changes.
    if (place->block.get() != block || !block->compressed) {
      block = nullptr;
      if (!place->block->view) {
        blockRows = reinterpret_cast<const char*>(reader.ResolveView(*place->block, source.file->Limit()));
        if (!blockRows) return ZOLT_E_NO_MEMORY;
      }
      block = place->block.get();
      cached = source.computed ? source.computed->Of(place->block) : nullptr;
    }
    row = block->view ? RowOfView(inBlock) : blockRows + inBlock * source.file->RowLength();
    const std::size_t cachedLength = source.computed ? source.computed->RowLength() : 0;
    computed = cached ? cached + inBlock * cachedLength : nullptr;
    if (program) computed = ComputeFresh(row, computed, cachedLength);
    return {};
  }

 private:
  const char* RowOfView(std::size_t number) {
    if (!view || !view->Reads(*block)) view.emplace(*block);
    viewRow.resize(source.file->RowLength());
    view->Fill(std::array{view->ReferenceOf(*block, number)}, viewRow.data());
    return reinterpret_cast<const char*>(viewRow.data());
  }
  const char* ComputeFresh(const char* row, const char* computed, std::size_t computedLength) {
    const RowBatch one{row, source.file->RowLength(), 1, computed, computedLength};
    source.fresh->InitializeRows(one, freshValues.data());
    const ProgramArea areas[] = {{const_cast<char*>(row), one.rowLength},
                                 {freshValues.data(), freshValues.size()}};
    (void)program->RunRows(areas, 1);  // plain programs can't fail
    return freshValues.data();
  }

  const RowSource source;
  const std::unique_ptr<RowProgram> program;  // for source.fresh
  std::vector<char> freshValues;
  BlockReader reader;
  std::optional<ViewReader> view;
  std::vector<std::byte> viewRow;
  const FileBlock* block = nullptr;  // the last block
  const char* blockRows = nullptr;   // its rows
  const char* cached = nullptr;      // its values in source.computed
};

}  // namespace zolt
