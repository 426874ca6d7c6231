// How processes look for what is frequent: each looks for what begins with some of the items, and has as much
// of the baskets as that takes.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <limits>
#include <memory>
#include <numeric>
#include <span>
#include <type_traits>
#include <utility>
#include <vector>

#include "engines/rules/baskets.h"
#include "groups/move_records.h"
#include "runtime/process/agree.h"

namespace zolt {

// A frequent set or sequence on its way into a tree. Behind it come those that begin with it.
struct Found {
  std::uint32_t size, item, count;
};

// What is found below the single items that a process looks at, one after the other.
struct Findings {
  std::vector<Found> sets;
  std::vector<Weights> weights;  // one a set, or none at all
};

// Adds to any number of lists. Each may be too small to ask for its room, and what a large one was admitted
// to take is filled long after that. So this asks again and again, as long as there comes more.
class GrowingLists {
 public:
  template <typename Record>
  void Add(std::vector<Record>& list, const std::type_identity_t<Record>& record) {
    constexpr std::size_t kWorthAsking = std::size_t{4} << 20;
    AskForRoom(list, list.size() + 1);
    list.push_back(record);
    written += sizeof record;
    if (written >= kWorthAsking) [[unlikely]]
      CheckInterruption(std::exchange(written, 0));
  }

 private:
  std::size_t written = 0;  // bytes, since it last asked
};

std::uint32_t LeastCount(double wanted);

// All processes get what was found below all items. Item i was looked at by the process i % processes.
Status ShareFindings(Communicator& grid, std::vector<Findings>& found);

// The frequent items of baskets, one basket behind the other. An Entry has an `item` and tells whether it
// `isLast` in its basket.
//
// Each process has of all baskets what stands there from the first of its items on: that is all that its
// search goes through.
template <typename Entry>
class DealtBaskets {
 public:
  using Lists = std::vector<std::vector<Entry>>;

  // From the baskets of this process, each of which is in one list. Collective.
  Status Deal(Communicator& grid, Lists lists, std::size_t items) {
    constexpr std::size_t kTurns = 16;  // so that little is under way at a time
    const auto processes = static_cast<std::size_t>(grid.Size());
    rank = grid.Rank();
    std::vector<std::vector<std::size_t>> sizes(processes);
    RETURN_IF_FAILED(Agreed(grid, [&] {
      for (std::size_t i = 0; i < items; ++i) owners.push_back(static_cast<int>(i % processes));
      for (std::size_t i = 0; const std::size_t size : CountWanted(lists, processes)) sizes[i++] = {size};
      return Status();
    }));
    RETURN_IF_FAILED(ExchangeLists(grid, sizes));
    std::vector<std::size_t> next{0};  // by the senders
    RETURN_IF_FAILED(Agreed(grid, [&]() -> Status {
      for (const std::vector<std::size_t>& size : sizes) next.push_back(next.back() + size.front());
      if (next.back() >= std::numeric_limits<std::uint32_t>::max()) return ZOLT_E_NO_MEMORY;
      CheckInterruption(next.back() * sizeof(Entry));
      room = std::make_unique_for_overwrite<Entry[]>(next.back());
      all = {room.get(), next.back()};
      return {};
    }));
    for (std::size_t turn = 0; turn < kTurns; ++turn) {
      const std::size_t begin = lists.size() * turn / kTurns, end = lists.size() * (turn + 1) / kTurns;
      Lists mail(std::move_iterator(lists.data() + begin), std::move_iterator(lists.data() + end));
      if (processes > 1) {
        RETURN_IF_FAILED(Agreed(grid, [&] { return mail = CopyWanted(mail, processes), Status(); }));
        RETURN_IF_FAILED(ExchangeLists(grid, mail));
      }
      for (std::size_t i = 0; i < mail.size(); ++i) {
        std::size_t& place = next[i % processes];
        std::ranges::copy(mail[i], all.data() + std::exchange(place, place + mail[i].size()));
      }
    }
    return {};
  }
  std::span<const Entry> All() const { return all; }

  // Where the items of this process come.
  void FindPlaces() {
    begins.assign(owners.size() + 1, 0);
    for (const Entry& entry : all) begins[entry.item + 1] += owners[entry.item] == rank;
    std::partial_sum(begins.begin(), begins.end(), begins.begin());
    AskForRoom(places, begins.back());
    places.resize(begins.back());
    std::vector<std::uint32_t> next = begins;
    for (std::uint32_t i = 0; i < all.size(); ++i) {
      if (owners[all[i].item] == rank) places[next[all[i].item]++] = i;
    }
  }
  std::span<const std::uint32_t> PlacesOf(std::size_t item) const {
    return std::span(places).subspan(begins[item], begins[item + 1] - begins[item]);
  }

 private:
  // By each process.
  std::vector<std::size_t> CountWanted(const Lists& lists, std::size_t processes) const {
    std::vector<std::size_t> sizes(processes);
    for (const std::vector<Entry>& list : lists) {
      ForWanted(list, processes, [&](std::size_t process, auto rest) { sizes[process] += rest.size(); });
    }
    return sizes;
  }
  Lists CopyWanted(const Lists& lists, std::size_t processes) const {
    Lists out(processes);
    for (const std::vector<Entry>& list : lists) {
      for (std::vector<Entry>& its : out) AskForRoom(its, its.size() + list.size());
      ForWanted(list, processes, [&](std::size_t process, auto rest) {
        for (const Entry& entry : rest) out[process].push_back(entry);
      });
    }
    return out;
  }
  template <typename Use>
  void ForWanted(std::span<const Entry> entries, std::size_t processes, Use use) const {
    if (processes == 1) return use(0, entries);
    std::vector<std::size_t> served(processes);  // up to where
    for (std::size_t i = 0, end = 0; i < entries.size(); ++i) {
      if (i == end) {
        while (!entries[end++].isLast) continue;
      }
      const auto process = static_cast<std::size_t>(owners[entries[i].item]);
      if (std::exchange(served[process], end) != end) use(process, entries.subspan(i, end - i));
    }
  }

  std::vector<int> owners;  // of the items
  int rank = 0;
  std::unique_ptr<Entry[]> room;
  std::span<Entry> all;
  std::vector<std::uint32_t> begins, places;
};

}  // namespace zolt
