// Groups of rows with the aggregate states of each group.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "groups/aggregate_states.h"
#include "groups/keys.h"
#include "host/api/interruption.h"

namespace zolt {

template <typename States>
struct GroupedStates {
  GroupKeys keys;
  States states;  // one state for each group

  GroupedStates Fresh() const { return {keys.Fresh(), states.Fresh()}; }
  void Add(const SelectedRows& rows) {
    std::uint32_t groups[SelectedRows::kMost];
    keys.Find(rows, groups);
    states.Grow(keys.Size());
    states.Add(rows, groups);
  }
  void Merge(const GroupedStates& other) {
    for (std::uint32_t group = 0; group < other.keys.Size(); ++group) {
      const std::uint32_t mine = keys.Take(other.keys, group);
      states.Grow(keys.Size());
      states.Merge(mine, other.states, group);
    }
  }

  void Save(std::vector<std::byte>& bytes) const {
    Effort effort;
    for (std::uint32_t group = 0; group < keys.Size(); ++group) {
      effort.Spend(kOfGroup);
      keys.Save(group, bytes);
      states.Save(group, bytes);
    }
  }
  Status Merge(std::span<const std::byte> bytes) {
    Effort effort;
    while (!bytes.empty()) {
      effort.Spend(kOfGroup);
      const std::uint32_t group = keys.Load(bytes);
      if (group == kNoGroup) return ZOLT_E_INVALID_OPTION;
      states.Grow(keys.Size());
      RETURN_IF_FAILED(states.Merge(group, bytes));
    }
    return {};
  }

 private:
  static constexpr std::size_t kOfGroup = 20;  // effort per group
};

// Identifies a group within Groups.
struct GroupPlace {
  std::uint32_t partition;
  std::uint32_t number;
};

// All groups of a process, partitioned by the hashes of their keys, so that many threads and processes can
// merge them in parallel.
template <typename States>
class Groups {
 public:
  Groups() = default;
  Groups(std::span<const KeyColumn> keyColumns, const States& fresh, std::size_t count) {
    partitions.reserve(count);
    while (partitions.size() < count) partitions.push_back({GroupKeys(keyColumns), fresh.Fresh()});
  }

  std::size_t Size() const {
    std::size_t size = 0;
    for (const auto& partition : partitions) size += partition.keys.Size();
    return size;
  }
  std::vector<const GroupKeys*> AllKeys() const {
    std::vector<const GroupKeys*> keys;
    for (const auto& partition : partitions) keys.push_back(&partition.keys);
    return keys;
  }
  // For a result table, whose rows take the memory of the hash tables: no group may be looked up afterwards.
  std::vector<const GroupKeys*> KeysForTable() {
    for (auto& partition : partitions) partition.keys.FreeIndex();
    return AllKeys();
  }
  const GroupKeys& Keys(GroupPlace group) const { return partitions[group.partition].keys; }
  std::string_view Text(GroupPlace group, std::size_t column) const {
    return Keys(group).Text(group.number, column);
  }
  decltype(auto) operator[](GroupPlace group) const {
    return partitions[group.partition].states[group.number];
  }
  decltype(auto) operator[](GroupPlace group) { return partitions[group.partition].states[group.number]; }

  // Finds or adds the group whose keys equal the first columns of another group's keys.
  GroupPlace Take(const GroupKeys& other, std::uint32_t group) {
    const std::size_t columns = partitions.front().keys.ColumnCount();
    const std::size_t place = other.PartitionOf(group, columns, partitions.size());
    auto& [keys, states] = partitions[place];
    const std::uint32_t number = keys.Take(other, group);
    states.Grow(keys.Size());
    return {static_cast<std::uint32_t>(place), number};
  }

  std::vector<GroupedStates<States>> partitions;
};

}  // namespace zolt
