#include "groups/keys.h"

#include <algorithm>
#include <cstring>

#include "groups/bytes.h"
#include "tables/partitions.h"

namespace zolt {

GroupKeys::GroupKeys(std::span<const KeyColumn> keyColumns)
    : columns(keyColumns.begin(), keyColumns.end()),
      combinations(keyColumns.size() * sizeof(std::uint32_t)),
      levels(std::max(keyColumns.size(), std::size_t{1}) * SelectedRows::kMost) {}

std::size_t GroupKeys::Size() const { return columns.size() == 1 ? columns[0].Size() : combinations.Size(); }

std::uint32_t GroupKeys::Level(std::uint32_t group, std::size_t column) const {
  if (columns.size() == 1) return group;
  std::uint32_t level;
  std::memcpy(&level, combinations[group].data() + column * sizeof level, sizeof level);
  return level;
}

void GroupKeys::Find(const SelectedRows& rows, std::uint32_t* groups) {
  const std::size_t width = columns.size(), count = rows.Size();
  if (width == 1) return columns[0].Find(rows, groups);
  if (width == 0) return void(std::fill_n(groups, count, AddGroup()));
  std::uint64_t words[SelectedRows::kMost];
  for (std::size_t column = 0; column < width; ++column) {
    columns[column].Find(rows, groups);
    for (std::size_t i = 0; i < count; ++i) levels[i * width + column] = groups[i];
  }
  const auto keyOf = [&](std::size_t i) { return reinterpret_cast<const char*>(&levels[i * width]); };
  for (std::size_t i = 0; i < count; ++i) combinations.Fetch(words[i] = combinations.Word(keyOf(i)));
  for (std::size_t i = 0; i < count; ++i) {
    groups[i] = combinations.Find(words[i], keyOf(i));
    if (groups[i] != kNoGroup) continue;
    const std::uint32_t* const first = &levels[i * width];
    if (std::find(first, first + width, Numbering::kNone) == first + width) {
      groups[i] = combinations.Add(words[i], keyOf(i));
    }
  }
}

std::uint32_t GroupKeys::Take(const GroupKeys& other, std::uint32_t group) {
  for (std::size_t i = 0; i < columns.size(); ++i) {
    levels[i] = columns[i].Take(other.columns[i], other.Level(group, i));
  }
  return AddGroup();
}

std::uint32_t GroupKeys::Hash(std::uint32_t group, std::size_t columnCount) const {
  const auto hashOf = [](std::string_view key) {
    return getHash(key.data(), static_cast<std::int32_t>(key.size()), 0);
  };
  if (columnCount == 1) return hashOf(Text(group, 0));
  std::string key;
  for (std::size_t i = 0; i < columnCount; ++i) key += Text(group, i);
  return hashOf(key);
}

void GroupKeys::Save(std::uint32_t group, std::vector<std::byte>& bytes) const {
  for (std::size_t i = 0; i < columns.size(); ++i) {
    const std::uint32_t level = Level(group, i);
    Append(bytes, columns[i].Identity(level));
    Append(bytes, columns[i].Raw(level));
  }
}

std::uint32_t GroupKeys::Load(std::span<const std::byte>& bytes) {
  for (std::size_t i = 0; i < columns.size(); ++i) {
    const std::size_t identityLength = columns[i].IdentityLength();
    const auto both = TakeBytes(bytes, identityLength + columns[i].RawLength());
    if (both.empty()) return kNoGroup;
    const char* const identity = reinterpret_cast<const char*>(both.data());
    levels[i] = columns[i].Add(identity, identity + identityLength);
  }
  return AddGroup();
}

}  // namespace zolt
