// Assigns rows to groups by their levels in the key columns.
#pragma once

#include <algorithm>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "groups/levels.h"

namespace zolt {

inline constexpr std::uint32_t kNoGroup = Numbering::kNone;
inline constexpr std::uint16_t kNoPartition = 0xFFFF;

// Direct lookup table for columns with few levels: one entry for each possible combination of levels.
class CombinationTable {
 public:
  static constexpr std::uint32_t kUnknown = kNoGroup - 1;

  // Resizes the table for all current levels of the columns. Returns false if it would become too large.
  bool HasRoom(std::span<const Levels> columns);

  // Adds the contribution of one column's levels to the table index of each row. kNoGroup is a valid level.
  void AddColumn(std::size_t column, std::span<const std::uint32_t> levels, std::uint32_t* places) const {
    const int shift = shifts[column];
    for (std::size_t i = 0; i < levels.size(); ++i) places[i] += (levels[i] + 1) << shift;
  }
  // Returns false if some combinations are unknown.
  bool Find(std::span<const std::uint32_t> places, std::uint32_t* found) const {
    const std::uint32_t* const known = groups.data();
    bool areAllKnown = true;
    for (std::size_t i = 0; i < places.size(); ++i) {
      found[i] = known[places[i]];
      areAllKnown &= found[i] != kUnknown;
    }
    return areAllKnown;
  }
  std::uint32_t& operator[](std::uint32_t place) { return groups[place]; }

 private:
  static constexpr int kMostBits = 16;

  std::vector<int> shifts;  // bit position of each column in the index, then the total
  std::vector<std::uint32_t> groups;
};

// Numbers groups in the order of their first occurrence. Without key columns all rows form one group.
class GroupKeys {
 public:
  explicit GroupKeys(std::span<const KeyColumn> keyColumns);
  // Column levels shared by several partitions.
  using SharedLevels = std::shared_ptr<const std::vector<Levels>>;
  // For groups that are listed instead of looked up. A column has its own levels, if there are any, or the
  // shared ones. If `itsOrder` isn't empty, groups are listed in this order, following those of the previous
  // partitions.
  GroupKeys(std::vector<Levels> own, SharedLevels itsShared, std::vector<LevelOrder> itsOrder);
  GroupKeys Fresh() const;  // with the same columns but without groups

  // Finds or adds the groups of some rows: kNoGroup for a row with a missing key. Allocates and formats only
  // for new values.
  void Find(const SelectedRows& rows, std::uint32_t* groups);
  // Finds or adds the same group here.
  std::uint32_t Take(const GroupKeys& other, std::uint32_t group);

  // Copies all groups of `values`, which distinguishes numbers by value, into an empty object; groups keep
  // their numbers and partitions. Returns false if some of them may have the same text.
  bool TakeExact(const GroupKeys& values);

  // Lists all groups of several key columns from sample rows. read(column, first, levels) returns the levels
  // of the rows from `first` on.
  using ReadLevels =
      std::function<void(std::size_t column, std::size_t first, std::span<std::uint64_t> levels)>;
  void List(std::size_t count, std::span<const std::uint32_t> ofRows, const ReadLevels& read);
  bool IsListedIn(std::span<const LevelOrder> wanted) const {
    return !order.empty() && std::ranges::equal(order, wanted);
  }

  // Sets the shared levels. Must be called before there are groups. Only the owner of the levels may add
  // more, while no other thread reads them.
  void UseSharedLevels(SharedLevels all) { shared = std::move(all); }
  const SharedLevels& Shared() const { return shared; }  // null without shared levels
  // Finds or adds groups by their shared levels, where levelOf(i, column) returns a level. For up to kMost
  // groups.
  template <typename LevelOf>
  void FindByLevels(std::size_t count, LevelOf levelOf, std::uint32_t* groups) {
    if (Pack()) {
      std::uint64_t words[SelectedRows::kMost];
      JoinLevels(count, levelOf, words);
      return FindWords({words, count}, groups);
    }
    const std::size_t width = columns.size();
    for (std::size_t column = 0; column < width; ++column) {
      for (std::size_t i = 0; i < count; ++i) levels[i * width + column] = levelOf(i, column);
    }
    Combine(count, groups);
  }
  // Takes over the groups of `values`, whose levels differ from `all` only in their texts.
  void TakeShared(SharedLevels all, GroupKeys& values) {
    shared = std::move(all);
    combinations = std::move(values.combinations);
    shifts = std::move(values.shifts);
  }

  // The last column has an axis: finds or adds the group that differs from `group` only in its step.
  std::uint32_t AtStep(std::uint32_t group, double step);
  double StepOf(std::uint32_t group) const {
    return Column(columns.size() - 1).Number(Level(group, columns.size() - 1));
  }
  // For a single column whose values may share a text: updates the smallest value of the group.
  void AddRaw(std::uint32_t group, const GroupKeys& other, std::uint32_t theirs) {
    columns[0].AddRaw(group, other.columns[0].Raw(theirs).data());
  }

  // Reserves memory for this number of groups. Must be called before the first lookup.
  void Expect(std::size_t groups);
  // Frees the hash tables. Only reading is allowed afterwards.
  void FreeIndex() {
    for (Levels& column : columns) column.FreeIndex();
    combinations.FreeIndex();
  }

  std::size_t Size() const;
  std::size_t ColumnCount() const { return columns.size(); }
  const Levels& Column(std::size_t column) const {
    return Shares(column) ? (*shared)[column] : columns[column];
  }
  bool Shares(std::size_t column) const { return shared && columns[column].Size() == 0; }
  std::uint32_t Level(std::uint32_t group, std::size_t column) const { return LevelsIn(column)(group); }
  // The same for many groups, without repeating the work per column.
  struct LevelsOfGroups {
    const char* words = nullptr;  // null if groups and levels are the same
    std::size_t stride = 0;
    int shift = 0;
    std::uint64_t mask = 0;

    std::uint32_t operator()(std::uint32_t group) const {
      if (!words) return group;
      std::uint64_t word;
      std::memcpy(&word, words + group * stride, sizeof word);
      return static_cast<std::uint32_t>(word >> shift & mask);
    }
  };
  LevelsOfGroups LevelsIn(std::size_t column) const {
    if (columns.size() == 1) return {};
    if (!shifts.empty()) {
      const int bits = shifts[column] - shifts[column + 1];
      return {KeyOf(0), sizeof(std::uint64_t), shifts[column + 1], (std::uint64_t{1} << bits) - 1};
    }
    const std::size_t first = column - (column > 0);  // the first of two adjacent levels
    return {KeyOf(0) + first * sizeof(std::uint32_t), combinations.Length(), column > 0 ? 32 : 0, kNoGroup};
  }
  // Prefetches the key of a group.
  void Prefetch(std::uint32_t group) const {
    if (columns.size() != 1) return __builtin_prefetch(KeyOf(group));
    __builtin_prefetch(columns[0].Raw(group).data());
    __builtin_prefetch(columns[0].Identity(group).data());
  }
  std::string_view Text(std::uint32_t group, std::size_t column) const {
    return Column(column).Text(Level(group, column));
  }

  // The partition of a group, determined by the hash of its first columns: the same in all processes and
  // threads. Groups that differ only in the step of an axis are in the same partition.
  std::size_t PartitionOf(std::uint32_t group, std::size_t columnCount, std::size_t partitions) const;
  std::size_t PartitionOf(std::uint32_t group, std::size_t partitions) const {
    return PartitionOf(group, columns.size(), partitions);
  }
  static std::uint16_t PlaceOf(std::uint64_t hash, std::size_t partitions) {
    return static_cast<std::uint16_t>((hash >> 32) * partitions >> 32);
  }
  // The partition that the group of another object would have here.
  std::size_t PartitionOf(const GroupKeys& other, std::uint32_t group, std::size_t partitions);

  // Whether the keys of rows can be buffered until a thread processes their partition: only if groups are
  // distinguished by value.
  bool CanBuffer() const;
  std::size_t CopiedLength() const;  // bytes per buffered key
  // Appends the key of each row to its buffer and advances the pointers.
  void Copy(const SelectedRows& rows, char** places) const;
  // The partition of each row; kNoPartition if a key is missing.
  void FindPartitions(const SelectedRows& rows, std::size_t partitions, std::uint16_t* ofRows) const;
  std::uint64_t HashOfCopied(const char* key) const;  // determines the partition
  // Finds or adds the groups of buffered keys, which are `stride` bytes apart.
  void FindCopied(const char* keys, std::size_t stride, std::size_t count, std::uint32_t* groups);

  // Serialization for other processes. Load removes the group from the front of `bytes`; it returns kNoGroup
  // if there is none.
  void Save(std::uint32_t group, std::vector<std::byte>& bytes) const;
  std::uint32_t Load(std::span<const std::byte>& bytes);

 private:
  const char* KeyOf(std::uint32_t group) const {
    return listed.empty() ? combinations[group].data() : reinterpret_cast<const char*>(&listed[group]);
  }
  // Copies shared levels before a lookup or insertion.
  void Own() {
    if (shared) CopySharedLevels();
  }
  void CopySharedLevels();
  std::vector<int> ShiftsOfLevels() const;  // for all current levels; empty if they don't fit a word
  // If some rows miss a key, finds the groups of the other rows only. Values of incomplete rows must not be
  // added to levels, where they could represent the text of a group that doesn't contain them.
  bool FindComplete(const SelectedRows& rows, std::uint32_t* groups);
  // Shared levels of all columns usually fit one word, which is faster to look up. Adjusts the packed format
  // to the current number of levels; groups keep their numbers. Returns false if the levels don't fit.
  bool Pack();
  // Packs levels into words, the first column in the highest bits.
  template <typename LevelOf>
  void JoinLevels(std::size_t count, LevelOf levelOf, std::uint64_t* words) const {
    std::fill_n(words, count, std::uint64_t{0});
    for (std::size_t column = 0; column < columns.size(); ++column) {
      const int shift = shifts[column + 1];
      for (std::size_t i = 0; i < count; ++i) words[i] |= std::uint64_t{levelOf(i, column)} << shift;
    }
  }
  void FindWords(std::span<const std::uint64_t> words, std::uint32_t* groups);
  // Looks up the levels of all columns, then their combination.
  void FindCombined(const SelectedRows& rows, std::uint32_t* groups);
  // The same with the lookup table, from the levels in `byColumn`.
  void FindInTable(std::size_t rows, std::uint32_t* groups);
  // Finds or adds the groups with these `levels`, which are stored row by row.
  void Combine(std::size_t count, std::uint32_t* groups);
  // Finds or adds the group with the first row of `levels`.
  std::uint32_t AddGroup() {
    if (columns.size() == 1) return levels[0];
    return combinations.FindOrAdd(reinterpret_cast<const char*>(levels.data()));
  }

  std::vector<Levels> columns;
  SharedLevels shared;            // replace empty columns
  std::vector<LevelOrder> order;  // in which groups were listed, if any
  bool hidesValues;               // values of several columns are represented by texts
  Numbering combinations;         // of levels; unused for a single column, whose levels are the groups
  // bit positions of the levels in a word, from the top; empty if combinations aren't packed
  std::vector<int> shifts;
  AreaVector<std::uint64_t> listed;     // packed combinations of listed groups
  std::vector<std::uint32_t> levels;    // of the current rows, one per column
  std::vector<std::uint32_t> byColumn;  // the same, column by column
  CombinationTable table;
};

// Whether the column has the same levels, with the same numbers, in all partitions.
inline bool HaveSameLevels(std::span<const GroupKeys* const> partitions, std::size_t column) {
  return !partitions.empty() && std::ranges::all_of(partitions, [&](const GroupKeys* keys) {
    return keys->Shares(column) && &keys->Column(column) == &partitions.front()->Column(column);
  });
}

// Whether the groups are already sorted in this order, across partitions.
inline bool AreSorted(std::span<const GroupKeys* const> partitions, std::span<const LevelOrder> order) {
  return std::ranges::all_of(
      partitions, [&](const GroupKeys* keys) { return keys->Size() == 0 || keys->IsListedIn(order); });
}

}  // namespace zolt
