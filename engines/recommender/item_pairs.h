// What users say of two items that they have rated both.
#pragma once

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdint>
#include <vector>

#include "engines/recommender/ratings.h"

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

}  // namespace zolt
