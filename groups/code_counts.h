// Finds the groups of rows by the dictionary codes of their key columns, and counts rows by them. This takes
// a few instructions per row: a group is only looked up if its combination of codes is new in the block.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "groups/thread_groups.h"

namespace zolt {

// Processes one row chunk.
class CodeCounts {
 public:
  // Returns false, without counting, if the columns have no codes or there are too many possible
  // combinations.
  bool Add(const SelectedRows& rows, ThreadGroups& groups);
  // The groups of some rows, numbered within the chunk. Returns false in the same cases.
  bool Find(const SelectedRows& rows, ThreadGroups& groups, std::uint32_t* found);
  // The number of rows of each group, indexed by its number within the chunk.
  std::span<const std::uint32_t> Finish() {
    EndBlock();
    return ofGroups;
  }

 private:
  // A key column in the current block.
  struct Column {
    ColumnCodes codes{};
    std::uint64_t counted = 0;  // number of the column whose codes are counted
    int bits = 0;               // of its codes in the index
  };

  bool HasCodes(const SelectedRows& rows, const GroupKeys& keys);
  // Returns false if the columns or their code lengths have changed.
  bool AddCodes(const SelectedRows& rows, std::uint16_t* places);
  // Computes the index of each row in `counts` and `groupOf`.
  bool FindPlaces(const SelectedRows& rows, const ThreadGroups& groups, std::uint16_t* places);
  // Looks up the groups of some rows, given by their index in the batch.
  void FindGroups(const SelectedRows& rows, std::span<const std::uint16_t> some, const std::uint16_t* places,
                  ThreadGroups& groups);
  void EndBlock();

  bool mayCount = true;
  std::vector<Column> columns;
  std::vector<std::uint32_t> counts, groupOf;  // indexed by the combination of codes
  std::vector<std::uint32_t> ofGroups;
};

}  // namespace zolt
