/*
 * Four threads pass batches of random keys to one shared MetKeys and collect what DropKnown leaves
 * over. Together they must keep every key that was drawn, yet less than half of the keys offered,
 * so a large share of the repeats has to be dropped.
 */
#include "groups/met_keys.h"

#include <gtest/gtest.h>

#include <random>
#include <set>
#include <thread>
#include <vector>

namespace zolt {
namespace {

// If several threads find a key at the same time, exactly one of them stores it.
TEST(MetKeysTest, ReturnsEachKeyToOneThread) {
  constexpr std::size_t kWorkers = 4, kBatches = 400, kValues = 30'000;
  MetKeys met(kWorkers * kBatches * SelectedRows::kMost);
  std::vector<std::set<std::uint64_t>> all(kWorkers), kept(kWorkers);
  std::vector<std::size_t> counts(kWorkers);
  {
    std::vector<std::jthread> workers;
    for (std::size_t i = 0; i < kWorkers; ++i) {
      workers.emplace_back([&, i] {
        std::mt19937_64 random(i);
        for (std::size_t batch = 0; batch < kBatches; ++batch) {
          MetKeys::Key keys[SelectedRows::kMost];
          // 0 - 1 wraps around to the largest 64-bit number, so the values are 0 to 29,998 and ~0.
          for (MetKeys::Key& key : keys) all[i].insert(key.words[0] = random() % kValues - 1);  // includes ~0
          for (const MetKeys::Key& key : met.DropKnown(keys)) {
            kept[i].insert(key.words[0]);
            ++counts[i];
          }
        }
      });
    }
  }
  for (std::size_t i = 1; i < kWorkers; ++i) {
    all[0].merge(all[i]);
    kept[0].merge(kept[i]);
    counts[0] += counts[i];
  }
  EXPECT_EQ(all[0].size(), kValues);
  EXPECT_EQ(kept[0], all[0]);
  EXPECT_LT(counts[0], kWorkers * kBatches * SelectedRows::kMost / 2);
}

}  // namespace
}  // namespace zolt
