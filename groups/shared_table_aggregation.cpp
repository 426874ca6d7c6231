/*
 * Decides whether and how finely to divide the rows for aggregation with shared numbers, and
 * brings the numbered keys into a reproducible order. NumberedKeys::Add distributes the keys of
 * each range over the partitions; Fill then gathers one partition from all ranges, so every Add
 * must have finished before.
 */
#include "groups/shared_table_aggregation.h"

#include <bit>

namespace zolt {

// Each chunk has a state for every group, which must be initialized and merged: uses as few chunks as keep
// all threads busy.
std::vector<RowChunk> ChunksForSharedTable(const RowSource& source, std::size_t likely,
                                           std::size_t bytesPerGroup) {
  constexpr std::size_t kFewest = 8, kMost = 64;         // number of chunks
  constexpr std::size_t kFewRows = 4, kEnoughRows = 48;  // rows per group and chunk
  // Of the states of a chunk; more wouldn't fit the cache.
  constexpr std::size_t kMostBytes = std::size_t{16} << 20;
  const std::size_t rowsOfGroup =
      likely == 0 ? 0 : static_cast<std::size_t>(source.file->LocalRows()) / likely;
  // Fewer than 32 rows per group, or states beyond 16 MiB per chunk, rule this method out.
  if (rowsOfGroup < kFewest * kFewRows || likely * bytesPerGroup > kMostBytes) return {};
  // 1000 rows per group give 1000 / 48 = 20, rounded down to 16 chunks; 100 rows give 2, raised to
  // 8.
  return DivideRowsEvenly(source, std::clamp(std::bit_floor(rowsOfGroup / kEnoughRows), kFewest, kMost));
}

void NumberedKeys::Add(std::size_t range, std::span<const std::uint32_t> some, const GroupKeys& form) {
  std::vector<Entry>& entries = lists[range].entries;
  entries.reserve(some.size());
  std::vector<std::uint16_t> partitions;
  partitions.reserve(some.size());
  for (const std::uint32_t number : some) numbers.Prefetch(number);
  for (const std::uint32_t number : some) {
    entries.push_back({form.HashOfCopied(numbers.KeyOf(number).data()), number});
    partitions.push_back(GroupKeys::PlaceOf(entries.back().hash, partitionCount));
  }
  lists[range].byPartition = PartitionLists(partitions, partitionCount);
}

std::vector<std::uint32_t> NumberedKeys::Fill(std::size_t partition, GroupKeys& keys) const {
  std::vector<Entry> entries;
  for (const auto& [all, byPartition] : lists) {
    for (const std::uint32_t i : byPartition.Of(partition)) entries.push_back(all[i]);
  }
  for (const Entry& entry : entries) numbers.Prefetch(entry.number);
  // Shared numbers depend on timing, so they can't decide the order; equal hashes are told apart
  // by the keys themselves.
  std::ranges::sort(entries, [&](const Entry& a, const Entry& b) {
    return a.hash != b.hash ? a.hash < b.hash : numbers.KeyOf(a.number) < numbers.KeyOf(b.number);
  });
  std::vector<std::uint32_t> all;
  all.reserve(entries.size());
  SharedKeyTable::Key some[SelectedRows::kMost];
  std::uint32_t groups[SelectedRows::kMost];
  for (std::size_t count = 0; const Entry& entry : entries) {
    all.push_back(entry.number);
    some[count++] = numbers.KeyOf(entry.number);
    // Collects a full batch before calling FindCopied; the second condition lets the last, shorter
    // batch through.
    if (count < std::size(some) && all.size() < entries.size()) continue;
    keys.FindCopied(some[0].data(), sizeof some[0], std::exchange(count, 0), groups);
  }
  // The caller merges the states of all[i] into group i, so this order must match that of the
  // groups.
  return all;
}

}  // namespace zolt
