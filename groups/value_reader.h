// Partitions the values of some columns by their hashes.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>
#include <type_traits>
#include <vector>

#include "groups/decimal_bitmap.h"
#include "groups/key_list.h"
#include "groups/keys.h"
#include "groups/shared_key_cache.h"

namespace zolt {

// Identical in all processes. The upper half is well distributed.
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

// Cache of the keys that a thread has recently encountered in a column, to drop repeated keys early. Starts
// small; if keys are rarely repeated there, it switches to a larger cache, or to the shared cache of all
// threads.
template <typename Key>
class RecentKeys {
 public:
  RecentKeys(bool canBeMany, SharedKeyCache* ofAll) : mostBits(canBeMany ? 17 : kFirstBits), all(ofAll) {}

  // Whether the cache still drops enough keys to pay off.
  bool AreWorthIt() const { return credit >= 0; }

  // Removes cached keys; may leave duplicates.
  std::span<Key> RemoveCached(std::span<Key> keys) {
    const std::size_t count = Drop(keys);
    const std::size_t gain = bits == kFirstBits ? 8 : 4;  // cache lookups saved per dropped key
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
    if constexpr (std::is_same_v<Key, SharedKeyCache::Key>) {
      if (all && bits == mostBits) return all->RemoveCached(keys).size();
    }
    std::size_t count = 0;
    if (places.empty()) {
      CheckCapacity(places, std::size_t{1} << bits);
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
  SharedKeyCache* all;  // null without a shared cache
  std::vector<Key> places;
  std::int64_t credit = 16'384;
};

// Reads rows and distributes the values of their columns over lists, one for each column and partition. For
// use by one thread.
template <typename Key>
class ValueReader {
 public:
  static constexpr std::size_t kFewColumns = 8;  // for larger caches, which need memory per column

  // State of a column shared by all threads.
  struct Shared {
    SharedKeyCache* cache = nullptr;        // null without a shared cache
    DecimalBitmap::Power* power = nullptr;  // null without bitmaps
  };

  // Reads the values of `columns`. Ignores rows whose group isn't in `keys`.
  ValueReader(const GroupKeys& keys, std::span<const KeyColumn> itsColumns, std::size_t partitionCount,
              std::span<const Shared> shared)
      : groups(keys),
        groupCount(keys.Size()),
        columns(itsColumns),
        partitions(partitionCount),
        missing(groupCount * columns.size()),
        lists(columns.size() * partitions) {
    for (const Shared& each : shared) {
      recent.emplace_back(columns.size() <= kFewColumns, each.cache);
      marks.emplace_back(each.power);
    }
    for (KeyColumn column : columns) {
      column.keepsMissing = false;  // so that missing values are reported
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
      if constexpr (std::is_same_v<Key, DecimalBitmap::Key>) keys = marks[column].Mark(keys);
      if (!keys.empty() && recent[column].AreWorthIt()) keys = recent[column].RemoveCached(keys);
      KeyList<Key>* const its = &lists[column * partitions];
      for (const Key& key : keys) its[(SharedHash(key) >> 32) * partitions >> 32].Add(key, arena);
      waiting += keys.size_bytes();
    }
  }

  // Removes a list. Several threads may take different lists at once.
  KeyList<Key> Take(std::size_t list) { return std::exchange(lists[list], {}); }
  // Frees the memory of all lists. All of them must have been taken.
  void Clear() { arena = {}; }
  std::size_t Waiting() const { return waiting; }  // total bytes added to lists

  // The numbers stored in a bitmap instead of a list.
  const DecimalBitmap& Marks(std::size_t column) const { return marks[column]; }

  // The number of missing values by group and column.
  std::span<const double> Missing() const { return missing; }

 private:
  // Selects the values to be counted and adds the numbers of their groups.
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
  std::vector<DecimalBitmap> marks;
  std::vector<RecentKeys<Key>> recent;
  std::vector<double> missing;
  std::vector<KeyList<Key>> lists;  // one per partition of the first column, then those of the next one
  ListArena arena;
  std::size_t waiting = 0;
};

}  // namespace zolt
