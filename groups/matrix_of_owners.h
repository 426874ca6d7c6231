// A matrix of which each process of a grid has some rows, made of entries that lie anywhere. Who has rows
// hears first how long their columns are, so entries go straight to their places in these: beside them little
// is under way at a time. Column by column they then come into rows, which need no sorting.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <numeric>
#include <span>
#include <vector>

#include "groups/move_records.h"
#include "groups/sparse_matrix.h"
#include "runtime/process/agree.h"
#include "runtime/util/free_room.h"

namespace zolt {

// Brings something of all entries to the processes that `ownerOf(entry)` tells, some at a time. All know
// ahead how much will come in each turn, so the room for it is made once.
template <typename Entry, typename OwnerOf>
class EntriesForOwners {
 public:
  using Lists = std::vector<std::vector<Entry>>;

  // Collective, as those below.
  EntriesForOwners(Communicator& itsGrid, const Lists& itsLists, OwnerOf itsOwnerOf)
      : grid(itsGrid), lists(itsLists), ownerOf(itsOwnerOf) {
    std::int64_t count = 0;
    for (const std::vector<Entry>& list : lists) count += std::ssize(list);
    most = static_cast<std::size_t>(grid.Maximum(count));
    turns = (most + kAtOnce - 1) / kAtOnce;
  }
  std::size_t Most() const { return most; }  // that one process has

  // To be called first. `see(owner, entry)` gets those of this process.
  template <typename See>
  Status Count(See see) {
    RETURN_IF_FAILED(Agreed(grid, [&] {
      sent.assign(members, std::vector<std::size_t>(turns));
      Place place;
      for (std::size_t turn = 0; turn < turns; ++turn) {
        ForNext(place,
                [&](std::size_t owner, const Entry& entry) { ++sent[owner][turn], see(owner, entry); });
      }
      received = sent;
      return Status();
    }));
    return ExchangeLists(grid, received);
  }

  // `use` gets `told(entry)` of those that are this process's.
  template <typename Told, typename Use>
  Status Tell(Told told, Use use) const {
    using Record = decltype(told(Entry()));
    std::vector<Record> gone, come;
    std::vector<Record*> next(members);
    std::vector<Communicator::Bytes> out(members);
    std::vector<Communicator::Room> in(members);
    Place place;
    for (std::size_t turn = 0; turn < turns; ++turn) {
      const std::size_t size = SumOf(received, turn);
      RETURN_IF_FAILED(Agreed(grid, [&] {
        gone.resize(std::max(gone.size(), SumOf(sent, turn)));
        AskForRoom(come, size);
        come.resize(std::max(come.size(), size));
        for (std::size_t i = 0, from = 0, to = 0; i < members;
             from += sent[i][turn], to += received[i++][turn]) {
          next[i] = gone.data() + from;
          out[i] = std::as_bytes(std::span(gone).subspan(from, sent[i][turn]));
          in[i] = std::as_writable_bytes(std::span(come).subspan(to, received[i][turn]));
        }
        ForNext(place, [&](std::size_t owner, const Entry& entry) { *next[owner]++ = told(entry); });
        return Status();
      }));
      grid.AllToAll(out, in);
      for (const Record& record : std::span(come).first(size)) use(record);
    }
    return {};
  }

 private:
  static constexpr std::size_t kAtOnce = (std::size_t{2} << 20) / sizeof(Entry);
  using Sizes = std::vector<std::vector<std::size_t>>;  // by processes and turns
  struct Place {
    std::size_t list = 0, entry = 0;
  };

  static std::size_t SumOf(const Sizes& sizes, std::size_t turn) {
    std::size_t sum = 0;
    for (const std::vector<std::size_t>& its : sizes) sum += its[turn];
    return sum;
  }
  // Calls visit(owner, entry) for those of one turn.
  template <typename Visit>
  void ForNext(Place& place, Visit visit) const {
    CheckInterruption();
    for (std::size_t left = kAtOnce; left > 0 && place.list < lists.size();) {
      const std::span<const Entry> rest = std::span(lists[place.list]).subspan(place.entry);
      const std::size_t some = std::min(rest.size(), left);
      for (const Entry& entry : rest.first(some)) visit(ownerOf(entry), entry);
      left -= some;
      place = some == rest.size() ? Place{place.list + 1, 0} : Place{place.list, place.entry + some};
    }
  }

  Communicator& grid;
  const Lists& lists;
  const OwnerOf ownerOf;
  const std::size_t members = static_cast<std::size_t>(grid.Size());
  std::size_t most, turns;
  Sizes sent, received;
};

// How many entries this process will get in each column: `sizes[column + 1]`. Senders count them for each
// owner, unless that takes more memory than their entries do. Collective.
template <typename Entry, typename OwnerOf>
Status CountColumns(Communicator& grid, EntriesForOwners<Entry, OwnerOf>& entries, std::uint32_t columns,
                    std::vector<std::size_t>& sizes) {
  const auto members = static_cast<std::size_t>(grid.Size());
  const auto most = entries.Most();
  const bool areFew = members * columns <= most && most <= std::numeric_limits<std::uint32_t>::max();
  std::vector<std::vector<std::uint32_t>> counts;
  RETURN_IF_FAILED(Agreed(grid, [&] {
    AskForRoom(sizes, (areFew ? members : 1) * (std::size_t{columns} + 1));
    sizes.resize(std::size_t{columns} + 1);
    if (areFew) counts.assign(members, std::vector<std::uint32_t>(columns));
    return Status();
  }));
  if (!areFew) {
    RETURN_IF_FAILED(entries.Count([](std::size_t, const Entry&) {}));
    return entries.Tell([](const Entry& entry) { return entry.column; },
                        [&](std::uint32_t column) { ++sizes[column + 1]; });
  }
  RETURN_IF_FAILED(
      entries.Count([&](std::size_t owner, const Entry& entry) { ++counts[owner][entry.column]; }));
  RETURN_IF_FAILED(ExchangeLists(grid, counts));
  for (const std::vector<std::uint32_t>& its : counts) {
    for (std::size_t column = 0; column < columns; ++column) sizes[column + 1] += its[column];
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
  EntriesForOwners<Entry, OwnerOf> entries(grid, lists, ownerOf);
  std::vector<std::size_t> next;  // the place for an entry of each column
  RETURN_IF_FAILED(CountColumns(grid, entries, columns, next));
  SparseMatrix<Value> turned;  // whose rows are in no order
  typename SparseMatrix<Value>::Room room;
  RETURN_IF_FAILED(Agreed(grid, [&] {
    std::partial_sum(next.begin(), next.end(), next.begin());
    room = turned.Shape(next, rows);
    return Status();
  }));
  const auto whole = [](const Entry& entry) { return entry; };
  RETURN_IF_FAILED(entries.Tell(
      whole, [&](const Entry& entry) { room.Put(next[entry.column]++, entry.row - first, entry.value); }));
  return Agreed(grid, [&] {
    constexpr std::size_t kMany = std::size_t{1} << 20;
    FreeRoom(lists);
    // What lay in the heaps of other threads wouldn't serve this one.
    if (turned.Entries() >= kMany && pool.Size() > 1) GiveBackMemory();
    RETURN_IF_FAILED(turned.Transpose(pool, made));
    return made.Order(pool, merge);
  });
}

}  // namespace zolt
