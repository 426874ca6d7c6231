// Counts rows by the codes that they have in the key columns. That takes a few steps a row: only where a
// combination of codes is new in its block, somebody looks for its group.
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
  // Where rows are counted. False when there are other codes than before.
  bool FindPlaces(const SelectedRows& rows, std::uint16_t* places);
  void EndBlock();

  bool mayCount = true;
  std::vector<Column> columns;
  std::vector<std::uint32_t> counts, groupOf;  // by place
  std::vector<std::uint32_t> ofGroups;
};

}  // namespace zolt
