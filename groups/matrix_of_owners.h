// A matrix of which each process of a grid has some rows, made of entries that lie anywhere. Who has a row
// hears first how long it is, so its entries go straight to their places: beside them little is under way at
// a time.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <numeric>
#include <span>
#include <vector>

#include "groups/move_records.h"
#include "groups/sparse_matrix.h"

namespace zolt {

// So many entries, in parts: `Of(i)` shows those of one, which stay until the next call.
template <typename PartOf>
struct EntryParts {
  std::size_t count;
  PartOf Of;
};
template <typename Entry>
auto PartsOf(const std::vector<std::vector<Entry>>& lists) {
  std::size_t count = 0;
  for (const std::vector<Entry>& each : lists) count += each.size();
  const auto of = [&](std::size_t i) { return std::span(lists[i]); };
  return EntryParts<decltype(of)>{count, of};
}

// Brings `told(entry)` of all entries to the processes that `ownerOf(entry)` tells, some at a time. There
// `use` gets them. Collective.
template <typename Entry, typename Parts, typename OwnerOf, typename Told, typename Use>
Status TellOwners(Communicator& grid, const Parts& parts, OwnerOf ownerOf, Told told, Use use) {
  using Record = decltype(told(Entry()));
  constexpr std::size_t kAtOnce = (std::size_t{2} << 20) / sizeof(Record);
  const std::size_t count = parts.count;
  std::size_t done = 0, next = 0;
  std::span<const Entry> rest;  // of the part before the next one
  std::vector<std::vector<Record>> records;
  const auto pack = [&] {
    records.resize(static_cast<std::size_t>(grid.Size()));
    for (const std::size_t end = std::min(done + kAtOnce, count); done < end;) {
      if (rest.empty()) rest = parts.Of(next++);
      const std::size_t some = std::min(rest.size(), end - done);
      for (const Entry& entry : rest.first(some)) records[ownerOf(entry)].push_back(told(entry));
      rest = rest.subspan(some);
      done += some;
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

// The rows of this process are so many from `first` on. `merge` is that of SparseMatrix::Make; it gets the
// entries of each process in their order. Collective.
template <typename Value, typename Parts, typename OwnerOf, typename Merge>
Status MakeAtOwners(Communicator& grid, WorkerPool& pool, const Parts& parts, OwnerOf ownerOf,
                    std::uint32_t first, std::uint32_t rows, std::uint32_t columns, Merge merge,
                    SparseMatrix<Value>& made) {
  using Entry = SparseEntry<Value>;
  std::vector<std::size_t> next;  // the place for an entry of each row
  RETURN_IF_FAILED(Agreed(grid, [&] {
    AskForRoom(next, std::size_t{rows} + 1);
    next.resize(std::size_t{rows} + 1);
    return Status();
  }));
  const auto rowOf = [](const Entry& entry) { return entry.row; };
  RETURN_IF_FAILED(
      TellOwners<Entry>(grid, parts, ownerOf, rowOf, [&](std::uint32_t row) { ++next[row - first + 1]; }));
  typename SparseMatrix<Value>::Room room;
  RETURN_IF_FAILED(Agreed(grid, [&] {
    std::partial_sum(next.begin(), next.end(), next.begin());
    room = made.Shape(next, columns);
    return Status();
  }));
  const auto whole = [](const Entry& entry) { return entry; };
  RETURN_IF_FAILED(TellOwners<Entry>(grid, parts, ownerOf, whole, [&](const Entry& entry) {
    room.Put(next[entry.row - first]++, entry.column, entry.value);
  }));
  return Agreed(grid, [&] { return made.Order(pool, merge); });
}

}  // namespace zolt
