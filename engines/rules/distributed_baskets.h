// The frequent items of baskets, one basket after the other, distributed for a search. Item i belongs to
// process i % processes, which has of each basket the part from the first of its own items on: its search
// needs no more.
//
// Large arrays are allocated as areas, from memory that reading the baskets has left in the allocator's
// cache.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <limits>
#include <span>
#include <utility>
#include <vector>

#include "runtime/process/agree.h"
#include "runtime/process/machine_memory.h"
#include "runtime/process/memory_cache.h"
#include "sparse/move_records.h"
#include "sparse/sparse_matrix.h"
#include "tables/memory.h"

namespace zolt {

// An Entry has an `item`, and `isLast` marks the end of a basket.
template <typename Entry>
class DistributedBaskets {
 public:
  // Collects the baskets of this process. `write(thread, row, to)` writes at most one entry for each of a
  // row's, and returns their end. Not collective.
  template <typename Value, typename Write>
  Status Collect(const Communicator& grid, ThreadPool& pool, const SparseMatrix<Value>& matrix, Write write) {
    processes = static_cast<std::size_t>(grid.Size());
    rank = static_cast<std::size_t>(grid.Rank());
    const std::vector<std::uint32_t> rows = matrix.Cut();
    Entry* const first = Allocate<Entry>(entriesMemory, matrix.Entries()).data();
    std::vector<std::span<const Entry>> chunks(rows.size() - 1);
    std::atomic<std::size_t> next = 0;
    std::atomic<std::int64_t> filled = 0;
    RETURN_IF_FAILED(pool.Run(std::min(chunks.size(), pool.Size()), [&](PoolThread& thread) {
      for (std::size_t i; (i = next++) < chunks.size() && !thread.MustStop();) {
        Entry *const begin = first + matrix.BeginOf(rows[i]), *end = begin;
        std::int64_t count = 0;
        for (std::uint32_t row = rows[i]; row < rows[i + 1]; ++row) {
          const Entry* const previousEnd = std::exchange(end, write(thread, matrix[row], end));
          if (end == previousEnd) continue;
          end[-1].isLast = true;
          ++count;
        }
        chunks[i] = {begin, end};
        filled += count;
      }
      return Status();
    }));
    for (const std::span<const Entry> chunk : chunks) {  // close the gaps that omitted entries have left
      if (chunk.data() != first + cuts.back()) std::ranges::copy(chunk, first + cuts.back());
      cuts.push_back(cuts.back() + chunk.size());
    }
    all = mine = {first, cuts.back()};
    baskets = filled;
    return {};
  }

  // Sends each process the parts of the baskets that it needs. Collective.
  Status Distribute(Communicator& grid, std::size_t items) {
    const std::int64_t entries = grid.Sum(std::ssize(mine));
    meanLength = static_cast<double>(entries) / std::max(static_cast<double>(grid.Sum(baskets)), 1.0);
    if (processes == 1 && std::cmp_greater(entries, kMostEntries)) return ZOLT_E_NO_MEMORY;
    Sizes sent, received;
    RETURN_IF_FAILED(Agreed(grid, [&] {
      for (std::size_t i = 0; i < items; ++i) owners.push_back(static_cast<std::uint32_t>(i % processes));
      if (processes > 1) received = sent = CountEntriesToSend();
      return Status();
    }));
    return processes == 1 ? Status() : Exchange(grid, sent, received);
  }
  std::span<const Entry> All() const { return all; }

  // Builds the index from items to entries. `most[items[i]]` is an upper bound for the number of entries of
  // item i.
  void FindPlaces(std::span<const std::uint32_t> items, std::span<const double> most) {
    std::size_t count = 0;
    for (std::size_t i = 0; i < items.size(); ++i) {
      begins.push_back(count);
      if (owners[i] == rank) count += static_cast<std::size_t>(most[items[i]]);
    }
    ends = begins;
    places = Allocate<std::uint32_t>(placesMemory, count);
    constexpr std::size_t kAtOnce = 1024;
    for (std::size_t begin = 0; begin < all.size(); begin += kAtOnce) {
      std::uint32_t its[kAtOnce];
      count = 0;
      for (std::size_t i = begin; i < std::min(begin + kAtOnce, all.size()); ++i) {  // without branches
        its[count] = static_cast<std::uint32_t>(i);
        count += owners[all[i].item] == rank;
      }
      for (const std::uint32_t i : std::span(its, count)) places[ends[all[i].item]++] = i;
    }
  }
  std::span<const std::uint32_t> PlacesOf(std::size_t item) const {
    return places.subspan(begins[item], ends[item] - begins[item]);
  }

  double meanLength = 0;  // of the baskets of all processes that have an entry

 private:
  static constexpr std::size_t kTurns = 8;   // so that little is in transit at a time
  static constexpr double kLongBaskets = 6;  // entries for each process
  static constexpr std::size_t kMostEntries = std::numeric_limits<std::uint32_t>::max() - 1;
  using Sizes = std::vector<std::vector<std::size_t>>;  // by processes and turns

  // If this takes fresh memory although the allocator has cached memory in areas that are too small, these
  // are returned to the system. In a grid, where memory is short, so is whatever else reading has left.
  template <typename Record>
  std::span<Record> Allocate(RowMemory& memory, std::size_t count) const {
    constexpr std::size_t kMany = std::size_t{1} << 20;
    const std::size_t bytes = count * sizeof(Record);
    CheckInterruption(bytes);
    const double cachedBefore = CachedMemory();
    memory = RowMemory(bytes);
    const bool isFresh = count >= kMany && CachedMemory() >= cachedBefore;
    if (isFresh && (processes > 1 || cachedBefore >= static_cast<double>(bytes))) ReleaseCachedMemory();
    return {reinterpret_cast<Record*>(memory.data()), count};
  }

  Status Exchange(Communicator& grid, const Sizes& sent, Sizes& received) {
    RETURN_IF_FAILED(ExchangeLists(grid, received));
    const RowMemory ofMine = entriesMemory;  // until it has been sent
    RowMemory sendBuffer;                    // reused by all turns
    RETURN_IF_FAILED(Agreed(grid, [&] { return MakeRoom(sent, received, sendBuffer); }));
    std::vector<Communicator::Bytes> out(processes);
    std::vector<Communicator::Room> in(processes);
    for (std::size_t turn = 0; turn < kTurns; ++turn) {
      RETURN_IF_FAILED(Agreed(grid, [&] {
        std::vector<std::span<Entry>> messages(processes);
        Entry* next = reinterpret_cast<Entry*>(sendBuffer.data());
        for (std::size_t i = 0; i < processes; ++i) {
          messages[i] = all.subspan(PlaceOf(i, turn, received), received[i][turn]);
          if (i == rank) continue;
          in[i] = std::as_writable_bytes(messages[i]);
          messages[i] = {std::exchange(next, next + sent[i][turn]), sent[i][turn]};
          out[i] = std::as_bytes(messages[i]);
        }
        Write(turn, messages);
        return Status();
      }));
      grid.AllToAll(out, in);
    }
    return {};
  }

  // Baskets are ordered by sender, because their weights are summed in this order.
  static std::size_t PlaceOf(std::size_t sender, std::size_t turn, const Sizes& received) {
    std::size_t place = 0;
    for (std::size_t i = 0; i < sender * kTurns + turn; ++i) place += received[i / kTurns][i % kTurns];
    return place;
  }

  Sizes CountEntriesToSend() const {
    Sizes sizes(processes);
    for (std::size_t turn = 0; turn < kTurns; ++turn) {
      std::vector<std::size_t> counts(processes);
      ForEachRangeToSend(turn, [its = counts.data()](std::size_t process, std::size_t, std::size_t size) {
        its[process] += size;
      });
      for (std::size_t i = 0; i < processes; ++i) sizes[i].push_back(counts[i]);
    }
    return sizes;
  }

  Status MakeRoom(const Sizes& sent, const Sizes& received, RowMemory& sendBuffer) {
    const std::size_t count = PlaceOf(processes, 0, received);
    if (count > kMostEntries) return ZOLT_E_NO_MEMORY;
    all = Allocate<Entry>(entriesMemory, count);
    std::size_t most = 0;
    for (std::size_t i = 0; i < processes; ++i) most += i == rank ? 0 : std::ranges::max(sent[i]);
    Allocate<Entry>(sendBuffer, most);
    return {};
  }

  // Fills messages from their ends. Sizes are unpredictable, so most ranges are copied with a fixed width.
  // This includes some entries before the range, which the next copy overwrites.
  void Write(std::size_t turn, std::span<std::span<Entry>> messages) const {
    constexpr std::size_t kWide = 32 / sizeof(Entry);
    ForEachRangeToSend(
        turn, [messages, own = mine.data()](std::size_t process, std::size_t begin, std::size_t size) {
          const std::span<Entry> unused = messages[process];
          messages[process] = unused.first(unused.size() - size);
          if (size <= kWide && std::min(begin, unused.size()) >= kWide) {
            std::memcpy(unused.last(kWide).data(), own + begin + size - kWide, kWide * sizeof(Entry));
          } else {
            std::copy_n(own + begin, size, unused.last(size).data());
          }
        });
  }

  // Calls use(process, place, size) for the entries of a turn, the last one first. The owner of an entry's
  // item needs the entry and the rest of its basket, unless these have been sent already. Long baskets are
  // sent whole to all processes, which would need nearly all of them anyway.
  template <typename Use>
  void ForEachRangeToSend(std::size_t turn, Use use) const {
    constexpr std::size_t kAtOnce = 256;
    std::vector<std::size_t> sentFrom(processes, mine.size());  // first entry sent to each process
    std::size_t* const sentFromOf = sentFrom.data();
    const std::size_t first = cuts[(cuts.size() - 1) * turn / kTurns];
    const std::size_t end = cuts[(cuts.size() - 1) * (turn + 1) / kTurns];
    if (meanLength >= kLongBaskets * static_cast<double>(processes)) {
      for (std::size_t i = 0; i < processes && first < end; ++i) use(i, first, end - first);
      return;
    }
    for (std::size_t at = end, left = 0; at > first;) {
      const std::size_t count = std::min(at - first, kAtOnce);
      std::uint32_t ownersOfEntries[kAtOnce];
      std::size_t rests[kAtOnce];  // of their baskets; in a loop of its own without branches
      for (std::size_t i = 0; i < count; ++i) {
        const Entry& entry = mine[at - 1 - i];
        ownersOfEntries[i] = owners[entry.item];
        rests[i] = left = left * !entry.isLast + 1;
      }
      for (std::size_t i = 0; i < count; ++i) {
        const std::size_t owner = ownersOfEntries[i], rest = rests[i], toNext = sentFromOf[owner] - --at;
        sentFromOf[owner] = at;
        use(owner, at, toNext < rest ? toNext : rest);
      }
    }
  }

  std::size_t processes = 1, rank = 0;
  std::vector<std::uint32_t> owners;  // of the items
  RowMemory entriesMemory, placesMemory;
  std::span<Entry> mine;             // before they are distributed
  std::int64_t baskets = 0;          // in `mine`
  std::vector<std::size_t> cuts{0};  // chunk boundaries in `mine`
  std::span<Entry> all;
  std::span<std::uint32_t> places;
  std::vector<std::size_t> begins, ends;  // in `places`, by item
};

}  // namespace zolt
