/*
 * Replaces the keys of rows by one 32-bit level number per column, first in each worker's own
 * numbering and later in a shared one. FindPartitions leaves the numbers of its batch in `found`,
 * and Copy reads them from there, so it must run before the next batch. ShareLevels fills
 * `numbers`, the translation from own to shared numbers, which FindKept applies to kept rows.
 */
#include "groups/level_finder.h"

#include <algorithm>
#include <cstring>

namespace zolt {

LevelFinder::LevelFinder(std::span<const KeyColumn> keys) {
  for (const KeyColumn& key : keys) columns.push_back({Levels(key)});
}

void LevelFinder::FindPartitions(const SelectedRows& rows, std::size_t partitions, std::uint16_t* ofRows) {
  std::uint64_t hashes[SelectedRows::kMost] = {};
  bool isMissing[SelectedRows::kMost] = {};
  for (auto& [levels, known, numbers, found] : columns) {
    levels.Find(rows, found);
    // Each level is hashed once, when it is first met. The hash comes from the raw value and not
    // from the level number, because workers number the same value differently but must send it to
    // the same partition.
    while (known.size() < levels.Size()) {
      known.push_back(HashOfKey(levels.Raw(static_cast<std::uint32_t>(known.size())), 0));
    }
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      if (found[i] == kNoGroup) {
        isMissing[i] = true;
      } else {
        hashes[i] = JoinHashes(hashes[i], known[found[i]]);
      }
    }
  }
  for (std::size_t i = 0; i < rows.Size(); ++i) {
    ofRows[i] = isMissing[i] ? kNoPartition : GroupKeys::PlaceOf(hashes[i], partitions);
  }
}

void LevelFinder::Copy(std::size_t count, char** places) const {
  for (const Column& column : columns) {
    for (std::size_t i = 0; i < count; ++i) {
      std::memcpy(places[i], &column.found[i], sizeof column.found[i]);
      places[i] += sizeof column.found[i];
    }
  }
}

// Starts behind the levels already translated, so a repeated call handles just the new ones. It
// only reads `all`, so that several workers can look there at once.
void LevelFinder::Column::Look(const Levels& all) {
  for (auto level = static_cast<std::uint32_t>(numbers.size()); level < levels.Size(); ++level)
    numbers.push_back(all.Find(levels.Identity(level)));
}

void LevelFinder::Column::AddTo(Levels& all) {
  for (std::uint32_t level = 0; level < numbers.size(); ++level) {
    if (numbers[level] == Numbering::kNone) numbers[level] = all.Take(levels, level);
  }
}

void LevelFinder::FindKept(const char* kept, std::size_t stride, std::size_t count, GroupKeys& partition,
                           std::uint32_t* groups) const {
  const auto levelOf = [&](std::size_t i, std::size_t column) {
    std::uint32_t level;
    std::memcpy(&level, kept + i * stride + column * sizeof level, sizeof level);
    return columns[column].numbers[level];
  };
  partition.FindByLevels(count, levelOf, groups);
}

Status ShareLevels(WorkerPool& pool, std::span<LevelFinder* const> finders, std::vector<Levels>& all) {
  const std::size_t count = all.size();
  const auto sizeOf = [](std::size_t column) {
    return [=](const LevelFinder* finder) { return finder->columns[column].levels.Size(); };
  };
  // Most workers have met most levels: what one of them knows is copied, and the others only look there.
  RETURN_IF_FAILED(RunJobs(pool, count, count, [&](std::size_t i) {
    if (all[i].Size() == 0) all[i] = (*std::ranges::max_element(finders, {}, sizeOf(i)))->columns[i].levels;
    return Status();
  }));
  // Job i stands for finder i / count and column i % count: with 3 columns, job 7 is column 1 of
  // finder 2.
  RETURN_IF_FAILED(RunJobs(pool, count * finders.size(), pool.Size(), [&](std::size_t i) {
    finders[i / count]->columns[i % count].Look(all[i % count]);
    return Status();
  }));
  // AddTo changes `all[i]`, so one job handles a column for all finders in turn.
  return RunJobs(pool, count, count, [&](std::size_t i) {
    for (LevelFinder* const finder : finders) finder->columns[i].AddTo(all[i]);
    return Status();
  });
}

}  // namespace zolt
