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
    processes = static_cast<std::size_t>(grid.Size());
    rank = static_cast<std::size_t>(grid.Rank());
    Sizes sent, received;
    RETURN_IF_FAILED(Agreed(grid, [&] {
      for (std::size_t i = 0; i < items; ++i) owners.push_back(static_cast<std::uint32_t>(i % processes));
      received = sent = CountWanted(lists);
      return Status();
    }));
    RETURN_IF_FAILED(ExchangeLists(grid, received));
    Lists mail;  // its room serves all turns
    RETURN_IF_FAILED(Agreed(grid, [&] { return MakeRoom(sent, received, lists, mail); }));
    std::vector<Communicator::Bytes> out(processes);
    std::vector<Communicator::Room> in(processes);
    for (std::size_t turn = 0; turn < kTurns; ++turn) {
      RETURN_IF_FAILED(Agreed(grid, [&] {
        std::vector<Entry*> next(processes);
        for (std::size_t i = 0; i < processes; ++i) {
          const std::span<Entry> come = all.subspan(PlaceOf(i, turn, received), received[i][turn]);
          next[i] = i == rank ? come.data() : mail[i].data();
          if (i == rank) continue;
          in[i] = std::as_writable_bytes(come);
          out[i] = std::as_bytes(std::span(mail[i]).first(sent[i][turn]));
        }
        for (std::vector<Entry>& list : ListsOf(turn, lists)) {
          ForWanted(std::exchange(list, {}), [&](std::size_t process, std::span<const Entry> rest) {
            next[process] = std::ranges::copy(rest, next[process]).out;
          });
        }
        return Status();
      }));
      grid.AllToAll(out, in);
    }
    return {};
  }
  std::span<const Entry> All() const { return all; }

  // Where the items of this process come.
  void FindPlaces() {
    begins.assign(owners.size() + 1, 0);
    for (const Entry& entry : all) ++begins[entry.item + 1];
    for (std::size_t item = 0; item < owners.size(); ++item) {
      begins[item + 1] = begins[item] + (owners[item] == rank ? begins[item + 1] : 0);
    }
    AskForRoom(places, begins.back());
    places.reserve(begins.back());
    UseHugePages(places.data(), places.capacity() * sizeof places[0]);
    places.resize(begins.back());
    std::vector<std::uint32_t> next = begins;
    constexpr std::size_t kAtOnce = 1024;
    for (std::size_t begin = 0; begin < all.size(); begin += kAtOnce) {
      std::uint32_t mine[kAtOnce];
      std::size_t count = 0;
      for (std::size_t i = begin; i < std::min(begin + kAtOnce, all.size()); ++i) {  // without branches
        mine[count] = static_cast<std::uint32_t>(i);
        count += owners[all[i].item] == rank;
      }
      for (const std::uint32_t i : std::span(mine, count)) places[next[all[i].item]++] = i;
    }
  }
  std::span<const std::uint32_t> PlacesOf(std::size_t item) const {
    return std::span(places).subspan(begins[item], begins[item + 1] - begins[item]);
  }

 private:
  static constexpr std::size_t kTurns = 8;              // so that little is under way at a time
  using Sizes = std::vector<std::vector<std::size_t>>;  // by processes and turns

  static std::span<std::vector<Entry>> ListsOf(std::size_t turn, Lists& lists) {
    const std::size_t begin = lists.size() * turn / kTurns;
    return std::span(lists).subspan(begin, lists.size() * (turn + 1) / kTurns - begin);
  }

  // Baskets lie in the order of their senders: that is the order in which their weights are added up.
  static std::size_t PlaceOf(std::size_t sender, std::size_t turn, const Sizes& received) {
    std::size_t place = 0;
    for (std::size_t i = 0; i < sender * kTurns + turn; ++i) place += received[i / kTurns][i % kTurns];
    return place;
  }

  Sizes CountWanted(Lists& lists) {
    Sizes sizes(processes, std::vector<std::size_t>(kTurns));
    for (std::size_t turn = 0; turn < kTurns; ++turn) {
      for (const std::vector<Entry>& list : ListsOf(turn, lists)) {
        ForWanted(list, [&](std::size_t process, auto rest) { sizes[process][turn] += rest.size(); });
      }
    }
    return sizes;
  }

  Status MakeRoom(const Sizes& sent, const Sizes& received, const Lists& lists, Lists& mail) {
    std::size_t own = 0;
    for (const std::vector<Entry>& list : lists) own += list.size();
    const std::size_t count = PlaceOf(processes, 0, received);
    if (count >= std::numeric_limits<std::uint32_t>::max()) return ZOLT_E_NO_MEMORY;
    // So much wouldn't find room in the small pieces that the rows of this process have left.
    constexpr std::size_t kMany = std::size_t{1} << 20;
    if (count >= kMany && count > 2 * own) GiveBackMemory();
    CheckInterruption(count * sizeof(Entry));
    room = std::make_unique_for_overwrite<Entry[]>(count);
    UseHugePages(room.get(), count * sizeof(Entry));
    all = {room.get(), count};
    mail.resize(processes);
    for (std::size_t i = 0; i < processes; ++i) {
      const std::size_t most = i == rank ? 0 : std::ranges::max(sent[i]);
      AskForRoom(mail[i], most);
      mail[i].resize(most);
    }
    return {};
  }

  // Calls use(process, rest) for what each process wants of each basket. Nobody can foresee where baskets end
  // and whose their items are, so that is found out without branches.
  template <typename Use>
  void ForWanted(std::span<const Entry> entries, Use use) {
    if (processes == 1) return use(0, entries);
    AskForRoom(wanted, entries.size() + 1);
    wanted.resize(std::max(wanted.size(), entries.size() + 1));
    AskForRoom(ends, wanted.size());
    ends.resize(wanted.size());
    std::vector<std::size_t> served(processes);  // the last basket of each, from 1 on
    std::size_t count = 0;
    for (std::size_t i = 0, basket = 1; i < entries.size(); basket += entries[i++].isLast) {
      wanted[count] = {i, basket};
      count += std::exchange(served[owners[entries[i].item]], basket) != basket;
      ends[basket] = i + 1;
    }
    for (const auto [begin, basket] : std::span(wanted).first(count)) {
      use(owners[entries[begin].item], entries.subspan(begin, ends[basket] - begin));
    }
  }

  struct Wanted {
    std::size_t begin, basket;
  };
  std::vector<Wanted> wanted;     // of one list
  std::vector<std::size_t> ends;  // of its baskets
  std::size_t processes = 1, rank = 0;
  std::vector<std::uint32_t> owners;  // of the items
  std::unique_ptr<Entry[]> room;
  std::span<Entry> all;
  std::vector<std::uint32_t> begins, places;
};

}  // namespace zolt
