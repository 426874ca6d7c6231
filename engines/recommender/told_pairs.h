// What a process of a grid has found about pairs of items, for the processes of the later ones.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <span>
#include <vector>

#include "engines/recommender/ratings.h"
#include "groups/move_records.h"

namespace zolt {

// Items go in strips: as many in a row as are dealt together. What a strip has in common with a later item is
// told at once: its first item, then the place of the later one in its strip with a bit for each pair that
// has a value, then the words of these values.
class ToldPairs {
 public:
  static constexpr std::size_t kItems = OwnItems::kInARow;

  // Of so many later items at a time, of which each process has as many strips as the others.
  ToldPairs(const Team& itsTeam, std::size_t together, std::size_t wordsOfValue)
      : team(itsTeam),
        size(static_cast<std::size_t>(team.Size())),
        strips(together / kItems),
        width(wordsOfValue),
        lists(team.Workers().Size(), std::vector<Words>(strips)) {}

  void Begin(std::size_t item) { first = item; }
  std::size_t First() const { return first; }
  std::size_t End() const { return first + strips * kItems; }

  void Add(const Worker& worker, std::uint32_t earlier, std::size_t later, std::uint32_t lanes,
           std::span<const std::uint32_t> values) {
    Words& words = lists[worker.Index()][(later - first) / kItems];
    words.push_back(earlier);
    words.push_back(static_cast<std::uint32_t>(later % kItems << kItems) | lanes);
    words.insert(words.end(), values.begin(), values.end());
  }

  // A letter begins with where what it tells of each strip begins, then its end. Within a step of the team.
  Status Exchange() {
    letters.resize(size);
    for (Words& letter : letters)
      letter.assign(strips / size + 1, static_cast<std::uint32_t>(strips / size + 1));
    for (std::size_t strip = 0; strip < strips; ++strip) {
      Words& letter = letters[strip % size];
      for (std::vector<Words>& its : lists) {
        AskForRoom(letter, letter.size() + its[strip].size());
        letter.insert(letter.end(), its[strip].begin(), its[strip].end());
        its[strip].clear();
      }
      letter[strip / size + 1] = static_cast<std::uint32_t>(letter.size());
    }
    RETURN_IF_FAILED(team.Agree());
    return ExchangeLists(*team.Grid(), letters);
  }

  // Then calls use(item, lane, words) for what all have told of an earlier item and the lane-th one from
  // `later` on, which begins a strip of this process.
  template <typename Use>
  void ForEach(std::size_t later, Use use) const {
    const std::size_t place = (later - first) / kItems / size;
    for (const Words& letter : letters) {
      for (const std::uint32_t* word = letter.data() + letter[place];
           word != letter.data() + letter[place + 1];) {
        const std::size_t earlier = *word++, lane = *word >> kItems;
        for (std::uint32_t lanes = *word++ % (1u << kItems); lanes > 0; lanes &= lanes - 1, word += width) {
          use(earlier + static_cast<std::size_t>(std::countr_zero(lanes)), lane, word);
        }
      }
    }
  }

 private:
  using Words = AreaVector<std::uint32_t>;

  const Team& team;
  const std::size_t size, strips, width;
  std::size_t first = 0;                  // item
  std::vector<std::vector<Words>> lists;  // by worker and strip, until they are sent
  std::vector<Words> letters;             // to each process, then from each
};

}  // namespace zolt
