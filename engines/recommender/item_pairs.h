// What users say of two items that they have rated both.
#pragma once

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <limits>
#include <span>
#include <utility>
#include <vector>

#include "engines/recommender/method.h"
#include "groups/move_records.h"
#include "host/api/interruption.h"
#include "runtime/process/heap.h"
#include "runtime/util/free_room.h"

namespace zolt {

// Numbers for some items in a row, on which a processor works together. What has some must be aligned as they
// are, which compilers forget where a processor may not know them.
constexpr std::size_t kLanes = OwnItems::kInARow, kLaneBytes = 4 * kLanes;
using Lanes = float __attribute__((vector_size(kLaneBytes)));
using LaneInts = std::int32_t __attribute__((vector_size(kLaneBytes)));

// Something of each pair of items for which there is any: memory follows the ratings, not the square of the
// items. Value() stands for nothing.
//
// Each kLanes items in a row, a strip, have a list of the items with which one of them has something in
// common. So what they share with any kLanes items in a row lies together as well. A process that is alone
// keeps pairs once for both, and lists have later items only. Others have the strips of their own items, with
// all of a list: earlier items are told by the process that has added up what they have in common.
template <typename Value>
class ItemPairs {
 public:
  ItemPairs() = default;
  ItemPairs(const ItemPairs&) = delete;
  ItemPairs& operator=(const ItemPairs&) = delete;
  ~ItemPairs() {
    constexpr std::size_t kMany = 100;
    const bool areMany = strips.size() >= kMany;
    FreeRoom(strips);
    if (areMany) GiveBackMemory();
  }

  // `add(sums, rating, otherRating)` for all who have rated two items, then the pair's value is `make(item,
  // other, sums)`. Within a step of the team.
  template <typename Sums, typename Add, typename Make>
  Status Build(const Team& team, const RatingRows& known, Add add, Make make);

  // As the first of them sees it, which is one of this process.
  Value operator()(std::size_t a, std::size_t b) const {
    const bool isFirst = size > 1 || a < b;  // in whose list the other one is
    const std::size_t first = isFirst ? a : b, second = isFirst ? b : a;
    Value value{};
    Read(first / kLanes, second, second + 1,
         [&](std::size_t, const Row& its) { value = its[first % kLanes]; });
    return isFirst ? value : value.Turned();
  }

  using Row = std::array<Value, kLanes>;
  // Calls use(i, row) for each of `others` with which kLanes own items from `first` on have something in
  // common, as these see it. `first` grows from one call to the next with the same `ahead`: in the list of
  // each strip nothing comes before that item any more.
  template <typename Use>
  void Visit(std::size_t first, std::span<const std::uint32_t> others, std::vector<std::size_t>& ahead,
             Use use) const;

 private:
  static constexpr std::size_t kWords = sizeof(Value) / sizeof(std::uint32_t);
  static constexpr std::uint32_t kAll = (1u << kLanes) - 1;

  // For each later item a word with its place in its piece and a bit for each lane, then the values of these
  // as the lanes see them. Where many have one all stand there, which is much faster to read.
  struct Strip {
    std::size_t first = 0;              // item that the list may have
    int shift = 0;                      // a piece has 1 << shift items
    std::vector<std::uint32_t> begins;  // of the pieces, then the end
    std::vector<std::uint32_t> words;
  };

  const Strip& ListOf(std::size_t strip) const { return strips[size == 1 ? strip : strip / size]; }

  // To be called some time before `Read`.
  void Fetch(std::size_t strip, std::size_t item) const {
    constexpr std::size_t kTogether = 16;
    const Strip& its = ListOf(strip);
    const std::size_t piece = (item - its.first) >> its.shift;
    for (std::size_t i = its.begins[piece]; i < its.begins[piece + 1]; i += kTogether) {
      __builtin_prefetch(&its.words[i]);
    }
  }
  // Calls use(item, row) for the items from `begin` to below `end` in a strip's list. They are of one piece.
  // Nothing else comes before the item that is returned.
  template <typename Use>
  std::size_t Read(std::size_t strip, std::size_t begin, std::size_t end, Use use) const {
    const Strip& its = ListOf(strip);
    const std::size_t piece = (begin - its.first) >> its.shift;
    const std::size_t first = its.first + (piece << its.shift);
    const std::uint32_t* word = its.words.data() + its.begins[piece];
    const std::uint32_t* const last = its.words.data() + its.begins[piece + 1];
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

  // Calls use(item, lane, value) for what the strip that begins with `first` has of these items.
  template <typename Use>
  void ForEach(std::uint32_t first, std::size_t begin, std::size_t end, Use use) const {
    while (begin < end) {
      begin = Read(first / kLanes, begin, end, [&](std::size_t item, const Row& row) {
        for (std::uint32_t lane = 0; lane < kLanes; ++lane) {
          if (!(row[lane] == Value())) use(static_cast<std::uint32_t>(item), lane, row[lane]);
        }
      });
    }
  }

  // What a strip has in common with other items, as long as it is being found.
  class Finding {
   public:
    explicit Finding(std::size_t items)
        : lanes(items), values(items * kLanes), touched(items / kTogether + 1) {}

    void Touch(std::size_t other) { touched[other / kTogether] = kNow; }
    // Calls use(other) for items that were touched since the last time, and for some that were not.
    template <typename Use>
    void ForEachTouched(Use use) {
      ForEach(kNow, kBefore, use);
    }
    void Put(std::size_t other, std::size_t lane, Value value) {
      if (value == Value()) return;
      lanes[other] |= static_cast<std::uint8_t>(1u << lane);
      values[other * kLanes + lane] = value;
    }
    Strip Take(std::size_t first);

   private:
    enum State : std::uint8_t { kNever, kBefore, kNow };
    static constexpr std::size_t kTogether = 32;

    template <typename Use>
    void ForEach(State least, State then, Use use) {
      for (std::size_t i = 0; i < touched.size(); ++i) {
        if (touched[i] < least) continue;
        touched[i] = then;
        const std::size_t end = std::min((i + 1) * kTogether, lanes.size());
        for (std::size_t item = i * kTogether; item < end; ++item) use(item);
      }
    }

    std::vector<std::uint8_t> lanes;
    std::vector<Value> values;
    std::vector<State> touched;
  };

  // Completes lists that have later items only. Within a step of the team.
  Status TellOthers(const Team& team, const OwnItems& mine, std::uint32_t items);

  std::size_t size = 1;  // of the team
  std::vector<Strip> strips;
};

template <typename Value>
template <typename Use>
void ItemPairs<Value>::Visit(std::size_t first, std::span<const std::uint32_t> others,
                             std::vector<std::size_t>& ahead, Use use) const {
  constexpr std::size_t kAhead = 16;
  const std::size_t own = first / kLanes, end = first + kLanes;
  ahead.resize(strips.size());
  std::size_t i = 0, next;
  // In the lists of earlier strips and of this one.
  for (; size == 1 && i < others.size() && others[i] < end; i = next) {
    const std::size_t strip = others[i] / kLanes;
    for (next = i + 1; next < others.size() && others[next] / kLanes == strip;) ++next;
    if (ahead[strip] >= end) continue;
    std::array<Row, kLanes> rows{};
    bool hasAny = false;
    ahead[strip] = Read(strip, first, end, [&](std::size_t item, const Row& row) {
      rows[item - first] = row;
      hasAny = true;
    });
    if (ahead[strip] < strips.size() * kLanes) Fetch(strip, ahead[strip]);
    for (std::size_t k = i; hasAny && k < next; ++k) {
      const std::size_t place = others[k] % kLanes;
      Row row;
      for (std::size_t lane = 0; lane < kLanes; ++lane) row[lane] = rows[lane][place].Turned();
      if (strip == own) std::copy_n(rows[place].begin(), place, row.begin());
      use(k, row);
    }
  }
  // In its own list.
  const int shift = ListOf(own).shift;
  const std::size_t begin = ListOf(own).first;
  for (std::size_t k = i; k < std::min(i + kAhead, others.size()); ++k) Fetch(own, others[k]);
  while (i < others.size()) {
    if (i + kAhead < others.size()) Fetch(own, others[i + kAhead]);
    const std::size_t endOfPiece = begin + ((((others[i] - begin) >> shift) + 1) << shift);
    Read(own, others[i], endOfPiece, [&](std::size_t item, const Row& row) {
      while (i < others.size() && others[i] < item) ++i;
      if (i < others.size() && others[i] == item) use(i, row);
    });
    while (i < others.size() && others[i] < endOfPiece) ++i;
  }
}

template <typename Value>
typename ItemPairs<Value>::Strip ItemPairs<Value>::Finding::Take(std::size_t first) {
  constexpr std::size_t kOfPiece = 16;  // words, more or less
  constexpr int kMostBits = 32 - kLanes, kMany = 4;
  std::size_t words = 0;
  ForEach(kBefore, kBefore, [&](std::size_t item) {
    if (lanes[item] == 0) return;
    if (std::popcount(lanes[item]) >= kMany) lanes[item] = kAll;
    words += 1 + static_cast<std::size_t>(std::popcount(lanes[item])) * kWords;
  });
  const std::size_t span = lanes.size() - first;
  Strip its;
  its.first = first;
  its.shift = std::clamp(static_cast<int>(std::bit_width(kOfPiece * span / (words + 1))), 3, kMostBits);
  const std::size_t pieces = ((span - 1) >> its.shift) + 1;
  CheckInterruption((words + pieces) * sizeof(std::uint32_t));
  its.begins.resize(pieces + 1);
  its.words.resize(words);
  std::uint32_t* word = its.words.data();
  std::size_t piece = 0;
  const auto beginUntil = [&](std::size_t end) {
    while (piece < end) its.begins[piece++] = static_cast<std::uint32_t>(word - its.words.data());
  };
  ForEach(kBefore, kNever, [&](std::size_t item) {
    if (lanes[item] == 0) return;
    const std::size_t offset = item - first;
    beginUntil((offset >> its.shift) + 1);
    const std::size_t ofPiece = offset % (std::size_t{1} << its.shift);
    *word++ = static_cast<std::uint32_t>(ofPiece << kLanes | lanes[item]);
    for (std::uint32_t left = std::exchange(lanes[item], 0); left > 0; left &= left - 1, word += kWords) {
      Value& value = values[item * kLanes + static_cast<std::size_t>(std::countr_zero(left))];
      std::memcpy(word, &value, sizeof value);
      value = Value();
    }
  });
  beginUntil(pieces + 1);
  return its;
}

template <typename Value>
template <typename Sums, typename Add, typename Make>
Status ItemPairs<Value>::Build(const Team& team, const RatingRows& known, Add add, Make make) {
  const OwnItems mine(team, known.byUser.Columns());
  const std::uint32_t items = known.byUser.Columns();
  KnownRatings byUser;
  SparseMatrix<double> byItem;
  RETURN_IF_FAILED(byUser.GatherAll(team, known));
  RETURN_IF_FAILED(byUser.Turn(team.Workers(), mine, byItem));
  size = static_cast<std::size_t>(team.Size());
  strips.resize((mine.Size() + kLanes - 1) / kLanes);
  std::atomic<std::size_t> next = 0;
  const auto addUp = [&](Worker& worker) -> Status {
    CheckInterruption(items * (sizeof(Sums) + kLanes * sizeof(Value)));
    std::vector<Sums> sums(items);
    Finding found(items);
    for (std::size_t strip; (strip = next++) < strips.size() && !worker.MustStop();) {
      const std::size_t first = mine.All()[strip * kLanes];
      for (std::size_t item = first; item < std::min<std::size_t>(first + kLanes, items); ++item) {
        const auto [users, ratings] = byItem[static_cast<std::uint32_t>(item)];
        for (std::size_t i = 0; i < users.size(); ++i) {
          if (std::isnan(ratings[i])) continue;
          const auto [others, values] = byUser[users[i]];
          for (std::size_t k = others.size(); k-- > 0 && others[k] > item;) {
            if (std::isnan(values[k])) continue;
            add(sums[others[k]], ratings[i], values[k]);
            found.Touch(others[k]);
          }
        }
        found.ForEachTouched([&](std::size_t other) {
          found.Put(other, item - first, make(item, other, std::exchange(sums[other], Sums())));
        });
      }
      strips[strip] = found.Take(first);
    }
    return {};
  };
  RETURN_IF_FAILED(team.Workers().Run(addUp));
  byUser = {};
  byItem = {};
  return team.IsAlone() ? Status() : TellOthers(team, mine, items);
}

// Some items at a time hear of earlier ones, so that little is under way. The last ones are the first: nobody
// has to read their lists after that.
template <typename Value>
Status ItemPairs<Value>::TellOthers(const Team& team, const OwnItems& mine, std::uint32_t items) {
  constexpr std::size_t kMostTimes = 32, kWorthATime = 16;  // strips
  const std::size_t all = (items + kLanes - 1) / kLanes, times = std::min(all / kWorthATime + 1, kMostTimes);
  for (std::size_t time = times; time-- > 0;) {
    const auto begin = static_cast<std::uint32_t>(all * time / times * kLanes);
    const auto end = std::min(static_cast<std::uint32_t>(all * (time + 1) / times * kLanes), items);
    std::vector<std::vector<SparseEntry<Value>>> told(strips.size());
    RETURN_IF_FAILED(RunJobs(team.Workers(), strips.size(), strips.size(), [&](std::size_t strip) {
      const std::uint32_t first = mine.All()[strip * kLanes];
      ForEach(first, std::max(begin, first), end, [&](std::uint32_t item, std::uint32_t lane, Value value) {
        AskForRoom(told[strip], told[strip].size() + 1);
        told[strip].push_back({item - begin, first + lane, value.Turned()});
      });
      return Status();
    }));
    RETURN_IF_FAILED(team.Agree());
    const auto ownerOf = [&](const auto& pair) { return (begin + pair.row) / kLanes % size; };
    RETURN_IF_FAILED(MoveRecords(*team.Grid(), ownerOf, told));
    SparseMatrix<Value> earlier;
    const auto neverMeet = [](Value&, const Value&) {};
    RETURN_IF_FAILED(earlier.Make(team.Workers(), told, end - begin, items, neverMeet));

    std::atomic<std::size_t> next = 0;
    RETURN_IF_FAILED(team.Workers().Run([&](Worker& worker) -> Status {
      CheckInterruption(items * kLanes * sizeof(Value));
      Finding found(items);
      const auto put = [&](std::uint32_t item, std::uint32_t lane, Value value) {
        found.Touch(item);
        found.Put(item, lane, value);
      };
      for (std::size_t strip; (strip = next++) < strips.size() && !worker.MustStop();) {
        const std::uint32_t first = mine.All()[strip * kLanes];
        if (first < begin || first >= end) continue;
        ForEach(first, first, items, put);
        for (std::uint32_t lane = 0; lane < std::min<std::uint32_t>(kLanes, end - first); ++lane) {
          const auto [others, values] = earlier[first - begin + lane];
          for (std::size_t i = 0; i < others.size(); ++i) put(others[i], lane, values[i]);
        }
        strips[strip] = found.Take(0);
      }
      return {};
    }));
  }
  return {};
}

// One of a user's ratings, with the place of what is known of its item.
struct Voice {
  std::uint32_t place;
  float value;
};

// A glance with a method that knows something of each pair of items: a few items at a time for all users, so
// that what is known of these with all others is at hand. Each worker has a Listener of its own, a copy of
// the one that is given:
//
//   double ValueOf(const Profile& user, std::size_t i) const;  // of a rating; missing: it doesn't count
//   void Turn(std::size_t first, std::span<const std::uint32_t> others);  // to items from `first` on
//   void Tell(const Profile& user, std::span<const Voice> voices, float* told);  // kLanes numbers
template <typename Listener>
Status GlanceAtPairs(WorkerPool& pool, const Ratings& ratings, std::span<const Profile> users,
                     const OwnItems& mine, const Listener& original, Glance& seen) {
  const std::size_t items = mine.Size();
  std::vector<std::uint32_t> places(ratings.ItemCount()), others;
  for (const Profile& user : users) {
    for (const std::uint32_t item : user.items) places[item] = 1;
  }
  for (std::uint32_t item = 0; item < places.size(); ++item) {
    if (std::exchange(places[item], others.size()) > 0) others.push_back(item);
  }
  std::vector<std::vector<Voice>> voices(users.size());
  RETURN_IF_FAILED(RunJobs(pool, users.size(), users.size() / 64 + 1, [&](std::size_t i) {
    const Profile& user = users[i];
    voices[i].reserve(user.items.size());
    for (std::size_t k = 0; k < user.items.size(); ++k) {
      const double value = original.ValueOf(user, k);
      if (!std::isnan(value)) voices[i].push_back({places[user.items[k]], static_cast<float>(value)});
    }
    // Each operation of single precision may be off by a share of what it works on.
    constexpr double kShare = 0x1p-21, kTooLarge = 1e20;
    const bool isSure = ratings.largest < kTooLarge;
    seen.errors[i] = isSure ? kShare * (static_cast<double>(voices[i].size()) + 2) * ratings.largest
                            : std::numeric_limits<double>::infinity();
    return Status();
  }));
  // Neighbouring ones lie together in the lists of others.
  const std::size_t together =
      std::clamp(items / kLanes / pool.Size() / 8, std::size_t{1}, std::size_t{16}) * kLanes;
  std::atomic<std::size_t> next = 0;
  return pool.Run([&](Worker& worker) -> Status {
    Listener listener = original;
    for (std::size_t first = 0, end = 0; !worker.MustStop(); first += kLanes) {
      if (first == end) end = (first = next.fetch_add(together)) + together;
      if (first >= items) break;
      listener.Turn(mine.All()[first], others);
      for (std::size_t i = 0; i < users.size(); ++i) {
        float* const its = &seen.ratings[i * items + first];
        if (first + kLanes <= items) {
          listener.Tell(users[i], voices[i], its);
        } else {
          float told[kLanes];
          listener.Tell(users[i], voices[i], told);
          std::copy_n(told, items - first, its);
        }
      }
    }
    return {};
  });
}

}  // namespace zolt
