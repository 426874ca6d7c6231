// Which group a row belongs to: that of the levels that it has in some columns.
#pragma once

#include <memory>
#include <span>
#include <string>
#include <vector>

#include "groups/levels.h"

namespace zolt {

inline constexpr std::uint32_t kNoGroup = Numbering::kNone;

// Numbers the groups in the order in which they first come. Without columns all rows are one group.
class GroupKeys {
 public:
  explicit GroupKeys(std::span<const KeyColumn> keyColumns);

  // The groups of some rows: kNoGroup for a row that misses a key. Allocates and formats for new values only.
  void Find(const SelectedRows& rows, std::uint32_t* groups);
  // The same group here.
  std::uint32_t Take(const GroupKeys& other, std::uint32_t group);

  std::size_t Size() const;
  std::size_t ColumnCount() const { return columns.size(); }
  const Levels& Column(std::size_t column) const { return columns[column]; }
  std::uint32_t Level(std::uint32_t group, std::size_t column) const;
  std::string_view Text(std::uint32_t group, std::size_t column) const {
    return columns[column].Text(Level(group, column));
  }

  // The same in all processes and for all that find the group, or one with the same first columns.
  std::uint32_t Hash(std::uint32_t group, std::size_t columnCount) const;
  std::uint32_t Hash(std::uint32_t group) const { return Hash(group, columns.size()); }

  // A group on its way to another process. Load takes it off the front: kNoGroup where there is none.
  void Save(std::uint32_t group, std::vector<std::byte>& bytes) const;
  std::uint32_t Load(std::span<const std::byte>& bytes);

 private:
  // The group that has these `levels`.
  std::uint32_t AddGroup() {
    if (columns.size() == 1) return levels[0];
    return combinations.FindOrAdd(reinterpret_cast<const char*>(levels.data()));
  }

  std::vector<Levels> columns;
  Numbering combinations;             // of levels; with one column its levels are the groups
  std::vector<std::uint32_t> levels;  // of the rows in work, one for each column
};

}  // namespace zolt
