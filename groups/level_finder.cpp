#include "groups/level_finder.h"

#include <cstring>

namespace zolt {

LevelFinder::LevelFinder(std::span<const KeyColumn> keys, const KeyRanges* itsRanges) : ranges(itsRanges) {
  for (const KeyColumn& key : keys) columns.push_back({Levels(key)});
}

void LevelFinder::FindPartitions(const SelectedRows& rows, std::size_t partitions, std::uint16_t* ofRows) {
  std::uint64_t words[SelectedRows::kMost] = {};
  bool isMissing[SelectedRows::kMost] = {};
  for (std::size_t column = 0; column < columns.size(); ++column) {
    auto& [levels, known, numbers, found] = columns[column];
    levels.Find(rows, found);
    while (known.size() < levels.Size()) {
      const std::string_view value = levels.Raw(static_cast<std::uint32_t>(known.size()));
      known.push_back(ranges ? ranges->WordOf(column, value) : HashOfKey(value, 0));
    }
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      if (found[i] == kNoGroup) {
        isMissing[i] = true;
      } else {
        const std::uint64_t word = known[found[i]];
        words[i] = ranges ? words[i] | word : JoinHashes(words[i], word);
      }
    }
  }
  for (std::size_t i = 0; i < rows.Size(); ++i) {
    ofRows[i] = isMissing[i] ? kNoPartition
                : ranges     ? ranges->Find(words[i])
                             : GroupKeys::PlaceOf(words[i], partitions);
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

void LevelFinder::Translate(std::size_t column, Levels& all) {
  auto& [levels, words, numbers, found] = columns[column];
  for (auto level = static_cast<std::uint32_t>(numbers.size()); level < levels.Size(); ++level) {
    numbers.push_back(all.Take(levels, level));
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

}  // namespace zolt
