#include "runtime/process/agree.h"

#include <gtest/gtest.h>

#include <thread>

#include "tests/thread_grid.h"

namespace zolt {
namespace {

// A text whose allocation may fail.
struct FailingText : std::string {
  void resize(std::size_t count) { hasRoom ? std::string::resize(count) : throw std::bad_alloc(); }
  bool hasRoom = true;
};

// Whichever process lacks memory, no other must wait for it, and the next message must arrive.
TEST(BroadcastWhole, FailsInAllProcessesWhenOneLacksMemory) {
  constexpr int kMembers = 4, kSender = 1;
  for (int withoutMemory = 0; withoutMemory < kMembers; ++withoutMemory) {
    const auto group = std::make_shared<ThreadCommunicator::Shared>(kMembers);
    std::vector<std::jthread> members;
    for (int rank = 0; rank < kMembers; ++rank) {
      members.emplace_back([&, rank] {
        ThreadCommunicator grid(group, rank);
        FailingText text;
        const auto share = [&] {
          if (rank == kSender) text.assign(10'000, 'x');
          BroadcastWhole(grid, kSender, text);
          return Status();
        };
        text.hasRoom = rank != withoutMemory;
        EXPECT_EQ(Agreed(grid, share), ZOLT_E_NO_MEMORY);
        text.hasRoom = true;
        EXPECT_TRUE(Agreed(grid, share).Ok());
        EXPECT_EQ(text, std::string(10'000, 'x'));
      });
    }
  }
}

// Short lists are sent with the status, long ones after it.
TEST(AddOverGrid, SumsIfAllProcessesSucceed) {
  constexpr int kMembers = 4;
  for (const std::size_t count : {0, 1, 500, 100'000}) {
    RunInGrid(kMembers, [&](Communicator& grid) {
      for (int failing = 0; failing <= kMembers; ++failing) {
        const Status outcome = failing < kMembers ? ZOLT_E_NO_MEMORY : Status();
        std::vector<double> numbers(count, grid.Rank() + 1);
        EXPECT_EQ(AddOverGrid(grid, grid.Rank() == failing ? outcome : Status(), numbers), outcome);
        if (outcome.Ok()) {
          EXPECT_EQ(numbers, std::vector<double>(count, 10));
        }
      }
    });
  }
}

}  // namespace
}  // namespace zolt
