// The levels of several keys, numbered once for all partitions of a process.
//
// Each worker numbers those that it meets, and rows wait with these numbers in the place of their keys.
// Before anybody looks for their groups, all workers' numbers become those of one list for each column:
//
//   finder.FindPartitions(rows, partitions, ofRows);  // each worker
//   finder.Copy(places);
//   ShareLevels(pool, finders, all, inOrder);
//   finder.FindKept(rows, stride, count, partition, groups);  // many threads, each with other partitions
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "groups/key_ranges.h"
#include "workers/pool.h"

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

  // `partition` has the levels to which these were added.
  void FindKept(const char* kept, std::size_t stride, std::size_t count, GroupKeys& partition,
                std::uint32_t* groups) const;
  // The same levels as words, for those who list them.
  void JoinKept(const char* kept, std::size_t stride, std::size_t count, const GroupKeys& partition,
                std::uint64_t* words) const;

 private:
  friend Status ShareLevels(WorkerPool& pool, std::span<LevelFinder* const> finders, std::vector<Levels>& all,
                            bool inOrder);

  struct Column {
    // Finds the numbers of levels that have come since, as far as they are there already.
    void Look(const Levels& all);
    // Adds the others.
    void AddTo(Levels& all);

    Levels levels;
    std::vector<std::uint64_t> words{};    // by level: for ranges, or hashes
    std::vector<std::uint32_t> numbers{};  // among all
    std::uint32_t found[SelectedRows::kMost]{};
  };
  auto KeptLevels(const char* kept, std::size_t stride) const;  // a function of the row and the column

  const KeyRanges* const ranges;
  std::vector<Column> columns;
};

// Adds the levels that workers have met to `all`. When no others come any more, these can get the order of
// their values.
Status ShareLevels(WorkerPool& pool, std::span<LevelFinder* const> finders, std::vector<Levels>& all,
                   bool inOrder);

}  // namespace zolt
