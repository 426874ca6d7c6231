// Which group a row belongs to: that of the levels that it has in some columns.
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

// Where columns have few levels, each combination that there could be has a place of its own, which tells its
// group at a glance.
class CombinationTable {
 public:
  static constexpr std::uint32_t kUnknown = kNoGroup - 1;

  // Makes room for all levels that the columns have by now. False when that is too much.
  bool HasRoom(std::span<const Levels> columns);

  // Where some rows have their groups, from the levels of one column after the other. kNoGroup is a level,
  // too.
  void AddColumn(std::size_t column, std::span<const std::uint32_t> levels, std::uint32_t* places) const {
    const int shift = shifts[column];
    for (std::size_t i = 0; i < levels.size(); ++i) places[i] += (levels[i] + 1) << shift;
  }
  // False when some are unknown.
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

  std::vector<int> shifts;  // one a column, then the end
  std::vector<std::uint32_t> groups;
};

// Numbers the groups in the order in which they first come. Without columns all rows are one group.
class GroupKeys {
 public:
  explicit GroupKeys(std::span<const KeyColumn> keyColumns);
  // Levels of the columns that several partitions have in common.
  using SharedLevels = std::shared_ptr<const std::vector<Levels>>;
  // For groups that are listed, and not looked for: a column has the levels that it brings, or else shared
  // ones. If there is an order, they come in it, and behind those of the partitions before.
  GroupKeys(std::vector<Levels> own, SharedLevels others, std::vector<LevelOrder> itsOrder);
  GroupKeys Fresh() const;  // of the same columns

  // The groups of some rows: kNoGroup for a row that misses a key. Allocates and formats for new values only.
  void Find(const SelectedRows& rows, std::uint32_t* groups);
  // The same group here.
  std::uint32_t Take(const GroupKeys& other, std::uint32_t group);

  // Takes all groups of another one, which tells numbers apart by value, before there are any here; they keep
  // their numbers and their partitions. False when some may share their texts.
  bool TakeExact(const GroupKeys& values);

  // Where values tell the groups apart: whether no two of them have the same text.
  bool HaveOwnTexts() const;

  // Lists all groups of several columns, to which some rows belong. read(column, first, levels) gives the
  // levels of the rows from `first` on.
  using ReadLevels =
      std::function<void(std::size_t column, std::size_t first, std::span<std::uint64_t> levels)>;
  void List(std::size_t count, std::span<const std::uint32_t> ofRows, const ReadLevels& read);
  bool IsListedIn(std::span<const LevelOrder> wanted) const {
    return !order.empty() && std::ranges::equal(order, wanted);
  }

  // Before there are any groups here, shared levels are taken, and nobody adds others but their owner, while
  // nobody else looks at them.
  void UseSharedLevels(SharedLevels all) { shared = std::move(all); }
  const SharedLevels& Shared() const { return shared; }  // null: this has levels of its own
  // Groups by shared levels, of which levelOf(i, column) is one. At most kMost at once.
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
  // Takes the groups of another one, whose levels are these but for their texts.
  void TakeShared(SharedLevels all, GroupKeys& values) {
    shared = std::move(all);
    combinations = std::move(values.combinations);
    shifts = std::move(values.shifts);
  }

  // The last column has an axis: the group that differs from another one in its step there alone.
  std::uint32_t AtStep(std::uint32_t group, double step);
  double StepOf(std::uint32_t group) const {
    return Column(columns.size() - 1).Number(Level(group, columns.size() - 1));
  }
  // With a single column: where many values have one text, groups know the smallest of their rows.
  void AddRaw(std::uint32_t group, const GroupKeys& other, std::uint32_t others) {
    columns[0].AddRaw(group, other.columns[0].Raw(others).data());
  }

  // Room for so many groups, before any is looked for.
  void Expect(std::size_t groups);
  // For those who only read the keys from now on.
  void EndSearch() {
    for (Levels& column : columns) column.EndSearch();
    combinations.EndSearch();
  }

  std::size_t Size() const;
  std::size_t ColumnCount() const { return columns.size(); }
  const Levels& Column(std::size_t column) const {
    return Shares(column) ? (*shared)[column] : columns[column];
  }
  bool Shares(std::size_t column) const { return shared && columns[column].Size() == 0; }
  std::uint32_t Level(std::uint32_t group, std::size_t column) const { return LevelsIn(column)(group); }
  // The same for those who ask for many groups.
  struct LevelsOfGroups {
    const char* words = nullptr;  // null: the groups are the levels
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
    const std::size_t first = column - (column > 0);  // of two levels side by side
    return {KeyOf(0) + first * sizeof(std::uint32_t), combinations.Length(), column > 0 ? 32 : 0, kNoGroup};
  }
  // Brings the key of a group from memory, for those who will soon need it.
  void Fetch(std::uint32_t group) const {
    if (columns.size() != 1) return __builtin_prefetch(KeyOf(group));
    __builtin_prefetch(columns[0].Raw(group).data());
    __builtin_prefetch(columns[0].Identity(group).data());
  }
  std::string_view Text(std::uint32_t group, std::size_t column) const {
    return Column(column).Text(Level(group, column));
  }

  // In which of many partitions a group is: the same one in all processes and for all that find the group, or
  // one with the same first columns. Groups that differ only in the step of an axis stay together.
  std::size_t PartitionOf(std::uint32_t group, std::size_t columnCount, std::size_t partitions) const;
  std::size_t PartitionOf(std::uint32_t group, std::size_t partitions) const {
    return PartitionOf(group, columns.size(), partitions);
  }
  static std::uint16_t PlaceOf(std::uint64_t hash, std::size_t partitions) {
    return static_cast<std::uint16_t>((hash >> 32) * partitions >> 32);
  }
  // That of the same group here.
  std::size_t PartitionOf(const GroupKeys& other, std::uint32_t group, std::size_t partitions);

  // Where values tell groups apart, the keys of rows can wait until those who have their partition find the
  // groups.
  bool CanWait() const;
  std::size_t CopiedLength() const;  // bytes of a key
  // Each to a place of its own, which moves behind it.
  void Copy(const SelectedRows& rows, char** places) const;
  // The partitions of rows: kNoPartition for one that misses a key.
  void FindPartitions(const SelectedRows& rows, std::size_t partitions, std::uint16_t* ofRows) const;
  std::uint64_t HashOfCopied(const char* key) const;  // which tells its partition
  void FindCopied(const char* keys, std::size_t stride, std::size_t count, std::uint32_t* groups);

  // A group on its way to another process. Load takes it off the front: kNoGroup where there is none.
  void Save(std::uint32_t group, std::vector<std::byte>& bytes) const;
  std::uint32_t Load(std::span<const std::byte>& bytes);

 private:
  const char* KeyOf(std::uint32_t group) const {
    return listed.empty() ? combinations[group].data() : reinterpret_cast<const char*>(&listed[group]);
  }
  // For those who look for levels or add some.
  void Own() {
    if (shared) TakeOver();
  }
  void TakeOver();
  std::vector<int> ShiftsOfLevels() const;  // for all that there are by now; none where a word is too short
  // Where some rows miss a key, finds the groups of the others. What those rows have in the other columns
  // isn't learned: it would stand for the text of a group that may have no such value.
  bool FindWhole(const SelectedRows& rows, std::uint32_t* groups);
  // Shared levels of all columns fit into a word as a rule, which is found sooner than they are one by one.
  // Makes room there for all that there are by now; groups keep their numbers. False when they are too many.
  bool Pack();
  // Such words, the first column on top.
  template <typename LevelOf>
  void JoinLevels(std::size_t count, LevelOf levelOf, std::uint64_t* words) const {
    std::fill_n(words, count, std::uint64_t{0});
    for (std::size_t column = 0; column < columns.size(); ++column) {
      const int shift = shifts[column + 1];
      for (std::size_t i = 0; i < count; ++i) words[i] |= std::uint64_t{levelOf(i, column)} << shift;
    }
  }
  void FindWords(std::span<const std::uint64_t> words, std::uint32_t* groups);
  // From the levels of all columns.
  void FindCombined(const SelectedRows& rows, std::uint32_t* groups);
  // The same from those that are in `byColumn`.
  void FindAtAGlance(std::size_t rows, std::uint32_t* groups);
  // The groups that have these `levels`, those of one row side by side.
  void Combine(std::size_t count, std::uint32_t* groups);
  // The group that has these `levels`.
  std::uint32_t AddGroup() {
    if (columns.size() == 1) return levels[0];
    return combinations.FindOrAdd(reinterpret_cast<const char*>(levels.data()));
  }

  std::vector<Levels> columns;
  SharedLevels shared;            // in the place of those that are empty
  std::vector<LevelOrder> order;  // in which groups were listed, if they were
  bool hidesValues;               // behind the texts of several columns
  Numbering combinations;         // of levels; with one column its levels are the groups
  std::vector<int> shifts;  // ends of the levels in a word, from its top on; empty: they stand side by side
  AreaVector<std::uint64_t> listed;     // of groups that are listed; else none
  std::vector<std::uint32_t> levels;    // of the rows in work, one for each column
  std::vector<std::uint32_t> byColumn;  // the same, column by column
  CombinationTable table;
};

// Whether a level of the column has the same number in all partitions. It is that of the first one.
inline bool HaveSameLevels(std::span<const GroupKeys* const> partitions, std::size_t column) {
  return !partitions.empty() && std::ranges::all_of(partitions, [&](const GroupKeys* keys) {
    return keys->Shares(column) && &keys->Column(column) == &partitions.front()->Column(column);
  });
}

// Whether groups follow each other in this order as they are, one partition after the other.
inline bool AreSorted(std::span<const GroupKeys* const> partitions, std::span<const LevelOrder> order) {
  return std::ranges::all_of(
      partitions, [&](const GroupKeys* keys) { return keys->Size() == 0 || keys->IsListedIn(order); });
}

}  // namespace zolt
