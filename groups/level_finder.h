// The levels of several keys, numbered once for all partitions of a process.
//
// Each worker numbers those that it meets, and rows wait with these numbers in the place of their keys.
// Before anybody looks for their groups, all workers' numbers become those of one list for each column:
//
//   finder.FindPartitions(rows, partitions, ofRows);  // each worker
//   finder.Copy(places);
//   ShareLevels(pool, finders, all);
//   finder.FindKept(rows, stride, count, partition, groups);  // many threads, each with other partitions
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "groups/keys.h"
#include "workers/pool.h"

namespace zolt {

class LevelFinder {
 public:
  explicit LevelFinder(std::span<const KeyColumn> keys);

  std::size_t KeptLength() const { return columns.size() * sizeof(std::uint32_t); }
  // As for GroupKeys.
  void FindPartitions(const SelectedRows& rows, std::size_t partitions, std::uint16_t* ofRows);
  // What has just been found of `count` rows, each to a place of its own, which moves behind it.
  void Copy(std::size_t count, char** places) const;

  // `partition` has the levels to which these were added.
  void FindKept(const char* kept, std::size_t stride, std::size_t count, GroupKeys& partition,
                std::uint32_t* groups) const;

 private:
  friend Status ShareLevels(WorkerPool& pool, std::span<LevelFinder* const> finders,
                            std::vector<Levels>& all);

  struct Column {
    // Finds the numbers of levels that have come since, as far as they are there already.
    void Look(const Levels& all);
    // Adds the others.
    void AddTo(Levels& all);

    Levels levels;
    std::vector<std::uint64_t> hashes{};   // by level
    std::vector<std::uint32_t> numbers{};  // among all
    std::uint32_t found[SelectedRows::kMost]{};
  };

  std::vector<Column> columns;
};

// Adds the levels that workers have met to `all`.
Status ShareLevels(WorkerPool& pool, std::span<LevelFinder* const> finders, std::vector<Levels>& all);

}  // namespace zolt
