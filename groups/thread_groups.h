// The groups that one thread finds while it processes one row chunk after the other.
#pragma once

#include <vector>

#include "groups/buffered_rows.h"
#include "groups/keys.h"
#include "groups/selected_groups.h"

namespace zolt {

// The groups of a chunk, numbered from 0 in the order of their first occurrence.
struct ChunkGroups {
  std::vector<std::uint32_t> groups;       // the thread's group number for each group of the chunk
  std::vector<std::uint32_t> byPartition;  // group numbers in the chunk, sorted by partition
  std::vector<std::uint32_t> ends;         // end of each partition

  std::span<const std::uint32_t> Of(std::size_t partition) const {
    const std::uint32_t begin = partition == 0 ? 0 : ends[partition - 1];
    return std::span(byPartition).subspan(begin, ends[partition] - begin);
  }
};

// All groups that the thread has found so far. Their numbers are the same in all chunks.
class ThreadGroups {
 public:
  // Ignores rows of groups that aren't in `itsChosen`, unless that is null.
  ThreadGroups(std::span<const KeyColumn> columns, std::size_t partitions, const SelectedGroups* itsChosen)
      : keys(columns), partitionCount(partitions), chosen(itsChosen) {}

  const GroupKeys& Keys() const { return keys; }

  // Buffers the keys of rows until their partition is processed: allocates `length` bytes for each row,
  // writes the key, and returns the addresses behind the keys. Data written for rows without a group is
  // discarded.
  std::size_t BufferedLength() const { return CanBuffer() ? keys.CopiedLength() : sizeof(std::uint32_t); }
  void BufferRows(const SelectedRows& rows, std::span<BufferedRows> buffered, std::size_t length,
                  char** places);
  // Finds the groups of up to kMost buffered rows of a partition. May be called by another thread.
  void FindBuffered(const char* buffered, std::size_t stride, std::size_t count, GroupKeys& partition,
                    std::uint32_t* groups);

  // Finds or adds the groups of some rows, numbered within the chunk.
  void Find(const SelectedRows& rows, std::uint32_t* groups);
  std::size_t CountInChunk() const { return chunk.size(); }
  // Returns the groups of the current chunk and begins the next one.
  ChunkGroups EndChunk();

  // Finds or adds the same group in its partition. Different partitions may be processed by different
  // threads.
  std::uint32_t FindIn(GroupKeys& partition, std::uint32_t group) {
    std::uint32_t& number = numbers[group];
    if (number == kNoGroup) {
      number = partition.Take(keys, group);
    } else if (keys.ColumnCount() == 1) {
      partition.AddRaw(number, keys, group);  // the smallest value may have changed since
    }
    return number;
  }

 private:
  // Whether keys are buffered themselves, since values distinguish the groups; otherwise the thread's group
  // numbers are buffered.
  bool CanBuffer() const { return !chosen && keys.CanBuffer(); }
  // Finds or adds the groups of some rows, with the thread's group numbers.
  void FindHere(const SelectedRows& rows, std::uint32_t* groups);
  std::uint32_t AddToChunk(std::uint32_t group);

  GroupKeys keys;
  const std::size_t partitionCount;
  const SelectedGroups* const chosen;
  // Number in the chunk by group; kNoGroup for groups that don't occur in it.
  std::vector<std::uint32_t> inChunk;
  std::vector<std::uint32_t> chunk;
  std::vector<std::uint16_t> partitionOf;  // by group
  std::vector<std::uint32_t> numbers;      // group number in its partition
  std::vector<char> discarded;             // destination for rows without a group
};

}  // namespace zolt
