#include "request/strangers.h"

#include <gtest/gtest.h>

#include <atomic>
#include <latch>
#include <thread>
#include <vector>

namespace zolt {
namespace {

// Each of them would stay forever.
TEST(VisitorsTest, AreDisconnectedToAdmitOthers) {
  constexpr std::size_t kClients = Strangers::kMostVisitors + 4;
  Strangers strangers;
  std::latch visits(kClients);
  std::vector<std::jthread> clients;
  for (std::size_t client = 0; client < kClients; ++client) {
    clients.emplace_back([&] {
      std::atomic<bool> isSentAway = false;
      Strangers::Stay stay(strangers, [&isSentAway] {
        isSentAway = true;
        isSentAway.notify_one();
      });
      EXPECT_TRUE(stay.VisitWorkers({}));
      visits.count_down();
      isSentAway.wait(false);
    });
  }
  visits.wait();
  while (strangers.SendFirstAway()) {
  }
}

}  // namespace
}  // namespace zolt
