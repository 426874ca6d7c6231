// What users say of two items that they have rated both.
#pragma once

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdint>
#include <limits>
#include <span>
#include <vector>

#include "engines/recommender/method.h"
#include "host/api/interruption.h"

namespace zolt {

// For each item: `add(sums[other], rating, otherRating)` for those who have rated it and others,
// then `use(item, sums)`. Each item is one worker's, so nothing is merged.
template <typename Sums, typename Add, typename Use>
Status SumItemPairs(WorkerPool& pool, const RatingRows& known, Add add, Use use) {
  const std::uint32_t items = known.byItem.Rows();
  std::atomic<std::uint32_t> next = 0;
  return pool.Run([&](Worker& worker) -> Status {
    std::vector<Sums> sums(items);
    for (std::uint32_t item; (item = next++) < items && !worker.MustStop();) {
      std::ranges::fill(sums, Sums());
      const auto [users, ratings] = known.byItem[item];
      for (std::size_t i = 0; i < users.size(); ++i) {
        if (std::isnan(ratings[i])) continue;
        const auto [others, values] = known.byUser[users[i]];
        for (std::size_t k = 0; k < others.size(); ++k) {
          if (!std::isnan(values[k])) add(sums[others[k]], ratings[i], values[k]);
        }
      }
      use(item, sums);
    }
    return {};
  });
}

// Numbers for some items in a row, on which a processor works together. What has some must be aligned as they
// are, which compilers forget where a processor may not know them.
constexpr std::size_t kLanes = 8, kLaneBytes = 4 * kLanes;
using Lanes = float __attribute__((vector_size(kLaneBytes)));
using LaneInts = std::int32_t __attribute__((vector_size(kLaneBytes)));

// Something of each pair of items, kept once for both. What all later items have to do with kLanes in a row
// lies together, so that it is read in one go for these.
template <typename Value>
class ItemPairs {
 public:
  void Resize(std::size_t items) {
    count = items * (items + 1) / 2;
    rows = (items + kLanes - 1) / kLanes * kLanes;
    CheckInterruption(Begin(rows) * sizeof(Value));
    values.resize(Begin(rows));
  }
  std::size_t Size() const { return count; }

  Value& operator()(std::size_t a, std::size_t b) { return values[Place(std::max(a, b), std::min(a, b))]; }
  const Value& operator()(std::size_t a, std::size_t b) const {
    return values[Place(std::max(a, b), std::min(a, b))];
  }

  // Calls use(i, lane, value, isEarlier) for each of kLanes items from `first` on with others[i]: whether it
  // comes before that one.
  template <typename Use>
  void Visit(std::size_t first, std::span<const std::uint32_t> others, Use use) const {
    constexpr std::size_t kAhead = 16;
    for (std::size_t i = 0; i < others.size(); ++i) {
      if (i + kAhead < others.size() && others[i + kAhead] < first) {
        const Value* const next = &values[Place(first, others[i + kAhead])];
        for (std::size_t lane = 0; lane < kLanes; ++lane) __builtin_prefetch(next + lane * kLanes);
      }
      const std::size_t other = others[i], end = first + kLanes;
      if (other >= end) {
        const Value* const its = &values[Place(other, first)];
        for (std::size_t lane = 0; lane < kLanes; ++lane) use(i, lane, its[lane], true);
      } else if (other < first) {
        const Value* const its = &values[Place(first, other)];
        for (std::size_t lane = 0; lane < kLanes; ++lane) use(i, lane, its[lane * kLanes], false);
      } else {
        for (std::size_t item = first; item < end; ++item) {
          use(i, item - first, (*this)(item, other), item < other);
        }
      }
    }
  }

 private:
  // Of what the items from `item` on have to do with later ones. It is one of kLanes in a row.
  std::size_t Begin(std::size_t item) const { return item * rows - item * (item - kLanes) / 2; }
  std::size_t Place(std::size_t later, std::size_t earlier) const {
    const std::size_t lane = earlier % kLanes, first = earlier - lane;
    return Begin(first) + (later - first) * kLanes + lane;
  }

  std::size_t count = 0, rows = 0;
  std::vector<Value> values;
};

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
                     const Listener& original, Glance& seen) {
  const std::size_t items = ratings.ItemCount();
  std::vector<std::uint32_t> places(items), others;
  for (const Profile& user : users) {
    for (const std::uint32_t item : user.items) places[item] = 1;
  }
  for (std::uint32_t item = 0; item < items; ++item) {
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
  std::atomic<std::size_t> next = 0;
  return pool.Run([&](Worker& worker) -> Status {
    Listener listener = original;
    for (std::size_t first; (first = next.fetch_add(kLanes)) < items && !worker.MustStop();) {
      listener.Turn(first, others);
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
