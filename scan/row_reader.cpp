#include "scan/row_reader.h"

#include <algorithm>
#include <cstring>

namespace zolt {

std::size_t RowsIn(const RowChunk& chunk) {
  std::int64_t rows = 0;
  for (const BlockRowRange& run : chunk) rows += run.end - run.begin;
  return static_cast<std::size_t>(rows);
}

std::vector<RowChunk> DivideRowsEvenly(const RowSource& source, std::size_t chunkCount) {
  std::vector<RowChunk> chunks(chunkCount);
  if (!source.file) return chunks;
  const TableFile& file = *source.file;
  const std::int64_t rows = file.LocalRows();
  const auto count = static_cast<std::int64_t>(chunkCount);
  std::int64_t chunk = 0;
  for (const TableFile::Place& place : file.Blocks()) {
    for (std::int64_t begin = 0; begin < place.block->rows;) {
      const std::int64_t chunkEnd = rows * (chunk + 1) / count - place.firstRow;
      if (chunkEnd <= begin) {
        ++chunk;
        continue;
      }
      const std::int64_t end =
          place.block->compressed ? place.block->rows : std::min(place.block->rows, chunkEnd);
      chunks[static_cast<std::size_t>(chunk)].push_back({&place, begin, end});
      begin = end;
    }
  }
  return chunks;
}

std::vector<RowChunk> SplitIntoChunks(const RowSource& source, ChunkSizes sizes) {
  const std::int64_t rows = source.file ? source.file->LocalRows() : 0;
  const auto most = static_cast<std::int64_t>(sizes.maxChunks);
  return DivideRowsEvenly(
      source, static_cast<std::size_t>(std::clamp(rows / sizes.leastRows, std::int64_t{1}, most)));
}

std::vector<BlockRowRange> SplitBlocks(const TableFile& file) {
  constexpr std::size_t kBytes = std::size_t{1} << 20;
  const auto most = static_cast<std::int64_t>(std::max(kBytes / file.RowLength(), std::size_t{1}));
  std::vector<BlockRowRange> runs;
  for (const TableFile::Place& place : file.Blocks()) {
    const std::int64_t rows = place.block->rows, step = place.block->compressed ? rows : most;
    for (std::int64_t begin = 0; begin < rows; begin += step) {
      runs.push_back({&place, begin, std::min(begin + step, rows)});
    }
  }
  return runs;
}

std::byte* SelectedRows::Copy(std::byte* target) const {
  if (size == 0) return target;
  if (Place(size - 1) - Place(0) == size - 1) {
    std::memcpy(target, Row(0), size * rowLength);
    return target + size * rowLength;
  }
  for (std::size_t i = 0; i < size; ++i, target += rowLength) std::memcpy(target, Row(i), rowLength);
  return target;
}

bool SelectedRows::GatherFromDictionary(const ValueLocation& column, std::size_t begin, std::size_t many,
                                        double* values) const {
  const DictionaryNumbers few = Few(column);
  if (!few.codes) return false;
  if (selected) {
    for (std::size_t i = 0; i < many; ++i) values[i] = few.numbers[few.codes[selected[begin + i]]];
  } else {
    for (std::size_t i = 0; i < many; ++i) values[i] = few.numbers[few.codes[begin + i]];
  }
  return true;
}

void SelectedRows::Gather(const ValueLocation& column, std::size_t begin, std::size_t many,
                          double* values) const {
  if (GatherFromDictionary(column, begin, many, values)) return;
  const ColumnValues from = Values(column);
  if (selected) {
    const std::uint16_t* const places = selected + begin;
    for (std::size_t i = 0; i < many; ++i) std::memcpy(&values[i], from.Of(places[i]), sizeof(double));
  } else if (from.step == sizeof(double)) {
    std::memcpy(values, from.Of(begin), many * sizeof(double));
  } else {
    for (std::size_t i = 0; i < many; ++i) std::memcpy(&values[i], from.Of(begin + i), sizeof(double));
  }
}

std::span<const double> SelectedRows::Numbers(const ValueLocation& column, double* buffer) const {
  if (!selected) {
    const ColumnValues from = Values(column);
    const bool isAligned = reinterpret_cast<std::uintptr_t>(from.first) % alignof(double) == 0;
    if (from.step == sizeof(double) && isAligned) return {reinterpret_cast<const double*>(from.first), size};
  }
  Gather(column, buffer);
  return {buffer, size};
}

SelectedRows SelectedRows::Choose(std::span<const std::uint16_t> rows, std::uint16_t* buffer) const {
  SelectedRows chosen = *this;
  std::ranges::transform(rows, buffer,
                         [this](std::uint16_t i) { return static_cast<std::uint16_t>(Place(i)); });
  chosen.selected = buffer;
  chosen.size = rows.size();
  return chosen;
}

RowReader::RowReader(const RowSource& rows)
    : source(rows),
      where(source.where ? source.where->CreateProgram() : nullptr),
      program(source.fresh ? source.fresh->program->CreateProgram() : nullptr),
      freshValues(source.fresh ? source.fresh->RowLength() * SelectedRows::kMost : 0),
      columns(source.file ? source.file->Limit() : MemoryLimit()) {
  if (source.file) batch.rowLength = source.file->RowLength();
  batch.denseColumns = batch.columns = &columns;
}

Status RowReader::Open(const BlockRowRange& run) {
  const auto* rows =
      reinterpret_cast<const char*>(blocks.ResolveView(*run.place->block, source.file->Limit()));
  if (!rows) return ZOLT_E_NO_MEMORY;
  batch.first = rows + static_cast<std::size_t>(run.begin) * batch.rowLength;
  columns.Open(*run.place->block, {rows, static_cast<std::size_t>(run.place->block->rows), batch.rowLength},
               static_cast<std::size_t>(run.begin));
  batch.number = run.place->firstRow + run.begin;
  const RowRange numbers = run.place->NumbersOf(run.begin, run.end);
  batch.firstAmongAll = numbers.IsKnown() ? numbers.begin : batch.number;
  marks = run.place->marks ? run.place->marks->marks.data() + run.begin : nullptr;
  if (source.computed) {
    const char* const values = source.computed->Of(run.place->block);
    cached = values + static_cast<std::size_t>(run.begin) * source.computed->RowLength();
  }
  batch.count = 0;
  left = static_cast<std::size_t>(run.end - run.begin);
  return {};
}

const SelectedRows* RowReader::Next() {
  if (left == 0) return nullptr;
  batch.first += batch.count * batch.rowLength;
  batch.number += static_cast<std::int64_t>(batch.count);
  batch.firstAmongAll += static_cast<std::int64_t>(batch.count);
  if (marks) marks += batch.count;
  batch.count = batch.size = std::min(left, SelectedRows::kMost);
  left -= batch.count;
  columns.NextBatch(batch.count);
  batch.computed = cached;
  batch.computedLength = source.computed ? source.computed->RowLength() : 0;
  cached += batch.count * batch.computedLength;
  if (program) ComputeFresh();

  batch.selected = nullptr;
  if (where) {
    const auto chosen = where->Select(batch);
    batch.size = chosen.size();
    if (batch.size < batch.count) batch.selected = chosen.data();
  }
  if (marks) DropDeleted();
  columns.Choose(batch.size);
  return &batch;
}

void RowReader::ComputeFresh() {
  source.fresh->InitializeRows(batch, freshValues.data());
  batch.computed = freshValues.data();
  batch.computedLength = source.fresh->RowLength();
  const ProgramArea areas[] = {{const_cast<char*>(batch.first), batch.rowLength, batch.denseColumns},
                               {freshValues.data(), batch.computedLength}};
  (void)program->RunRows(areas, batch.count);  // plain programs don't fail
}

void RowReader::DropDeleted() {
  std::size_t found = 0;
  for (std::size_t i = 0; i < batch.size; ++i) {
    const std::size_t place = batch.Place(i);
    live[found] = static_cast<std::uint16_t>(place);
    found += marks[place] == RowMark::Live;
  }
  if (found == batch.size) return;
  batch.size = found;
  batch.selected = live.data();
}

}  // namespace zolt
