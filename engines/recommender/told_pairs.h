// What a process of a grid has found about pairs of items, for the processes of the later ones.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

#include "engines/recommender/ratings.h"
#include "groups/move_records.h"
#include "runtime/util/free_room.h"

namespace zolt {

// Items go in strips: as many in a row as are dealt together. What two strips have in common is told at once:
// the number of the earlier one, a bit for each pair that has a value, then these values.
template <typename Value>
class ToldPairs {
 public:
  static constexpr std::size_t kItems = OwnItems::kInARow;
  static_assert(kItems * kItems == 64);

  // Of later items from `begin` to below `end`, which begin a strip and end one, or are all.
  ToldPairs(const Team& itsTeam, std::size_t begin, std::size_t end)
      : team(itsTeam),
        first(begin / kItems),
        lists(team.Workers().Size(), std::vector<Words>((end + kItems - 1) / kItems - first)) {}

  // Bit i is that of the i / kItems-th later item and the i % kItems-th earlier one, whose value is
  // values[i].
  void Add(const Worker& worker, std::size_t earlier, std::size_t later, std::uint64_t pairs,
           const Value* values) {
    Words& words = lists[worker.Index()][later - first];
    words.push_back(static_cast<std::uint32_t>(earlier));
    words.push_back(static_cast<std::uint32_t>(pairs));
    words.push_back(static_cast<std::uint32_t>(pairs >> 32));
    std::size_t place = words.size();
    words.resize(place + static_cast<std::size_t>(std::popcount(pairs)) * kWords);
    for (; pairs > 0; pairs &= pairs - 1, place += kWords) {
      std::memcpy(&words[place], &values[std::countr_zero(pairs)], sizeof(Value));
    }
  }
  // Within a step of the team.
  Status Exchange();
  // Then calls use(item, lane, value) for what others have told of the lane-th item of a strip and earlier
  // ones. It is one of this process.
  template <typename Use>
  void ForEach(std::size_t strip, Use use) const;

 private:
  static constexpr std::size_t kWords = sizeof(Value) / sizeof(std::uint32_t);
  using Words = std::vector<std::uint32_t>;

  std::size_t SizeOf(std::size_t strip) const {
    std::size_t size = 0;
    for (const std::vector<Words>& its : lists) size += its[strip].size();
    return size;
  }

  const Team& team;
  const std::size_t first;                       // strip
  std::vector<std::vector<Words>> lists;         // by worker and strip, until they are sent
  std::vector<Words> received;                   // from each process
  std::vector<std::vector<std::size_t>> begins;  // there, of the strips of this process
};

template <typename Value>
Status ToldPairs<Value>::Exchange() {
  const auto size = static_cast<std::size_t>(team.Size());
  const std::size_t strips = lists[0].size();
  received.resize(size);
  std::vector<std::size_t> words(size);
  for (std::size_t i = 0; i < strips; ++i) {  // how much there is of each comes first
    const std::size_t owner = (first + i) % size;
    received[owner].push_back(static_cast<std::uint32_t>(SizeOf(i)));
    words[owner] += 1 + SizeOf(i);
  }
  for (std::size_t i = 0; i < size; ++i) {
    AskForRoom(received[i], words[i]);
    received[i].reserve(words[i]);
  }
  for (std::size_t i = 0; i < strips; ++i) {
    Words& all = received[(first + i) % size];
    for (std::vector<Words>& its : lists) {
      all.insert(all.end(), its[i].begin(), its[i].end());
      FreeRoom(its[i]);
    }
  }
  RETURN_IF_FAILED(team.Agree());
  RETURN_IF_FAILED(ExchangeLists(*team.Grid(), received));
  std::size_t own = 0;
  for (std::size_t i = 0; i < strips; ++i) own += std::cmp_equal((first + i) % size, team.Rank());
  for (const Words& its : received) {
    std::vector<std::size_t>& ofStrips = begins.emplace_back(1, own);
    for (std::size_t i = 0; i < own; ++i) ofStrips.push_back(ofStrips.back() + its[i]);
  }
  return {};
}

template <typename Value>
template <typename Use>
void ToldPairs<Value>::ForEach(std::size_t strip, Use use) const {
  const auto size = static_cast<std::size_t>(team.Size());
  const std::size_t place = (strip - first) / size;  // among those of this process
  for (std::size_t from = 0; from < size; ++from) {
    const std::uint32_t* word = received[from].data() + begins[from][place];
    const std::uint32_t* const end = received[from].data() + begins[from][place + 1];
    while (word != end) {
      const std::size_t earlier = std::size_t{word[0]} * kItems;
      std::uint64_t pairs = word[1] | std::uint64_t{word[2]} << 32;
      for (word += 3; pairs > 0; pairs &= pairs - 1, word += kWords) {
        const auto bit = static_cast<std::size_t>(std::countr_zero(pairs));
        Value value;
        std::memcpy(static_cast<void*>(&value), word, sizeof value);
        use(earlier + bit % kItems, bit / kItems, value);
      }
    }
  }
}

}  // namespace zolt
