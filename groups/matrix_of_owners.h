// A matrix of which each process of a grid has some rows, made of entries that lie anywhere. Who has rows
// hears first how many entries there are for ranges of them, so these go straight to where they are put in
// order: beside them little is under way at a time.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <numeric>
#include <span>
#include <vector>

#include "groups/move_records.h"
#include "groups/sparse_matrix.h"
#include "runtime/process/agree.h"

namespace zolt {

// Brings entries to the processes that `ownerOf(entry)` tells, some at a time. All know ahead how many will
// come in each turn, so the room for them is made once.
template <typename Lists, typename OwnerOf>
class EntriesForOwners {
 public:
  using Entry = typename Lists::value_type::value_type;

  // Collective, as those below.
  EntriesForOwners(Communicator& itsGrid, const Lists& itsLists, OwnerOf itsOwnerOf)
      : grid(itsGrid), lists(itsLists), ownerOf(itsOwnerOf) {
    std::int64_t count = 0;
    for (const auto& list : lists) count += std::ssize(list);
    turns = (static_cast<std::size_t>(grid.Maximum(count)) + kAtOnce - 1) / kAtOnce;
  }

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

  // `use` gets those that are this process's.
  template <typename Use>
  Status Bring(Use use) const {
    AreaVector<Entry> gone, come;
    std::vector<Entry*> next(members);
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
        ForNext(place, [&](std::size_t owner, const Entry& entry) { *next[owner]++ = entry; });
        return Status();
      }));
      grid.AllToAll(out, in);
      for (const Entry& entry : std::span(come).first(size)) use(entry);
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
  std::size_t turns;
  Sizes sent, received;
};

// Rows that follow each other.
struct OwnedRows {
  std::uint32_t first, count;
};

// `merge` is that of SparseMatrix::Make; it gets the entries of each process in their order. Collective.
template <typename Lists, typename OwnerOf, typename Merge, typename Value>
Status MakeAtOwners(Communicator& grid, WorkerPool& pool, const Lists& lists, OwnerOf ownerOf, OwnedRows mine,
                    std::uint32_t columns, Merge merge, SparseMatrix<Value>& made) {
  using Entry = SparseEntry<Value>;
  EntriesForOwners entries(grid, lists, ownerOf);
  const std::vector<OwnedRows> owned = GatherOverGrid(grid, mine);
  std::vector<RowRanges> ranges;                 // of each process
  std::vector<std::vector<std::size_t>> counts;  // of entries there
  RETURN_IF_FAILED(Agreed(grid, [&] {
    for (const OwnedRows& its : owned) counts.emplace_back(ranges.emplace_back(its.count, columns).Size());
    return Status();
  }));
  RETURN_IF_FAILED(entries.Count([&](std::size_t owner, const Entry& entry) {
    ++counts[owner][ranges[owner].Of(entry.row - owned[owner].first)];
  }));
  RETURN_IF_FAILED(ExchangeLists(grid, counts));

  const RowRanges& own = ranges[static_cast<std::size_t>(grid.Rank())];
  std::vector<std::size_t> begins{0}, next;
  typename SparseMatrix<Value>::Room room;
  RETURN_IF_FAILED(Agreed(grid, [&] {
    for (std::size_t range = 0; range < own.Size(); ++range) {
      std::size_t end = begins.back();
      for (const std::vector<std::size_t>& its : counts) end += its[range];
      begins.push_back(end);
    }
    next = begins;
    room = made.ShapeFor(begins.back(), mine.count, columns);
    return Status();
  }));
  RETURN_IF_FAILED(entries.Bring([&](const Entry& entry) {
    const std::uint32_t row = entry.row - mine.first;
    room.Put(next[own.Of(row)]++, own.Pack(row, entry.column), entry.value);
  }));
  return Agreed(grid, [&] { return made.Order(pool, own, begins, merge); });
}

}  // namespace zolt
