#include "groups/level_finder.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "runtime/util/text_order.h"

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
    if (ranges && column >= ranges->ColumnCount()) {
      for (std::size_t i = 0; i < rows.Size(); ++i) isMissing[i] |= found[i] == kNoGroup;
      continue;
    }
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

void LevelFinder::Column::Look(const Levels& all) {
  for (auto level = static_cast<std::uint32_t>(numbers.size()); level < levels.Size(); ++level)
    numbers.push_back(all.Find(levels.Identity(level)));
}

void LevelFinder::Column::AddTo(Levels& all) {
  for (std::uint32_t level = 0; level < numbers.size(); ++level) {
    if (numbers[level] == Numbering::kNone) numbers[level] = all.Take(levels, level);
  }
}

auto LevelFinder::KeptLevels(const char* kept, std::size_t stride) const {
  return [=, this](std::size_t i, std::size_t column) {
    std::uint32_t level;
    std::memcpy(&level, kept + i * stride + column * sizeof level, sizeof level);
    return columns[column].numbers[level];
  };
}

void LevelFinder::FindKept(const char* kept, std::size_t stride, std::size_t count, GroupKeys& partition,
                           std::uint32_t* groups) const {
  partition.FindByLevels(count, KeptLevels(kept, stride), groups);
}

void LevelFinder::JoinKept(const char* kept, std::size_t stride, std::size_t count,
                           const GroupKeys& partition, std::uint64_t* words) const {
  partition.JoinLevels(count, KeptLevels(kept, stride), words);
}

namespace {

// Puts levels into the order of their values. Returns their numbers there.
std::vector<std::uint32_t> SortLevels(Levels& levels) {
  const KeyColumn& key = levels.Key();
  CommonBeginning common;
  for (std::uint32_t level = 0; key.place.isText && level < levels.Size(); ++level)
    common.Add(levels.Raw(level));
  const auto wordOf = [&](std::string_view value) {
    return OrderWordAt(value.data() + common.Size(), key.place.isText, value.size() - common.Size());
  };
  std::vector<std::pair<std::uint64_t, std::uint32_t>> order;
  for (std::uint32_t level = 0; level < levels.Size(); ++level)
    order.emplace_back(wordOf(levels.Raw(level)), level);
  std::ranges::sort(order, [&](const auto& a, const auto& b) {
    return a.first != b.first ? a.first < b.first
                              : key.IsLess(levels.Raw(a.second).data(), levels.Raw(b.second).data());
  });
  Levels sorted(key);
  std::vector<std::uint32_t> numbers(levels.Size());
  for (const auto& [word, level] : order) numbers[level] = sorted.Take(levels, level);
  levels = std::move(sorted);
  return numbers;
}

}  // namespace

Status ShareLevels(WorkerPool& pool, std::span<LevelFinder* const> finders, std::vector<Levels>& all,
                   bool inOrder) {
  const std::size_t count = all.size();
  const auto sizeOf = [](std::size_t column) {
    return [=](const LevelFinder* finder) { return finder->columns[column].levels.Size(); };
  };
  // Most workers have met most levels: what one of them knows is copied, and the others only look there.
  RETURN_IF_FAILED(RunJobs(pool, count, count, [&](std::size_t i) {
    if (all[i].Size() == 0) all[i] = (*std::ranges::max_element(finders, {}, sizeOf(i)))->columns[i].levels;
    return Status();
  }));
  RETURN_IF_FAILED(RunJobs(pool, count * finders.size(), pool.Size(), [&](std::size_t i) {
    finders[i / count]->columns[i % count].Look(all[i % count]);
    return Status();
  }));
  return RunJobs(pool, count, count, [&](std::size_t i) {
    for (LevelFinder* const finder : finders) finder->columns[i].AddTo(all[i]);
    if (!inOrder) return Status();
    const std::vector<std::uint32_t> sorted = SortLevels(all[i]);
    for (LevelFinder* const finder : finders) {
      for (std::uint32_t& number : finder->columns[i].numbers) number = sorted[number];
    }
    return Status();
  });
}

}  // namespace zolt
