// A matrix of which each process of a grid has some rows, made of entries that lie anywhere. Who has rows
// hears first how long their columns are, so entries go straight to their places in these: beside them little
// is under way at a time. Column by column they then come into rows, which need no sorting.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <numeric>
#include <span>
#include <vector>

#include "groups/sparse_matrix.h"
#include "runtime/process/agree.h"
#include "runtime/util/free_room.h"

namespace zolt {

// Brings `told(entry)` of all entries to the processes that `ownerOf(entry)` tells, some at a time. There
// `use` gets them. Collective.
template <typename Entry, typename OwnerOf, typename Told, typename Use>
Status TellOwners(Communicator& grid, const std::vector<std::vector<Entry>>& lists, OwnerOf ownerOf,
                  Told told, Use use) {
  using Record = decltype(told(Entry()));
  constexpr std::size_t kAtOnce = (std::size_t{2} << 20) / sizeof(Record);
  const auto members = static_cast<std::size_t>(grid.Size());
  std::size_t count = 0, done = 0, next = 0;
  for (const std::vector<Entry>& list : lists) count += list.size();
  std::span<const Entry> rest;               // of the list before the next one
  std::vector<std::vector<Record>> records;  // their room serves all turns
  std::vector<Record> come;
  std::vector<std::size_t> sent(members), received(members);
  std::vector<Communicator::Bytes> out(members);
  std::vector<Communicator::Room> in(members);
  const auto pack = [&] {
    records.resize(members);
    std::ranges::fill(sent, 0);
    for (const std::size_t end = std::min(done + kAtOnce, count); done < end;) {
      if (rest.empty()) rest = lists[next++];
      const std::size_t some = std::min(rest.size(), end - done);
      for (const Entry& entry : rest.first(some)) {
        const std::size_t owner = ownerOf(entry), place = sent[owner]++;
        if (place == records[owner].size()) records[owner].resize(2 * place + 1);
        records[owner][place] = told(entry);
      }
      rest = rest.subspan(some);
      done += some;
    }
    for (std::size_t i = 0; i < members; ++i) {
      out[i] = std::as_bytes(std::span(&sent[i], 1));
      in[i] = std::as_writable_bytes(std::span(&received[i], 1));
    }
    return Status();
  };
  std::size_t size = 0;  // of what comes
  const auto makeRoom = [&] {
    size = std::reduce(received.begin(), received.end());
    AskForRoom(come, size);
    come.resize(std::max(come.size(), size));
    for (std::size_t i = 0, begin = 0; i < members; begin += received[i++]) {
      out[i] = std::as_bytes(std::span(records[i]).first(sent[i]));
      in[i] = std::as_writable_bytes(std::span(come).subspan(begin, received[i]));
    }
    return Status();
  };
  for (auto turns = grid.Maximum(static_cast<std::int64_t>((count + kAtOnce - 1) / kAtOnce)); turns > 0;
       --turns) {
    RETURN_IF_FAILED(Agreed(grid, pack));
    grid.AllToAll(out, in);
    RETURN_IF_FAILED(Agreed(grid, makeRoom));
    grid.AllToAll(out, in);
    for (const Record& record : std::span(come).first(size)) use(record);
  }
  return {};
}

// The rows of this process are so many from `first` on. `merge` is that of SparseMatrix::Make; it gets the
// entries of each process in their order. Collective.
template <typename Value, typename OwnerOf, typename Merge>
Status MakeAtOwners(Communicator& grid, WorkerPool& pool, std::vector<std::vector<SparseEntry<Value>>> lists,
                    OwnerOf ownerOf, std::uint32_t first, std::uint32_t rows, std::uint32_t columns,
                    Merge merge, SparseMatrix<Value>& made) {
  using Entry = SparseEntry<Value>;
  std::vector<std::size_t> next;  // the place for an entry of each column
  RETURN_IF_FAILED(Agreed(grid, [&] {
    AskForRoom(next, std::size_t{columns} + 1);
    next.resize(std::size_t{columns} + 1);
    return Status();
  }));
  const auto columnOf = [](const Entry& entry) { return entry.column; };
  RETURN_IF_FAILED(
      TellOwners(grid, lists, ownerOf, columnOf, [&](std::uint32_t column) { ++next[column + 1]; }));
  SparseMatrix<Value> turned;  // whose rows are in no order
  typename SparseMatrix<Value>::Room room;
  RETURN_IF_FAILED(Agreed(grid, [&] {
    std::partial_sum(next.begin(), next.end(), next.begin());
    room = turned.Shape(next, rows);
    return Status();
  }));
  const auto whole = [](const Entry& entry) { return entry; };
  RETURN_IF_FAILED(TellOwners(grid, lists, ownerOf, whole, [&](const Entry& entry) {
    room.Put(next[entry.column]++, entry.row - first, entry.value);
  }));
  return Agreed(grid, [&] {
    constexpr std::size_t kMany = std::size_t{1} << 20;
    FreeRoom(lists);
    if (turned.Entries() >= kMany) GiveBackMemory();
    RETURN_IF_FAILED(turned.Transpose(pool, made));
    return made.Order(pool, merge);
  });
}

}  // namespace zolt
