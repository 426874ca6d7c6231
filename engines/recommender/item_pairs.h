// Statistics of pairs of items that users have rated together.
#pragma once

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <limits>
#include <memory>
#include <numeric>
#include <span>
#include <utility>
#include <vector>

#include "engines/recommender/pair_exchange.h"
#include "engines/recommender/rating_blocks.h"
#include "engines/recommender/recommender_method.h"
#include "host/api/interruption.h"
#include "runtime/process/memory_cache.h"
#include "runtime/util/free_memory.h"

namespace zolt {

// Vectors for consecutive items. Structures that contain them need explicit alignment, since compilers for
// other processors ignore it.
constexpr std::size_t kLanes = LocalItems::kInARow, kLaneBytes = 4 * kLanes;
using Lanes = float __attribute__((vector_size(kLaneBytes)));
using LaneInts = std::int32_t __attribute__((vector_size(kLaneBytes)));

// Ratings of an item by the same user.
struct RatingSums {
  double count = 0, sum = 0, squares = 0;

  RatingSums() = default;
  explicit RatingSums(double rating) : count(1), sum(rating), squares(rating * rating) {}
  void Add(double rating) {
    ++count;
    sum += rating;
    squares += rating * rating;
  }
};

// A sparse matrix of values for pairs of items. Memory grows with the number of ratings, not with the square
// of the number of items. Value() means no value.
//
// Rows are stored in strips of kLanes items. Each strip has a list of the items that have a value with any of
// its own, so the values for any kLanes consecutive items are adjacent. A single process stores each pair
// once, and lists contain no items of earlier strips. On a grid, processes store the strips of their own
// items, including a list of earlier items, which they receive from the processes that have computed these
// pairs.
template <typename Value>
class ItemPairs {
 public:
  ItemPairs() = default;
  ItemPairs(const ItemPairs&) = delete;
  ItemPairs& operator=(const ItemPairs&) = delete;
  ~ItemPairs() {
    const bool areMany = strips.size() >= kManyStrips;
    FreeMemory(strips);
    FreeMemory(earlier);
    if (areMany) ReleaseCachedMemory();
  }

  // Calls `add(sums, ratings, otherRatings)` for all users who have rated both items, and sets the value to
  // `make(item, other, sums)`. Must be called within a step of the task group.
  template <typename Sums, typename Add, typename Make>
  Status Build(const TaskGroup& taskGroup, const RatingRows& known, Add add, Make make);

  // The value as seen from item `a`, which must belong to this process.
  Value operator()(std::size_t a, std::size_t b) const {
    const bool isFirst = size > 1 || a / kLanes <= b / kLanes;  // whether the pair is in the list of `a`
    const std::size_t first = isFirst ? a : b, second = isFirst ? b : a;
    Value value{};
    Read(ListOf(first / kLanes, second), second, second + 1,
         [&](std::size_t, const Row& its) { value = its[first % kLanes]; });
    return isFirst ? value : value.Reversed();
  }

  using Row = std::array<Value, kLanes>;
  // Calls use(i, row) for each of `others` that has values with the kLanes own items from `first` on, as seen
  // from these. `first` must increase from call to call with the same `ahead`, which stores positions in the
  // lists.
  template <typename Use>
  void Visit(std::size_t first, std::span<const std::uint32_t> others, std::vector<std::size_t>& ahead,
             Use use) const;

 private:
  static constexpr std::size_t kWords = sizeof(Value) / sizeof(std::uint32_t);
  static constexpr std::size_t kManyStrips = 100;  // worth releasing their memory
  static constexpr std::uint32_t kAll = (1u << kLanes) - 1;

  // For each later item a word with its position in its chunk and a bit for each lane, followed by the values
  // of these lanes. If many lanes have one, all are stored, which is much faster to read.
  struct Strip {
    std::size_t first = 0, end = 0;     // range of items in the list
    int shift = 0;                      // a chunk has 1 << shift items
    std::vector<std::uint32_t> begins;  // of the chunks, then the end
    AreaVector<std::uint32_t> words;
  };

  // Returns the list of a strip that contains an item.
  const Strip& ListOf(std::size_t strip, std::size_t item) const {
    if (size == 1) return strips[strip];
    if (item < strip * kLanes) return earlier[strip / size];
    std::size_t block = 0;
    while (item >= ends[block]) ++block;
    return strips[block * earlier.size() + strip / size];
  }

  // Prefetches data for `Read`.
  void Prefetch(std::size_t strip, std::size_t item) const {
    constexpr std::size_t kTogether = 16;
    const Strip& its = ListOf(strip, item);
    const std::size_t chunk = (item - its.first) >> its.shift;
    for (std::size_t i = its.begins[chunk]; i < its.begins[chunk + 1]; i += kTogether) {
      __builtin_prefetch(&its.words[i]);
    }
  }
  // Calls use(item, row) for the items from `begin` to `end` in a strip's list, which must be in the same
  // chunk. Returns an item before which there is no other one.
  template <typename Use>
  static std::size_t Read(const Strip& its, std::size_t begin, std::size_t end, Use use) {
    const std::size_t chunk = (begin - its.first) >> its.shift;
    const std::size_t first = its.first + (chunk << its.shift);
    const std::uint32_t* word = its.words.data() + its.begins[chunk];
    const std::uint32_t* const last = its.words.data() + its.begins[chunk + 1];
    while (word != last) {
      const std::size_t item = first + (*word >> kLanes);
      const std::uint32_t lanes = *word++ & kAll;
      if (item >= end) return item;
      Row row{};
      if (lanes == kAll) {
        std::memcpy(static_cast<void*>(&row), word, sizeof row);
        word += kLanes * kWords;
      } else {
        for (std::uint32_t left = lanes; left > 0; left &= left - 1, word += kWords) {
          std::memcpy(static_cast<void*>(&row[std::countr_zero(left)]), word, sizeof(Value));
        }
      }
      if (item >= begin) use(item, row);
    }
    return first + (std::size_t{1} << its.shift);
  }

  // Calls use(item, lanes, words) for the items from `begin` to `end` in a list, with the words of their
  // values.
  template <typename Use>
  static void ForEach(const Strip& its, std::size_t begin, std::size_t end, Use use) {
    begin = std::max(begin, its.first);
    end = std::min(end, its.end);
    for (std::size_t chunk = (begin - its.first) >> its.shift; begin < end; ++chunk) {
      const std::size_t first = its.first + (chunk << its.shift);
      if (first >= end) return;
      for (std::size_t i = its.begins[chunk]; i < its.begins[chunk + 1];) {
        const std::uint32_t word = its.words[i++], lanes = word & kAll;
        const std::size_t item = first + (word >> kLanes), count = std::popcount(lanes) * kWords;
        if (item >= begin && item < end) use(item, lanes, std::span(its.words).subspan(i, count));
        i += count;
      }
    }
  }

  class StripWriter;
  class StripBuilder;

  // Computes the pairs whose later item is in the last rating block.
  template <typename Sums, typename Add, typename Make>
  Status Find(const TaskGroup& taskGroup, const LocalItems& mine, const RatingBlocks& known, Add add,
              Make make);
  // Creates the lists of earlier items, in batches.
  Status ListEarlierItems(const TaskGroup& taskGroup, const LocalItems& mine);
  // Adds the pairs to be sent to the processes of their later items.
  Status AddPairs(ThreadPool& pool, const LocalItems& mine, PairExchange& pairs) const;
  // Stores the received pairs.
  Status StoreEarlier(ThreadPool& pool, const LocalItems& mine, const PairExchange& pairs);

  std::size_t size = 1;  // number of processes
  // A strip has a separate list for each block from its own items on.
  std::vector<std::size_t> ends;  // of the blocks
  std::vector<Strip> strips;      // by block
  std::vector<Strip> earlier;
};

template <typename Value>
template <typename Use>
void ItemPairs<Value>::Visit(std::size_t first, std::span<const std::uint32_t> others,
                             std::vector<std::size_t>& ahead, Use use) const {
  constexpr std::size_t kAhead = 16;
  const std::size_t own = first / kLanes, end = first + kLanes;
  ahead.resize(strips.size());
  std::size_t i = 0, next;
  // Others in earlier strips are found in the lists of these.
  for (; size == 1 && i < others.size() && others[i] < first; i = next) {
    const std::size_t strip = others[i] / kLanes;
    for (next = i + 1; next < others.size() && others[next] / kLanes == strip;) ++next;
    if (ahead[strip] >= end) continue;
    std::array<Row, kLanes> rows{};
    bool hasAny = false;
    ahead[strip] = Read(ListOf(strip, first), first, end, [&](std::size_t item, const Row& row) {
      rows[item - first] = row;
      hasAny = true;
    });
    if (ahead[strip] < strips.size() * kLanes) Prefetch(strip, ahead[strip]);
    for (std::size_t k = i; hasAny && k < next; ++k) {
      const std::size_t place = others[k] % kLanes;
      Row row;
      for (std::size_t lane = 0; lane < kLanes; ++lane) row[lane] = rows[lane][place].Reversed();
      use(k, row);
    }
  }
  // The rest is in the list of this strip.
  for (std::size_t k = i; k < std::min(i + kAhead, others.size()); ++k) Prefetch(own, others[k]);
  while (i < others.size()) {
    if (i + kAhead < others.size()) Prefetch(own, others[i + kAhead]);
    const Strip& its = ListOf(own, others[i]);
    const std::size_t chunk = (others[i] - its.first) >> its.shift,
                      endOfChunk = std::min(its.first + ((chunk + 1) << its.shift), its.end);
    Read(its, others[i], endOfChunk, [&](std::size_t item, const Row& row) {
      while (i < others.size() && others[i] < item) ++i;
      if (i < others.size() && others[i] == item) use(i, row);
    });
    while (i < others.size() && others[i] < endOfChunk) ++i;
  }
}

// Writes a list of ascending items from `first` to `end`.
template <typename Value>
class ItemPairs<Value>::StripWriter {
 public:
  StripWriter(std::size_t first, std::size_t end, std::size_t words) {
    constexpr std::size_t kOfChunk = 16;  // approximate number of words
    constexpr int kMostBits = 32 - kLanes;
    const std::size_t span = end - first;
    its.first = first;
    its.end = end;
    its.shift = std::clamp(static_cast<int>(std::bit_width(kOfChunk * span / (words + 1))), 3, kMostBits);
    chunks = ((span - 1) >> its.shift) + 1;
    CheckInterruption((words + chunks) * sizeof(std::uint32_t));
    its.begins.resize(chunks + 1);
    its.words.resize(words);
    word = its.words.data();
  }

  // Returns the target for the values of these lanes.
  std::uint32_t* Add(std::size_t item, std::uint32_t lanes) {
    const std::size_t offset = item - its.first, ofChunk = offset % (std::size_t{1} << its.shift);
    BeginUntil((offset >> its.shift) + 1);
    *word++ = static_cast<std::uint32_t>(ofChunk << kLanes | lanes);
    return std::exchange(word, word + static_cast<std::size_t>(std::popcount(lanes)) * kWords);
  }
  Strip Take() {
    BeginUntil(chunks + 1);
    return std::move(its);
  }

 private:
  void BeginUntil(std::size_t end) {
    while (chunk < end) its.begins[chunk++] = static_cast<std::uint32_t>(word - its.words.data());
  }

  Strip its;
  std::size_t chunks, chunk = 0;
  std::uint32_t* word;
};

// The values of a strip for the items from `begin` to `end`, while they are computed.
template <typename Value>
class ItemPairs<Value>::StripBuilder {
 public:
  StripBuilder(std::size_t itsBegin, std::size_t end)
      : begin(itsBegin),
        lanes(end - begin),
        values(lanes.size() * kLanes),
        touched(lanes.size() / kTogether + 1) {}

  void Touch(std::size_t other) { touched[(other - begin) / kTogether] = kNow; }
  // Calls use(other) for all items touched since the last call, and for some others.
  template <typename Use>
  void ForEachTouched(Use use) {
    ForEach(kNow, kBefore, use);
  }
  void Put(std::size_t other, std::size_t lane, Value value) {
    if (value == Value()) return;
    lanes[other - begin] |= static_cast<std::uint8_t>(1u << lane);
    values[(other - begin) * kLanes + lane] = value;
  }
  Strip Take(std::size_t first, std::size_t end);

 private:
  enum State : std::uint8_t { kNever, kBefore, kNow };
  static constexpr std::size_t kTogether = 32;

  template <typename Use>
  void ForEach(State least, State then, Use use) {
    for (std::size_t i = 0; i < touched.size(); ++i) {
      if (touched[i] < least) continue;
      touched[i] = then;
      const std::size_t end = std::min((i + 1) * kTogether, lanes.size());
      for (std::size_t place = i * kTogether; place < end; ++place) use(begin + place);
    }
  }

  const std::size_t begin;
  std::vector<std::uint8_t> lanes;
  std::vector<Value> values;
  std::vector<State> touched;
};

template <typename Value>
typename ItemPairs<Value>::Strip ItemPairs<Value>::StripBuilder::Take(std::size_t first, std::size_t end) {
  constexpr int kMany = 4;
  std::size_t words = 0;
  ForEach(kBefore, kBefore, [&](std::size_t item) {
    std::uint8_t& its = lanes[item - begin];
    if (its == 0) return;
    if (std::popcount(its) >= kMany) its = kAll;
    words += 1 + static_cast<std::size_t>(std::popcount(its)) * kWords;
  });
  StripWriter writer(first, end, words);
  ForEach(kBefore, kNever, [&](std::size_t item) {
    const std::size_t place = item - begin;
    if (lanes[place] == 0) return;
    std::uint32_t* word = writer.Add(item, lanes[place]);
    for (std::uint32_t left = std::exchange(lanes[place], 0); left > 0; left &= left - 1, word += kWords) {
      Value& value = values[place * kLanes + static_cast<std::size_t>(std::countr_zero(left))];
      std::memcpy(word, &value, sizeof value);
      value = Value();
    }
  });
  return writer.Take();
}

template <typename Value>
template <typename Sums, typename Add, typename Make>
Status ItemPairs<Value>::Build(const TaskGroup& taskGroup, const RatingRows& known, Add add, Make make) {
  const LocalItems mine(taskGroup, known.byUser.Columns());
  size = static_cast<std::size_t>(taskGroup.Size());
  auto blocks = std::make_unique<RatingBlocks>(taskGroup, mine, known);
  RETURN_IF_FAILED(blocks->Cut());
  while (blocks->HasNext()) {
    RETURN_IF_FAILED(blocks->Next());
    ends.push_back(blocks->End());
    strips.resize(strips.size() + mine.StripCount());
    RETURN_IF_FAILED(Find<Sums>(taskGroup, mine, *blocks, add, make));
  }
  blocks.reset();  // frees memory for the lists of earlier items
  if (!taskGroup.IsAlone() && !ends.empty()) RETURN_IF_FAILED(ListEarlierItems(taskGroup, mine));
  if (strips.size() >= kManyStrips) ReleaseCachedMemory();
  return {};
}

template <typename Value>
template <typename Sums, typename Add, typename Make>
Status ItemPairs<Value>::Find(const TaskGroup& taskGroup, const LocalItems& mine, const RatingBlocks& known,
                              Add add, Make make) {
  constexpr std::size_t kAhead = 4;
  std::atomic<std::size_t> next = 0;
  return taskGroup.Threads().Run([&](PoolThread& thread) -> Status {
    const std::size_t begin = known.Begin(), end = known.End();
    CheckInterruption((end - begin) * (sizeof(Sums) + kLanes * sizeof(Value)));
    std::vector<Sums> sums(end - begin);
    StripBuilder found(begin, end);
    const SparseMatrix<double>& byUser = known.ByUser();
    for (std::size_t strip; (strip = next++) * kLanes < mine.Size() && !thread.MustStop();) {
      const std::uint32_t first = mine.All()[strip * kLanes];
      if (first >= end) break;
      for (std::uint32_t item = first; item < std::min<std::size_t>(first + kLanes, end); ++item) {
        const auto [users, ratings] = known.OfItem(item);
        RatingSums its;
        for (std::size_t i = 0; i < users.size(); ++i) {
          if (i + 2 * kAhead < users.size()) byUser.FetchEnd(users[i + kAhead], users[i + 2 * kAhead]);
          // A user such as "guest" may have thousands of ratings for the same item.
          if (!std::isnan(ratings[i])) its.Add(ratings[i]);
          const bool isLast = i + 1 == users.size() || users[i + 1] != users[i];
          if (!isLast || its.count == 0) continue;
          const RatingSums ofItem = std::exchange(its, {});
          const auto [others, values] = byUser[users[i]];
          for (std::size_t k = others.size(); k-- > 0 && others[k] > item;) {
            if (std::isnan(values[k])) continue;
            add(sums[others[k] - begin], ofItem, RatingSums(values[k]));
            found.Touch(others[k]);
          }
        }
        found.ForEachTouched([&](std::size_t other) {
          const Value value = make(item, other, std::exchange(sums[other - begin], Sums()));
          found.Put(other, item - first, value);
          // If both items are in this strip, the pair is stored for both.
          if (other > item && other < first + kLanes) found.Put(item, other - first, value.Reversed());
        });
      }
      strips[strips.size() - mine.StripCount() + strip] =
          found.Take(std::max<std::size_t>(first, begin), end);
    }
    return {};
  });
}

template <typename Value>
Status ItemPairs<Value>::ListEarlierItems(const TaskGroup& taskGroup, const LocalItems& mine) {
  constexpr std::size_t kAtOnce = std::size_t{1} << 18;  // approximate number of words
  std::size_t words = 0;
  for (const Strip& each : strips) words += each.words.size();
  earlier.resize(mine.StripCount());
  RETURN_IF_FAILED(taskGroup.Agree());
  const std::size_t turns = taskGroup.BeginsOf(words).back() / size / kAtOnce + 1, round = size * kLanes;
  const std::size_t items = ends.back(), together = (items / turns / round + 1) * round;
  PairExchange pairs(taskGroup, together, kWords);
  for (std::size_t first = 0; first < items; first += together) {
    pairs.Begin(first);
    RETURN_IF_FAILED(AddPairs(taskGroup.Threads(), mine, pairs));
    RETURN_IF_FAILED(pairs.Exchange());
    RETURN_IF_FAILED(StoreEarlier(taskGroup.Threads(), mine, pairs));
  }
  return {};
}

template <typename Value>
Status ItemPairs<Value>::AddPairs(ThreadPool& pool, const LocalItems& mine, PairExchange& pairs) const {
  std::atomic<std::size_t> next = 0;
  return pool.Run([&](PoolThread& thread) {
    for (std::size_t strip; (strip = next++) < mine.StripCount();) {
      const std::uint32_t first = mine.All()[strip * kLanes];
      const auto add = [&](std::size_t item, std::uint32_t lanes, std::span<const std::uint32_t> words) {
        pairs.Add(thread, first, item, lanes, words);
      };
      for (std::size_t i = strip; i < strips.size(); i += mine.StripCount()) {
        ForEach(strips[i], std::max(pairs.First(), first + kLanes), pairs.End(), add);
      }
    }
    return Status();
  });
}

template <typename Value>
Status ItemPairs<Value>::StoreEarlier(ThreadPool& pool, const LocalItems& mine, const PairExchange& pairs) {
  const std::size_t end = std::min(pairs.End() / kLanes / size, mine.StripCount());
  std::atomic<std::size_t> next = pairs.First() / kLanes / size;
  return pool.Run(std::clamp<std::size_t>(end - next, 1, pool.Size()), [&](PoolThread&) {
    CheckInterruption(pairs.End() * kLanes * sizeof(Value));
    StripBuilder found(0, pairs.End());
    for (std::size_t strip; (strip = next++) < end;) {
      const std::uint32_t first = mine.All()[strip * kLanes];
      if (first == 0) continue;
      pairs.ForEach(first, [&](std::size_t item, std::size_t lane, const std::uint32_t* words) {
        Value value;
        std::memcpy(static_cast<void*>(&value), words, sizeof value);
        found.Touch(item);
        found.Put(item, lane, value.Reversed());
      });
      earlier[strip] = found.Take(0, first);
    }
    return Status();
  });
}

// A rating of a user, with the index of its item's row of pair values.
struct RatedItem {
  std::uint32_t place;
  float value;
};

// Approximate predictions (see ApproximateRatings) for methods based on pairs of items: processes a few items
// for all users, so that their pair values stay in the cache. Each thread has its own copy of `original`:
//
//   // Returns the value of a user's i-th rating, or missing to ignore it.
//   double ValueOf(const Profile& user, std::size_t i) const;
//   // Selects the kLanes items from `first` on.
//   void SelectItems(std::size_t first, std::span<const std::uint32_t> others);
//   // Writes the predictions for these items.
//   void Predict(const Profile& user, std::span<const RatedItem> ratedItems, float* predicted);
template <typename Predictor>
Status ApproximateByPairs(ThreadPool& pool, const Ratings& ratings, std::span<const Profile> users,
                          const LocalItems& mine, const Predictor& original,
                          ApproximateRatings& approximate) {
  constexpr double kTooLarge = 1e20;  // for single precision
  if (ratings.largest >= kTooLarge) {
    std::ranges::fill(approximate.ratings, std::numeric_limits<float>::quiet_NaN());
    std::ranges::fill(approximate.errors, 0);
    return {};
  }
  const std::size_t items = mine.Size();
  std::vector<std::uint32_t> places(ratings.ItemCount()), others;
  for (const Profile& user : users) {
    for (const std::uint32_t item : user.items) places[item] = 1;
  }
  for (std::uint32_t item = 0; item < places.size(); ++item) {
    if (std::exchange(places[item], others.size()) > 0) others.push_back(item);
  }
  std::vector<std::vector<RatedItem>> ratedItems(users.size());
  RETURN_IF_FAILED(RunJobs(pool, users.size(), users.size() / 64 + 1, [&](std::size_t i) {
    const Profile& user = users[i];
    ratedItems[i].reserve(user.items.size());
    for (std::size_t k = 0; k < user.items.size(); ++k) {
      const double value = original.ValueOf(user, k);
      if (!std::isnan(value)) ratedItems[i].push_back({places[user.items[k]], static_cast<float>(value)});
    }
    // The relative error of each single-precision operation.
    constexpr double kShare = 0x1p-21;
    approximate.errors[i] = kShare * (static_cast<double>(ratedItems[i].size()) + 2) * ratings.largest;
    return Status();
  }));
  // Neighbouring items are adjacent in the lists of others.
  const std::size_t together =
      std::clamp(items / kLanes / pool.Size() / 8, std::size_t{1}, std::size_t{16}) * kLanes;
  std::atomic<std::size_t> next = 0;
  return pool.Run([&](PoolThread& thread) -> Status {
    Predictor predictor = original;
    for (std::size_t first = 0, end = 0; !thread.MustStop(); first += kLanes) {
      if (first == end) end = (first = next.fetch_add(together)) + together;
      if (first >= items) break;
      predictor.SelectItems(mine.All()[first], others);
      for (std::size_t i = 0; i < users.size(); ++i) {
        float* const its = &approximate.ratings[i * items + first];
        if (first + kLanes <= items) {
          predictor.Predict(users[i], ratedItems[i], its);
        } else {
          float predicted[kLanes];
          predictor.Predict(users[i], ratedItems[i], predicted);
          std::copy_n(predicted, items - first, its);
        }
      }
    }
    return {};
  });
}

// Predicts all ratings of a single process, like RecommenderMethod::PredictKnown: processes a few items at a
// time, so that their pair values stay in the cache. Each thread has its own copy of `predict(user, item,
// of)`, where of(other) returns the value of the item and another one.
template <typename Value, typename Predict>
Status PredictByPairs(ThreadPool& pool, const ItemPairs<Value>& pairs, const Ratings& ratings,
                      const SparseMatrix<double>& byUser, const Predict& original,
                      std::vector<double>& predicted) {
  SparseMatrix<double> byItem;
  RETURN_IF_FAILED(byUser.Transpose(pool, byItem));
  std::vector<std::uint32_t> all(ratings.ItemCount());
  std::iota(all.begin(), all.end(), 0);
  CheckCapacity(predicted, byUser.Entries());
  predicted.resize(byUser.Entries());
  std::atomic<std::size_t> next = 0;
  return pool.Run([&](PoolThread& thread) -> Status {
    using Row = typename ItemPairs<Value>::Row;
    CheckInterruption(all.size() * sizeof(Row));
    std::vector<Row> rows;
    std::vector<std::size_t> ahead;
    Predict predict = original;
    Profile profile(ratings, Fallback::Nothing);
    for (std::size_t first; (first = kLanes * next++) < all.size() && !thread.MustStop();) {
      rows.assign(all.size(), Row());
      pairs.Visit(first, all, ahead, [&](std::size_t other, const Row& row) { rows[other] = row; });
      for (std::size_t lane = 0; lane < std::min(kLanes, all.size() - first); ++lane) {
        const auto item = static_cast<std::uint32_t>(first + lane);
        std::uint32_t last = TextKeys::kNone;
        for (const std::uint32_t user : byItem[item].columns) {
          if (std::exchange(last, user) == user) continue;  // the user has rated the item more than once
          profile.Show(user, byUser[user], ratings.MeanOf(user));
          const double its =
              predict(profile, item, [&](std::uint32_t other) -> const Value& { return rows[other][lane]; });
          const std::span<const std::uint32_t> items = byUser[user].columns;
          const auto [begin, end] = std::equal_range(items.begin(), items.end(), item);
          const auto place = predicted.begin() + static_cast<std::ptrdiff_t>(byUser.BeginOf(user));
          std::fill(place + (begin - items.begin()), place + (end - items.begin()), its);
        }
      }
    }
    return {};
  });
}

}  // namespace zolt
