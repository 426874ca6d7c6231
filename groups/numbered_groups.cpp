/*
 * Finds where each process's groups stand among all groups by letting every process sort the whole
 * small set. Each one saves its groups in sorted order, and all gather these bytes, load them into
 * one key set and sort that. The places of a process's own groups are then read in the order in
 * which they were saved.
 */
#include "groups/numbered_groups.h"

#include "groups/order.h"

namespace zolt {

Status NumberFewGroups(RequestContext& ccx, const GroupBy& groupBy,
                       std::span<const GroupKeys* const> partitions, std::vector<std::int64_t>& numbers) {
  constexpr std::int64_t kFew = 10'000;
  Communicator& grid = ccx.Grid();
  numbers.clear();
  std::int64_t count = 0;
  for (const GroupKeys* const keys : partitions) count += static_cast<std::int64_t>(keys->Size());
  // Sum is collective: the grid's size, tested before it, and the sum itself are the same
  // everywhere, so no process waits alone.
  if (grid.Size() < 3 || grid.Sum(count) > kFew || groupBy.keys.empty()) return {};
  std::vector<std::byte> mine;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    for (const GroupPlace group : OrderGroups(partitions, groupBy.orders)) {
      partitions[group.partition]->Save(group.number, mine);
    }
    return Status();
  }));
  const std::vector<std::vector<std::byte>> gathered = GatherLists(grid, mine);
  return Agreed(ccx, [&]() -> Status {
    GroupKeys all(groupBy.keys);
    std::vector<std::uint32_t> own;
    for (std::size_t process = 0; process < gathered.size(); ++process) {
      for (std::span<const std::byte> bytes = gathered[process]; !bytes.empty();) {
        const std::uint32_t group = all.Load(bytes);
        if (group == kNoGroup) return ZOLT_E_INVALID_OPTION;
        if (std::cmp_equal(process, grid.Rank())) own.push_back(group);
      }
    }
    const GroupKeys* const only = &all;
    std::vector<std::int64_t> places(all.Size());
    // Inverts the order: if the sorted groups are 2, 0, 1, `places` becomes 1, 2, 0.
    std::int64_t next = 0;
    for (const GroupPlace group : OrderGroups(std::span(&only, 1), groupBy.orders))
      places[group.number] = next++;
    for (const std::uint32_t group : own) numbers.push_back(places[group]);
    return {};
  });
}

}  // namespace zolt
