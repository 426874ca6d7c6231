#include "threads/reorder_buffer.h"

#include <gtest/gtest.h>

#include <atomic>
#include <numeric>
#include <thread>
#include <vector>

namespace zolt {
namespace {

TEST(ReorderBuffer, ProcessesItemsInOrderWithABoundedQueue) {
  constexpr int kThings = 20'000, kMostWaiting = 2;
  std::vector<int> taken, all(kThings);
  std::iota(all.begin(), all.end(), 0);
  ReorderBuffer<int> things(
      [&](int thing) {
        taken.push_back(thing);
        return Status();
      },
      kMostWaiting);
  std::atomic<int> next = 0;
  {
    std::vector<std::jthread> threads(8);
    for (std::jthread& thread : threads) {
      thread = std::jthread([&] {
        for (int thing; (thing = next++) < kThings;) EXPECT_TRUE(things.Add(thing, thing).Ok());
      });
    }
  }
  EXPECT_EQ(taken, all);
}

TEST(ReorderBuffer, ReleasesWaitingThreadsOnFailure) {
  std::vector<int> taken;
  ReorderBuffer<int> things(
      [&](int thing) {
        taken.push_back(thing);
        return Status();
      },
      0);
  {
    const std::jthread early([&] { EXPECT_TRUE(things.Add(1, 1).Ok()); });
    things.GiveUp();
  }
  EXPECT_TRUE(things.Add(0, 0).Ok());
  EXPECT_TRUE(taken.empty());
}

}  // namespace
}  // namespace zolt
