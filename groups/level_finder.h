// The levels of several keys, numbered once for all partitions of a process.
//
// Each worker numbers those that it meets, and rows wait with these numbers in the place of their keys.
// Before anybody looks for their groups, all workers' numbers become those of one list for each column:
//
//   finder.FindPartitions(rows, partitions, ofRows);  // each worker
//   finder.Copy(places);
//   finder.Translate(column, all[column]);  // one thread a column
//   finder.FindKept(rows, stride, count, partition, groups);  // many threads, each with other partitions
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "groups/key_ranges.h"

namespace zolt {

class LevelFinder {
 public:
  // The partitions are `ranges`, which are the caller's, or by the hashes of keys.
  LevelFinder(std::span<const KeyColumn> keys, const KeyRanges* itsRanges);

  std::size_t KeptLength() const { return columns.size() * sizeof(std::uint32_t); }
  // As for GroupKeys.
  void FindPartitions(const SelectedRows& rows, std::size_t partitions, std::uint16_t* ofRows);
  // What has just been found of `count` rows, each to a place of its own, which moves behind it.
  void Copy(std::size_t count, char** places) const;

  // Adds the levels that have come since to `all`.
  void Translate(std::size_t column, Levels& all);
  // `partition` has the levels to which these were added.
  void FindKept(const char* kept, std::size_t stride, std::size_t count, GroupKeys& partition,
                std::uint32_t* groups) const;

 private:
  struct Column {
    Levels levels;
    std::vector<std::uint64_t> words{};    // by level: for ranges, or hashes
    std::vector<std::uint32_t> numbers{};  // among all
    std::uint32_t found[SelectedRows::kMost]{};
  };
  const KeyRanges* const ranges;
  std::vector<Column> columns;
};

}  // namespace zolt
