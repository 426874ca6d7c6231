// Distribution of the entries of a sparse matrix to the processes that own its rows. The owners first receive
// the number of entries for each range of rows, so that arriving entries are written directly to their sorted
// position and only small buffers are needed.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <numeric>
#include <span>
#include <vector>

#include "runtime/process/agree.h"
#include "sparse/distributed_numbers.h"
#include "sparse/move_records.h"
#include "sparse/sparse_matrix.h"

namespace zolt {

// Sends entries to the owners of their rows, in batches, and calls `use` for the ones that this process
// receives. Collective.
template <typename Lists, typename Use>
Status SendEntriesToOwners(Communicator& grid, const Lists& lists, const OwnerLookup& owners, Use use) {
  using Entry = typename Lists::value_type::value_type;
  constexpr std::size_t kAtOnce = (std::size_t{4} << 20) / sizeof(Entry);
  // Describes a batch of entries for one process.
  struct Sent {
    std::uint64_t count;
    bool isLast;
  };
  std::int64_t count = 0;
  for (const auto& list : lists) count += std::ssize(list);
  const auto members = static_cast<std::size_t>(grid.Size()),
             all = static_cast<std::size_t>(grid.Maximum(count));
  const std::size_t most = std::clamp(all, std::size_t{1}, kAtOnce / members);  // per process
  AreaArray<Entry> outgoing, incoming;
  RETURN_IF_FAILED(Agreed(grid, [&] {
    CheckInterruption(2 * members * most * sizeof(Entry));
    for (AreaArray<Entry>* const each : {&outgoing, &incoming}) *each = MakeArray<Entry>(members * most);
    return Status();
  }));
  std::vector<Sent> sent(members), received(members);
  std::vector<Communicator::Bytes> out(members);
  std::vector<Communicator::Room> in(members);
  const auto exchange = [&](auto outOf, auto inOf) {
    for (std::size_t i = 0; i < members; ++i) {
      out[i] = std::as_bytes(outOf(i));
      in[i] = std::as_writable_bytes(inOf(i));
    }
    grid.AllToAll(out, in);
  };
  std::size_t list = 0, next = 0;
  const auto fill = [&, buffer = outgoing.get(), all = sent.data()] {
    std::ranges::fill(sent, Sent{});
    for (; list < lists.size(); ++list, next = 0) {
      for (const Entry& entry : std::span(lists[list]).subspan(next)) {
        Sent& message = all[owners.Of(entry.row)];
        if (message.count == most) return void(next = static_cast<std::size_t>(&entry - lists[list].data()));
        buffer[static_cast<std::size_t>(&message - all) * most + message.count++] = entry;
      }
    }
    for (Sent& each : sent) each.isLast = true;
  };
  do {
    RETURN_IF_FAILED(Agreed(grid, [&] {
      CheckInterruption();
      return fill(), Status();
    }));
    exchange([&](std::size_t i) { return std::span(sent).subspan(i, 1); },
             [&](std::size_t i) { return std::span(received).subspan(i, 1); });
    const auto its = [&](std::size_t i) { return std::span(&incoming[i * most], received[i].count); };
    exchange([&](std::size_t i) { return std::span(&outgoing[i * most], sent[i].count); }, its);
    for (std::size_t i = 0; i < members; ++i) {
      for (const Entry& entry : its(i)) use(entry);
    }
  } while (!std::ranges::all_of(received, &Sent::isLast));
  return {};
}

// A contiguous range of rows.
struct OwnedRows {
  std::uint32_t first, count;
};

// Sorts the entries of this process's rows, received from all processes, into `mine`; those of each process
// keep their order. `first` is the number of its first row. `forEachRow(see)` calls see(row, count) for the
// entries in `lists`, row by row or one by one. Collective.
template <typename Lists, typename ForEachRow, typename Value>
Status SortAtOwners(Communicator& grid, const Lists& lists, const DistributedNumbers& rows,
                    ForEachRow forEachRow, std::uint32_t first, EntriesInRanges<Value>& mine) {
  using Entry = SparseEntry<Value>;
  const OwnerLookup owners(rows);
  const std::vector<OwnedRows> owned = GatherOverGrid(grid, OwnedRows{first, mine.rows});
  std::vector<RowRanges> ranges;                 // of each process
  std::vector<std::vector<std::size_t>> counts;  // entries per range
  RETURN_IF_FAILED(Agreed(grid, [&] {
    for (const OwnedRows& its : owned) counts.emplace_back(ranges.emplace_back(its.count).Size());
    forEachRow([&](std::uint32_t row, std::size_t count) {
      const std::size_t owner = owners.Of(row);
      counts[owner][ranges[owner].Of(row - owned[owner].first)] += count;
    });
    return Status();
  }));
  RETURN_IF_FAILED(ExchangeLists(grid, counts));

  std::vector<std::size_t> next;
  RETURN_IF_FAILED(Agreed(grid, [&] {
    mine.edges = {0};
    for (std::size_t range = 0; range < mine.ranges.Size(); ++range) {
      std::size_t end = mine.edges.back();
      for (const std::vector<std::size_t>& its : counts) end += its[range];
      mine.edges.push_back(end);
    }
    next = mine.edges;
    CheckInterruption(next.back() * sizeof(Entry));
    mine.all = MakeArray<Entry>(next.back());
    return Status();
  }));
  return SendEntriesToOwners(grid, lists, owners, [&, all = mine.all.get()](const Entry& entry) {
    const std::uint32_t row = entry.row - first;
    all[next[mine.ranges.Of(row)]++] = {row, entry.column, entry.value};
  });
}

}  // namespace zolt
