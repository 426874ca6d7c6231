/*
 * Numbers groups at three levels: within the worker, within the current piece, and within a
 * partition. Find translates rows to worker numbers, then to piece numbers, which start from 0
 * again after each EndPiece. EndPiece hands out the groups of the piece sorted by partition and
 * prepares the table that FindIn fills with partition numbers.
 */
#include "groups/worker_groups.h"

#include <algorithm>
#include <utility>

namespace zolt {

void WorkerGroups::FindHere(const SelectedRows& rows, std::uint32_t* groups) {
  keys.Find(rows, groups);
  // Groups are numbered consecutively, so just those that are new since the last call need a
  // partition. A group that wasn't chosen stays in `keys`, and is thus checked once.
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

void WorkerGroups::Reserve(KeptKeys& kept, std::size_t rows) const {
  if (chosen || !keys.CanWait()) return kept.groups.reserve(rows);
  const std::size_t length = keys.CopiedLength();
  length == sizeof kept.words[0] ? kept.words.reserve(rows) : kept.values.reserve(rows * length);
}

std::vector<std::uint32_t> WorkerGroups::FindKept(const KeptKeys& kept, GroupKeys& partition) {
  std::vector<std::uint32_t> found;
  if (!kept.groups.empty()) {
    found.reserve(kept.groups.size());
    for (const std::uint32_t group : kept.groups) found.push_back(FindIn(partition, group));
    return found;
  }
  const bool areWords = !kept.words.empty();
  // At least 1, so that keys of length 0 don't cause a division by zero.
  found.resize(areWords ? kept.words.size()
                        : kept.values.size() / std::max<std::size_t>(partition.CopiedLength(), 1));
  const char* const keysOfRows =
      areWords ? reinterpret_cast<const char*>(kept.words.data()) : kept.values.data();
  partition.FindCopied(keysOfRows, found.size(), found.data());
  return found;
}

void WorkerGroups::Find(const SelectedRows& rows, std::uint32_t* groups) {
  FindHere(rows, groups);
  if (inPiece.size() < keys.Size()) inPiece.resize(keys.Size(), kNoGroup);
  for (std::size_t i = 0; i < rows.Size(); ++i) {
    if (groups[i] == kNoGroup) continue;
    const std::uint32_t number = inPiece[groups[i]];
    groups[i] = number != kNoGroup ? number : AddToPiece(groups[i]);
  }
}

std::uint32_t WorkerGroups::AddToPiece(std::uint32_t group) {
  const auto number = static_cast<std::uint32_t>(piece.size());
  piece.push_back(group);
  return inPiece[group] = number;
}

PieceGroups WorkerGroups::EndPiece() {
  // FindIn indexes this table without growing it. Resizing here lets threads with different
  // partitions write their own elements without moving the memory.
  numbers.resize(keys.Size(), kNoGroup);

  PieceGroups found{std::exchange(piece, {}), {}, std::vector<std::uint32_t>(partitionCount + 1)};
  for (const std::uint32_t group : found.groups) ++found.ends[partitionOf[group] + 1u];
  // Now ends[p] is where partition p begins, and the loop below advances it to the end. If numbers
  // 0, 1, 2 are in partitions 1, 0, 1, `ends` goes from {0, 1, 3} to {1, 3, 3}, and byPartition
  // becomes {1, 0, 2}.
  for (std::size_t i = 1; i <= partitionCount; ++i) found.ends[i] += found.ends[i - 1];
  found.byPartition.resize(found.groups.size());
  for (std::uint32_t number = 0; number < found.groups.size(); ++number) {
    const std::uint32_t group = found.groups[number];
    found.byPartition[found.ends[partitionOf[group]]++] = number;  // from its begin to its end
    // Resets the entries used by this piece, not the whole table.
    inPiece[group] = kNoGroup;
  }
  return found;
}

}  // namespace zolt
