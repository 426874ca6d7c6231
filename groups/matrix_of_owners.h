// A matrix of which each process of a grid has some rows, made of entries that lie anywhere. Who has a row
// hears first how long it is, so its entries go straight to their places: beside them little is under way at
// a time.
#pragma once

#include <cstddef>
#include <cstdint>
#include <numeric>
#include <span>
#include <utility>
#include <vector>

#include "groups/move_records.h"
#include "groups/sparse_matrix.h"

namespace zolt {

// Brings `told(entry)` of all entries of the lists to the processes that `ownerOf(entry)` tells, some at a
// time. There `use` gets them. Collective.
template <typename Entry, typename OwnerOf, typename Told, typename Use>
Status TellOwners(Communicator& grid, const std::vector<std::vector<Entry>>& lists, OwnerOf ownerOf,
                  Told told, Use use) {
  using Record = decltype(told(Entry()));
  constexpr std::size_t kAtOnce = (std::size_t{2} << 20) / sizeof(Record);
  std::size_t count = 0, list = 0, next = 0;
  for (const std::vector<Entry>& each : lists) count += each.size();
  std::vector<std::vector<Record>> records;
  const auto pack = [&] {
    records.resize(static_cast<std::size_t>(grid.Size()));
    for (std::size_t left = kAtOnce; left > 0 && list < lists.size();) {
      const auto some = std::span(lists[list]).subspan(next, std::min(left, lists[list].size() - next));
      for (const Entry& entry : some) records[ownerOf(entry)].push_back(told(entry));
      left -= some.size();
      if ((next += some.size()) == lists[list].size()) ++list, next = 0;
    }
    return Status();
  };
  for (auto turns = grid.Maximum(static_cast<std::int64_t>((count + kAtOnce - 1) / kAtOnce)); turns > 0;
       --turns) {
    RETURN_IF_FAILED(Agreed(grid, pack));
    RETURN_IF_FAILED(ExchangeLists(grid, records));
    for (std::vector<Record>& come : records) {
      for (const Record& record : come) use(record);
      come.clear();
    }
  }
  return {};
}

// The rows of this process are so many from `first` on. The lists are empty afterwards. `merge` is that of
// SparseMatrix::Make; it gets the entries of each process in their order. Collective.
template <typename Value, typename OwnerOf, typename Merge>
Status MakeAtOwners(Communicator& grid, WorkerPool& pool, std::vector<std::vector<SparseEntry<Value>>>& lists,
                    OwnerOf ownerOf, std::uint32_t first, std::uint32_t rows, std::uint32_t columns,
                    Merge merge, SparseMatrix<Value>& made) {
  using Entry = SparseEntry<Value>;
  if (grid.Size() == 1) {
    return Agreed(grid, [&] { return made.Make(pool, std::exchange(lists, {}), rows, columns, merge); });
  }
  std::vector<std::size_t> next;  // the place for an entry of each row
  RETURN_IF_FAILED(Agreed(grid, [&] {
    AskForRoom(next, std::size_t{rows} + 1);
    next.resize(std::size_t{rows} + 1);
    return Status();
  }));
  const auto rowOf = [](const Entry& entry) { return entry.row; };
  RETURN_IF_FAILED(
      TellOwners(grid, lists, ownerOf, rowOf, [&](std::uint32_t row) { ++next[row - first + 1]; }));
  typename SparseMatrix<Value>::Room room;
  RETURN_IF_FAILED(Agreed(grid, [&] {
    std::partial_sum(next.begin(), next.end(), next.begin());
    room = made.Shape(next, columns);
    return Status();
  }));
  const auto whole = [](const Entry& entry) { return entry; };
  RETURN_IF_FAILED(TellOwners(grid, lists, ownerOf, whole, [&](const Entry& entry) {
    room.Put(next[entry.row - first]++, entry.column, entry.value);
  }));
  lists.clear();
  return Agreed(grid, [&] { return made.Order(pool, merge); });
}

}  // namespace zolt
