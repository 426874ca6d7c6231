// Exchanges the values of item pairs between processes: each pair is sent to the process of the later item.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <span>
#include <vector>

#include "engines/recommender/ratings.h"
#include "sparse/move_records.h"

namespace zolt {

// Items are grouped in strips of LocalItems::kInARow. The values of a strip with a later item form a record:
// the strip's first item, a word with the later item's position in its strip and a bit for each value, then
// the values.
class PairExchange {
 public:
  static constexpr std::size_t kItems = LocalItems::kInARow;

  // Processes `together` later items at a time, with the same number of strips for each process.
  PairExchange(const TaskGroup& itsTaskGroup, std::size_t together, std::size_t wordsOfValue)
      : taskGroup(itsTaskGroup),
        size(static_cast<std::size_t>(taskGroup.Size())),
        strips(together / kItems),
        width(wordsOfValue),
        lists(taskGroup.Threads().Size(), std::vector<Words>(strips)) {}

  void Begin(std::size_t item) { first = item; }
  std::size_t First() const { return first; }
  std::size_t End() const { return first + strips * kItems; }

  void Add(const PoolThread& thread, std::uint32_t earlier, std::size_t later, std::uint32_t lanes,
           std::span<const std::uint32_t> values) {
    Words& words = lists[thread.Index()][(later - first) / kItems];
    words.push_back(earlier);
    words.push_back(static_cast<std::uint32_t>(later % kItems << kItems) | lanes);
    words.insert(words.end(), values.begin(), values.end());
  }

  // A message starts with the offsets of the records for each strip, then the end. Must be called within a
  // step of the task group.
  Status Exchange() {
    messages.resize(size);
    for (Words& message : messages)
      message.assign(strips / size + 1, static_cast<std::uint32_t>(strips / size + 1));
    for (std::size_t strip = 0; strip < strips; ++strip) {
      Words& message = messages[strip % size];
      for (std::vector<Words>& its : lists) {
        CheckCapacity(message, message.size() + its[strip].size());
        message.insert(message.end(), its[strip].begin(), its[strip].end());
        its[strip].clear();
      }
      message[strip / size + 1] = static_cast<std::uint32_t>(message.size());
    }
    RETURN_IF_FAILED(taskGroup.Agree());
    return ExchangeLists(*taskGroup.Grid(), messages);
  }

  // After Exchange, calls use(item, lane, words) for all values of an earlier item with the lane-th item from
  // `later` on, which must be the start of a strip of this process.
  template <typename Use>
  void ForEach(std::size_t later, Use use) const {
    const std::size_t place = (later - first) / kItems / size;
    for (const Words& message : messages) {
      for (const std::uint32_t* word = message.data() + message[place];
           word != message.data() + message[place + 1];) {
        const std::size_t earlier = *word++, lane = *word >> kItems;
        for (std::uint32_t lanes = *word++ % (1u << kItems); lanes > 0; lanes &= lanes - 1, word += width) {
          use(earlier + static_cast<std::size_t>(std::countr_zero(lanes)), lane, word);
        }
      }
    }
  }

 private:
  using Words = AreaVector<std::uint32_t>;

  const TaskGroup& taskGroup;
  const std::size_t size, strips, width;
  std::size_t first = 0;                  // item
  std::vector<std::vector<Words>> lists;  // by thread and strip, before they are sent
  std::vector<Words> messages;            // to each process, then from each
};

}  // namespace zolt
