/*
 * Numbers the groups of one thread for good, and beside that anew for each chunk. Rows either go
 * through Find() and EndChunk(), which sorts the chunk's groups by partition, or through
 * BufferRows() and later FindBuffered(). Where group numbers are buffered instead of keys,
 * EndChunk() must come between these two, as it alone makes room in `numbers` for FindIn().
 */
#include "groups/thread_groups.h"

#include <cstring>
#include <utility>

namespace zolt {

void ThreadGroups::FindHere(const SelectedRows& rows, std::uint32_t* groups) {
  keys.Find(rows, groups);
  // Only groups that are new since the last call get a partition, so `chosen` is asked once for
  // each. Those it rejects keep their number in `keys`, but their rows lose it below.
  for (auto group = static_cast<std::uint32_t>(partitionOf.size()); group < keys.Size(); ++group) {
    const bool isWanted = !chosen || chosen->Have(keys, group);
    partitionOf.push_back(isWanted ? static_cast<std::uint16_t>(keys.PartitionOf(group, partitionCount))
                                   : kNoPartition);
  }
  if (!chosen) return;
  for (std::size_t i = 0; i < rows.Size(); ++i) {
    if (groups[i] != kNoGroup && partitionOf[groups[i]] == kNoPartition) groups[i] = kNoGroup;
  }
}

void ThreadGroups::BufferRows(const SelectedRows& rows, std::span<BufferedRows> buffered, std::size_t length,
                              char** places) {
  // Sized before its address is handed out. All rows without a group share it and overwrite each
  // other.
  discarded.resize(length);
  const auto placeIn = [&](std::uint16_t partition) {
    return partition == kNoPartition ? discarded.data() : buffered[partition].Add(length);
  };
  if (CanBuffer()) {
    std::uint16_t ofRows[SelectedRows::kMost];
    keys.FindPartitions(rows, partitionCount, ofRows);
    for (std::size_t i = 0; i < rows.Size(); ++i) places[i] = placeIn(ofRows[i]);
    return keys.Copy(rows, places);
  }
  std::uint32_t groups[SelectedRows::kMost];
  FindHere(rows, groups);
  for (std::size_t i = 0; i < rows.Size(); ++i) {
    places[i] = placeIn(groups[i] == kNoGroup ? kNoPartition : partitionOf[groups[i]]);
    std::memcpy(places[i], &groups[i], sizeof groups[i]);
    places[i] += sizeof groups[i];
  }
}

void ThreadGroups::FindBuffered(const char* buffered, std::size_t stride, std::size_t count,
                                GroupKeys& partition, std::uint32_t* groups) {
  if (CanBuffer()) return partition.FindCopied(buffered, stride, count, groups);
  for (std::size_t i = 0; i < count; ++i, buffered += stride) {
    std::uint32_t group;
    std::memcpy(&group, buffered, sizeof group);
    groups[i] = FindIn(partition, group);
  }
}

void ThreadGroups::Find(const SelectedRows& rows, std::uint32_t* groups) {
  FindHere(rows, groups);
  // Grows with the groups of the thread. If rows have its groups 7, 3, 7 at the start of a chunk,
  // they get 0, 1, 0.
  if (inChunk.size() < keys.Size()) inChunk.resize(keys.Size(), kNoGroup);
  for (std::size_t i = 0; i < rows.Size(); ++i) {
    if (groups[i] == kNoGroup) continue;
    const std::uint32_t number = inChunk[groups[i]];
    groups[i] = number != kNoGroup ? number : AddToChunk(groups[i]);
  }
}

std::uint32_t ThreadGroups::AddToChunk(std::uint32_t group) {
  const auto number = static_cast<std::uint32_t>(chunk.size());
  chunk.push_back(group);
  return inChunk[group] = number;
}

ChunkGroups ThreadGroups::EndChunk() {
  numbers.resize(keys.Size(), kNoGroup);

  ChunkGroups found{std::exchange(chunk, {}), {}, std::vector<std::uint32_t>(partitionCount + 1)};
  // A counting sort. If groups 0, 1, 2 of the chunk lie in partitions 1, 0, 1 of two, the counts
  // 0, 1, 2 add up to the begins 0, 1, 3. Placing the groups turns these into the ends 1, 3, 3,
  // with 1, 0, 2 in `byPartition`.
  for (const std::uint32_t group : found.groups) ++found.ends[partitionOf[group] + 1u];
  for (std::size_t i = 1; i <= partitionCount; ++i) found.ends[i] += found.ends[i - 1];
  found.byPartition.resize(found.groups.size());
  for (std::uint32_t number = 0; number < found.groups.size(); ++number) {
    const std::uint32_t group = found.groups[number];
    // Advances from the partition's begin to its end.
    found.byPartition[found.ends[partitionOf[group]]++] = number;
    // Resets just the groups that occurred, which is cheaper than clearing the entries of all
    // groups.
    inChunk[group] = kNoGroup;
  }
  return found;
}

}  // namespace zolt
