// Knows groups by the codes that their rows have in the key columns, and counts rows by them. That takes a
// few steps a row: only where a combination of codes is new in its block, somebody looks for its group.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "groups/worker_groups.h"

namespace zolt {

// Serves one piece of the rows.
class CodeCounts {
 public:
  // False when the rows have no codes, or there could be too many combinations: these aren't counted.
  bool Add(const SelectedRows& rows, WorkerGroups& groups);
  // The groups of some rows, by their numbers in the piece. False as before, and nothing is found.
  bool Find(const SelectedRows& rows, WorkerGroups& groups, std::uint32_t* found);
  // How many rows each group has, by its number in the piece.
  std::span<const std::uint32_t> Finish() {
    EndBlock();
    return ofGroups;
  }

 private:
  struct Column {
    ColumnCodes codes{};
    std::uint64_t counted = 0;  // whose codes the places stand for
    int bits = 0;               // of a place
  };

  bool HasCodes(const SelectedRows& rows, const GroupKeys& keys);
  // False when there are other codes than before.
  bool AddCodes(const SelectedRows& rows, std::uint16_t* places);
  // Where rows are counted, and have their groups.
  bool FindPlaces(const SelectedRows& rows, const WorkerGroups& groups, std::uint16_t* places);
  // Of some rows, by their numbers.
  void FindGroups(const SelectedRows& rows, std::span<const std::uint16_t> some, const std::uint16_t* places,
                  WorkerGroups& groups);
  void EndBlock();

  bool mayCount = true;
  std::vector<Column> columns;
  std::vector<std::uint32_t> counts, groupOf;  // by place
  std::vector<std::uint32_t> ofGroups;
};

}  // namespace zolt
