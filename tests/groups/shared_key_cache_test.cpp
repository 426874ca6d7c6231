/*
 * Lets four threads look up random keys in a single SharedKeyCache and gathers, for each thread,
 * what RemoveCached returns. The merged sets show that no key is lost, and the sum of the counts
 * shows that many repeats are filtered out.
 */
#include "groups/shared_key_cache.h"

#include <gtest/gtest.h>

#include <random>
#include <set>
#include <thread>
#include <vector>

namespace zolt {
namespace {

// If several threads find a key at the same time, exactly one of them stores it.
TEST(SharedKeyCacheTest, ReturnsEachKeyToOneThread) {
  constexpr std::size_t kThreads = 4, kBatches = 400, kValues = 30'000;
  SharedKeyCache cache(kThreads * kBatches * SelectedRows::kMost);
  std::vector<std::set<std::uint64_t>> all(kThreads), stored(kThreads);
  std::vector<std::size_t> counts(kThreads);
  {
    // Leaving this block joins the threads, so the sets and counts can be read and merged
    // afterwards without a lock.
    std::vector<std::jthread> threads;
    for (std::size_t i = 0; i < kThreads; ++i) {
      threads.emplace_back([&, i] {
        std::mt19937_64 random(i);
        for (std::size_t batch = 0; batch < kBatches; ++batch) {
          SharedKeyCache::Key keys[SelectedRows::kMost];
          // Includes ~0.
          for (SharedKeyCache::Key& key : keys) all[i].insert(key.words[0] = random() % kValues - 1);
          for (const SharedKeyCache::Key& key : cache.RemoveCached(keys)) {
            stored[i].insert(key.words[0]);
            ++counts[i];
          }
        }
      });
    }
  }
  for (std::size_t i = 1; i < kThreads; ++i) {
    all[0].merge(all[i]);
    stored[0].merge(stored[i]);
    counts[0] += counts[i];
  }
  EXPECT_EQ(all[0].size(), kValues);
  EXPECT_EQ(stored[0], all[0]);
  EXPECT_LT(counts[0], kThreads * kBatches * SelectedRows::kMost / 2);
}

}  // namespace
}  // namespace zolt
