/*
 * Registers four more clients than kMostAdmitted, each on a thread that stays until its callback
 * sets a flag. The latch opens only when every client has been admitted, so some must have been
 * disconnected to make room.
 */
#include "request/unauthenticated_clients.h"

#include <gtest/gtest.h>

#include <atomic>
#include <latch>
#include <thread>
#include <vector>

namespace zolt {
namespace {

// Each client would stay connected forever.
TEST(UnauthenticatedClientsTest, AreDisconnectedToAdmitOthers) {
  constexpr std::size_t kClients = UnauthenticatedClients::kMostAdmitted + 4;
  UnauthenticatedClients unauthenticated;
  std::latch admitted(kClients);
  std::vector<std::jthread> clients;
  for (std::size_t client = 0; client < kClients; ++client) {
    clients.emplace_back([&] {
      std::atomic<bool> isDisconnected = false;
      UnauthenticatedClients::Registration registration(unauthenticated, [&isDisconnected] {
        isDisconnected = true;
        isDisconnected.notify_one();
      });
      EXPECT_TRUE(registration.AwaitAdmission({}));
      admitted.count_down();
      isDisconnected.wait(false);
    });
  }
  admitted.wait();
  // Releases the clients that are still waiting, so that their threads can be joined.
  while (unauthenticated.DisconnectFirst()) {
  }
}

}  // namespace
}  // namespace zolt
