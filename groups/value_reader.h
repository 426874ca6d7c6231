// Deals the values of some columns to lists, by their hashes: equal ones come into the same list.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>
#include <type_traits>
#include <vector>

#include "groups/decimal_marks.h"
#include "groups/key_list.h"
#include "groups/keys.h"
#include "groups/met_keys.h"

namespace zolt {

// The same in all processes. Its upper half is the good one.
template <typename Key>
std::uint64_t SharedHash(const Key& key) {
  constexpr std::uint64_t kFactor = 0x9E3779B97F4A7C15;
  std::uint64_t hash = 0;
  for (const std::uint64_t word : key.words) {
    hash = (hash ^ word) * kFactor;
    hash ^= hash >> 32;
  }
  return hash * kFactor;
}

// The keys that a worker has met lately in a column: all of them where they are few, or sorted. Where a few
// thousand hardly ever come again, more of them may, and those that others have met.
template <typename Key>
class LateKeys {
 public:
  LateKeys(bool canBeMany, MetKeys* ofAll) : mostBits(canBeMany ? 17 : kFirstBits), all(ofAll) {}

  // Whether they have been met again often enough.
  bool AreWorthIt() const { return credit >= 0; }

  // Leaves those that are new, and perhaps others.
  std::span<Key> DropKnown(std::span<Key> keys) {
    const std::size_t count = Drop(keys);
    const std::size_t gain = bits == kFirstBits ? 8 : 4;  // of a key that needn't wait, in looks at these
    credit +=
        static_cast<std::int64_t>(gain * (keys.size() - count)) - static_cast<std::int64_t>(keys.size());
    if (credit < 0 && bits < mostBits) {
      bits = mostBits;
      credit = 65'536;
      places.clear();
    }
    return keys.first(count);
  }

 private:
  static constexpr int kFirstBits = 12;

  std::size_t Drop(std::span<Key> keys) {
    if constexpr (std::is_same_v<Key, MetKeys::Key>) {
      if (all && bits == mostBits) return all->DropKnown(keys).size();
    }
    std::size_t count = 0;
    if (places.empty()) {
      AskForRoom(places, std::size_t{1} << bits);
      places.assign(std::size_t{1} << bits, keys.front());
      count = 1;
    }
    for (const Key& key : keys.subspan(count)) {
      Key& known = places[SharedHash(key) >> (64 - bits)];
      if (known == key) continue;
      keys[count++] = known = key;
    }
    return count;
  }

  int mostBits, bits = kFirstBits;
  MetKeys* all;  // null: nobody tells others
  std::vector<Key> places;
  std::int64_t credit = 16'384;
};

// Serves one worker.
template <typename Key>
class ValueReader {
 public:
  static constexpr std::size_t kFewColumns = 8;  // for which many keys don't take much memory

  // What the workers of a pass know together of a column.
  struct Shared {
    MetKeys* met = nullptr;                // null: they don't tell each other
    DecimalMarks::Power* power = nullptr;  // null: numbers aren't marked
  };

  // Values are those of `columns`. Rows of groups that aren't in `keys` don't count.
  ValueReader(const GroupKeys& keys, std::span<const KeyColumn> itsColumns, std::size_t partitionCount,
              std::span<const Shared> shared)
      : groups(keys),
        groupCount(keys.Size()),
        columns(itsColumns),
        partitions(partitionCount),
        missing(groupCount * columns.size()),
        lists(columns.size() * partitions) {
    for (const Shared& each : shared) {
      late.emplace_back(columns.size() <= kFewColumns, each.met);
      marks.emplace_back(each.power);
    }
    for (KeyColumn column : columns) {
      column.keepsMissing = false;  // so that it tells which ones are missing
      values.emplace_back(column);
    }
  }

  void Add(const SelectedRows& rows) {
    std::uint32_t numbers[SelectedRows::kMost];
    groups.Find(rows, numbers);
    for (std::size_t column = 0; column < columns.size(); ++column) {
      Key all[SelectedRows::kMost] = {};
      bool isMissing[SelectedRows::kMost] = {};
      values[column].Copy(rows, reinterpret_cast<char*>(all), sizeof(Key), isMissing);
      std::span<Key> keys(all, rows.Size());
      const bool areAll = groups.ColumnCount() == 0 &&
                          std::find(isMissing, isMissing + keys.size(), true) == isMissing + keys.size();
      if (!areAll) keys = Choose(column, numbers, isMissing, keys);
      if constexpr (std::is_same_v<Key, DecimalMarks::Key>) keys = marks[column].Mark(keys);
      if (!keys.empty() && late[column].AreWorthIt()) keys = late[column].DropKnown(keys);
      KeyList<Key>* const its = &lists[column * partitions];
      for (const Key& key : keys) its[(SharedHash(key) >> 32) * partitions >> 32].Add(key, room);
      waiting += keys.size_bytes();
    }
  }

  // Gives away what waits in one of the lists. Many threads may ask, each for other lists.
  KeyList<Key> Take(std::size_t list) { return std::exchange(lists[list], {}); }
  // When nothing waits any more.
  void Clear() { room = {}; }
  std::size_t Waiting() const { return waiting; }  // bytes, since the beginning

  // Of numbers that wait in no list.
  const DecimalMarks& Marks(std::size_t column) const { return marks[column]; }

  // How many rows of each group miss a value, column by column.
  std::span<const double> Missing() const { return missing; }

 private:
  // Those that count, with the numbers of their groups.
  std::span<Key> Choose(std::size_t column, const std::uint32_t* numbers, const bool* isMissing,
                        std::span<Key> keys) {
    const bool keepsMissing = columns[column].keepsMissing;
    std::size_t count = 0;
    for (std::size_t i = 0; i < keys.size(); ++i) {
      const std::uint32_t group = numbers[i];
      if (group >= groupCount) continue;
      if (isMissing[i]) ++missing[group * columns.size() + column];
      Key key = keys[i];
      key.words.back() |= std::uint64_t{group} << 32;
      keys[count] = key;
      count += !isMissing[i] || keepsMissing;
    }
    return keys.first(count);
  }

  GroupKeys groups;
  const std::size_t groupCount;
  const std::span<const KeyColumn> columns;
  const std::size_t partitions;
  std::vector<Levels> values;
  std::vector<DecimalMarks> marks;
  std::vector<LateKeys<Key>> late;
  std::vector<double> missing;
  std::vector<KeyList<Key>> lists;  // of a column one for each partition, then those of the next one
  ListRoom room;
  std::size_t waiting = 0;
};

}  // namespace zolt
