/*
 * Gathers chosen columns of the selected rows into column-wise batches and keeps copies of them
 * for later passes. A chunk is read by DenseReader::Open, then by Next until a batch is empty;
 * NextSource fetches rows and their levels, Take copies as many as fit, and DropIncomplete removes
 * rows with gaps. DenseRowCache::BeginChunk must precede the Add calls of a chunk, because a
 * failed reservation rolls back to the state it recorded. Cached batches are views into the areas
 * of the cache.
 */
#include "scan/dense_scan.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace zolt {
namespace {

// Padding between columns avoids conflicts between them in the L1 cache.
constexpr std::size_t StrideOf(std::size_t rows) { return (rows + 7) / 8 * 8 + 8; }

}  // namespace

std::size_t DenseRows::Bytes(const DenseColumns& columns, std::size_t rows) {
  // Each column takes a whole stride, including padding: for 100 rows the stride is 104 + 8 = 112,
  // so two number columns and one level column need 112 * (16 + 8 + 4) = 3136 bytes.
  return StrideOf(rows) * (sizeof(double) * columns.Numbers() + sizeof(std::int64_t) +
                           sizeof(std::uint32_t) * columns.Levels());
}

DenseRows::DenseRows(const DenseColumns& columns, std::size_t mostRows, std::byte* memory)
    : numbers(reinterpret_cast<double*>(memory)), stride(StrideOf(mostRows)) {
  // The 4-byte levels come last, so that the 8-byte arrays before them stay aligned for any number
  // of columns.
  rows = reinterpret_cast<std::int64_t*>(numbers + columns.Numbers() * stride);
  levels = reinterpret_cast<std::uint32_t*>(rows + stride);
}

DenseReader::DenseReader(const RowSource& itsSource, const DenseColumns& itsColumns)
    : columns(itsColumns),
      reader(itsSource),
      levels(columns.Levels() * SelectedRows::kMost),
      found(columns.further.numbers * SelectedRows::kMost),
      memory(DenseRows::Bytes(columns, DenseRows::kMost)),
      batch(columns, DenseRows::kMost, memory.data()) {}

void DenseReader::Open(const RowChunk& chunk) {
  runs = chunk;
  // Makes Next begin with the first run of the new chunk, even if the previous chunk wasn't read
  // to its end.
  source = nullptr;
}

Status DenseReader::Next(PoolThread& thread) {
  batch.size = 0;
  // Rows dropped in Take leave room that the next round fills. A source batch that doesn't fit is
  // continued by the next call, from `taken` on.
  while (batch.size < DenseRows::kMost) {
    if (!source || taken == source->Size()) {
      RETURN_IF_FAILED(NextSource(thread));
      if (!source) return {};
    }
    Take(std::min(source->Size() - taken, DenseRows::kMost - batch.size));
  }
  return {};
}

// Reads the next nonempty batch of the chunk; `source` is null after the last one.
Status DenseReader::NextSource(PoolThread& thread) {
  taken = 0;
  do {
    if (source) source = reader.Next();
    while (!source && !runs.empty()) {
      RETURN_IF_FAILED(reader.Open(runs.front()));
      runs = runs.subspan(1);
      source = reader.Next();
    }
    if (thread.MustStop()) source = nullptr;
  } while (source && source->Size() == 0);
  for (std::size_t i = 0; source && i < columns.levels.size(); ++i) {
    // Runs once per source batch, since Take may copy the results in several slices.
    columns.levels[i](*source, levels.data() + i * SelectedRows::kMost);
  }
  if (source && columns.further.find) {
    columns.further.find(*source, found.data(), levels.data() + columns.levels.size() * SelectedRows::kMost);
  }
  return {};
}

void DenseReader::Take(std::size_t count) {
  const std::size_t begin = batch.size;
  for (std::size_t i = 0; i < columns.numbers.size(); ++i) {
    source->Gather(columns.numbers[i], taken, count, batch.numbers + i * batch.stride + begin);
  }
  for (std::size_t i = 0; i < columns.further.numbers; ++i) {
    std::copy_n(found.data() + i * SelectedRows::kMost + taken, count,
                batch.numbers + (columns.numbers.size() + i) * batch.stride + begin);
  }
  for (std::size_t i = 0; i < count; ++i) batch.rows[begin + i] = source->Number(taken + i);
  for (std::size_t i = 0; i < columns.Levels(); ++i) {
    std::copy_n(levels.data() + i * SelectedRows::kMost + taken, count,
                batch.levels + i * batch.stride + begin);
  }
  taken += count;
  batch.size += count;
  if (columns.onlyComplete) DropIncomplete(begin);
}

void DenseReader::DropIncomplete(std::size_t begin) {
  const std::size_t count = batch.size - begin;
  bool lacks[DenseRows::kMost]{};
  for (std::size_t i = 0; i < columns.Numbers(); ++i) {
    const double* const values = batch.Column(i) + begin;
    for (std::size_t row = 0; row < count; ++row) lacks[row] |= std::isnan(values[row]);
  }
  for (std::size_t i = 0; i < columns.Levels(); ++i) {
    const std::uint32_t* const values = batch.Levels(i) + begin;
    for (std::size_t row = 0; row < count; ++row) lacks[row] |= values[row] == DenseColumns::kNoLevel;
  }
  if (std::find(lacks, lacks + count, true) == lacks + count) return;
  // Moves the kept values forward in place. `left` never exceeds `row`, so no value is overwritten
  // before it is read: if the second of three rows lacks a value, a b c becomes a c and the result
  // is 2.
  const auto close = [&](auto* values) {
    std::size_t left = 0;
    for (std::size_t row = 0; row < count; ++row) {
      values[left] = values[row];
      left += !lacks[row];
    }
    return left;
  };
  for (std::size_t i = 0; i < columns.Numbers(); ++i) close(batch.numbers + i * batch.stride + begin);
  for (std::size_t i = 0; i < columns.Levels(); ++i) close(batch.levels + i * batch.stride + begin);
  // All arrays are closed with the same flags, so an index still means the same row in each of
  // them.
  batch.size = begin + close(batch.rows + begin);
}

void DenseRowCache::BeginChunk() {
  areasBefore = areas.size();
  rowsBefore = areas.empty() ? 0 : areas.back().rows.size;
}

// Allocates an area for `count` rows, with space for further batches.
bool DenseRowCache::AllocateArea(const DenseColumns& columns, std::size_t count, const MemoryLimit& limit,
                                 ReservedMemory& reserved) {
  // The allocator serves larger areas by slow system calls.
  constexpr std::size_t kSmallest = std::size_t{64} << 10, kLargest = std::size_t{512} << 10;
  // Areas grow from 64 KiB through 128 and 256 to 512 KiB, unless a single batch needs more.
  const std::size_t wanted = areas.empty() ? kSmallest : std::min(2 * areas.back().memory.size(), kLargest);
  const std::size_t bytes = std::max(wanted, DenseRows::Bytes(columns, count));
  if (reserved.Take(limit, bytes).Failed()) return false;
  std::size_t most = count;
  while (DenseRows::Bytes(columns, most + DenseRows::kMost) <= bytes) most += DenseRows::kMost;
  RowMemory memory(bytes);
  // These pointers refer to the buffer of `memory`, whose address must survive the move below.
  const DenseRows rows(columns, most, memory.data());
  areas.push_back({std::move(memory), rows, most});
  return true;
}

void DenseRowCache::Add(const DenseColumns& columns, const DenseRows& rows, const MemoryLimit& limit,
                        ReservedMemory& reserved, CachedDenseRows& chunk) {
  const bool hasRoom = !areas.empty() && areas.back().most - areas.back().rows.size >= rows.size;
  if (!hasRoom && !AllocateArea(columns, rows.size, limit, reserved)) {
    // Batches of this chunk may lie in new areas and at the end of the area before them, so both
    // are undone. Batches of earlier chunks stay valid.
    chunk.batches.clear();
    chunk.isTooLarge = true;
    areas.erase(areas.begin() + static_cast<std::ptrdiff_t>(areasBefore), areas.end());
    if (!areas.empty()) areas.back().rows.size = rowsBefore;
    return;
  }
  DenseRows& all = areas.back().rows;
  DenseRows batch = all;
  // Advances the pointers but keeps the area's stride, so Column(i) still works: after 300 earlier
  // rows, column 1 of the batch begins at value stride + 300.
  batch.numbers += all.size;
  batch.rows += all.size;
  batch.levels += all.size;
  batch.size = rows.size;
  for (std::size_t i = 0; i < columns.Numbers(); ++i) {
    std::copy_n(rows.Column(i), rows.size, batch.numbers + i * batch.stride);
  }
  for (std::size_t i = 0; i < columns.Levels(); ++i) {
    std::copy_n(rows.Levels(i), rows.size, batch.levels + i * batch.stride);
  }
  std::copy_n(rows.rows, rows.size, batch.rows);
  all.size += rows.size;
  chunk.batches.push_back(batch);
}

}  // namespace zolt
