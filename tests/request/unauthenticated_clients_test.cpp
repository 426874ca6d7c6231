#include "request/unauthenticated_clients.h"

#include <gtest/gtest.h>

#include <atomic>
#include <latch>
#include <thread>
#include <vector>

namespace zolt {
namespace {

// Each of them would stay forever.
TEST(VisitorsTest, AreDisconnectedToAdmitOthers) {
  constexpr std::size_t kClients = UnauthenticatedClients::kMostAdmitted + 4;
  UnauthenticatedClients unauthenticated;
  std::latch visits(kClients);
  std::vector<std::jthread> clients;
  for (std::size_t client = 0; client < kClients; ++client) {
    clients.emplace_back([&] {
      std::atomic<bool> isSentAway = false;
      UnauthenticatedClients::Registration stay(unauthenticated, [&isSentAway] {
        isSentAway = true;
        isSentAway.notify_one();
      });
      EXPECT_TRUE(stay.AwaitAdmission({}));
      visits.count_down();
      isSentAway.wait(false);
    });
  }
  visits.wait();
  while (unauthenticated.DisconnectFirst()) {
  }
}

}  // namespace
}  // namespace zolt
