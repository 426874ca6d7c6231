#include "threads/reorder_buffer.h"

#include <gtest/gtest.h>

#include <atomic>
#include <numeric>
#include <thread>
#include <vector>

namespace zolt {
namespace {

TEST(ReorderBuffer, ProcessesItemsInOrderWithABoundedQueue) {
  constexpr int kItems = 20'000, kMostWaiting = 2;
  std::vector<int> taken, all(kItems);
  std::iota(all.begin(), all.end(), 0);
  ReorderBuffer<int> buffer(
      [&](int item) {
        taken.push_back(item);
        return Status();
      },
      kMostWaiting);
  std::atomic<int> next = 0;
  {
    std::vector<std::jthread> threads(8);
    for (std::jthread& thread : threads) {
      thread = std::jthread([&] {
        for (int item; (item = next++) < kItems;) EXPECT_TRUE(buffer.Add(item, item).Ok());
      });
    }
  }
  EXPECT_EQ(taken, all);
}

TEST(ReorderBuffer, ReleasesWaitingThreadsOnFailure) {
  std::vector<int> taken;
  ReorderBuffer<int> buffer(
      [&](int item) {
        taken.push_back(item);
        return Status();
      },
      0);
  {
    const std::jthread early([&] { EXPECT_TRUE(buffer.Add(1, 1).Ok()); });
    buffer.GiveUp();
  }
  EXPECT_TRUE(buffer.Add(0, 0).Ok());
  EXPECT_TRUE(taken.empty());
}

}  // namespace
}  // namespace zolt
