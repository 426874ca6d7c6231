// Exchange of messages between the processes of a grid: each must arrive completely, in its partition and in
// order.
#include <gmock/gmock.h>

#include "groups/merge_groups.h"
#include "tests/thread_grid.h"

namespace zolt {
namespace {

// Alternates short and long messages. Processes have different numbers of them, and the second one has none.
std::vector<std::vector<std::byte>> MessagesFrom(int sender, std::size_t partition) {
  constexpr std::size_t kLengths[] = {0, 1, 16'383, 16'384, 700'000, 5, 20'000};
  // Sender 2 and partition 3 give seed 9: 9 % 4 is one message, with kLengths[9 % 7] or 16,383
  // bytes.
  const auto seed = static_cast<std::size_t>(sender) * 3 + partition;
  std::vector<std::vector<std::byte>> messages(sender == 1 ? 0 : seed % 4);
  for (std::size_t i = 0; i < messages.size(); ++i) {
    messages[i].resize(kLengths[(seed + i) % std::size(kLengths)]);
    for (std::size_t k = 0; k < messages[i].size(); ++k) messages[i][k] = std::byte((seed * 7 + i + k) % 251);
  }
  return messages;
}

TEST(PartitionExchangeTest, DeliversMessagesOfAnyLengthInRankOrder) {
  constexpr std::size_t kPartitions = 12;
  for (const int processes : {1, 2, 5}) {
    RunInGrid(processes, [&](Communicator& grid) {
      PartitionExchange exchange;
      exchange.out.resize(static_cast<std::size_t>(processes));
      // Holds the bytes of messages that are passed in the third field instead of the second, and
      // stays until the results have been compared. Growing it moves the inner vectors but leaves
      // their buffers in place, so views of them remain valid.
      std::vector<std::vector<std::byte>> lent;
      for (std::size_t i = 0; i < kPartitions; ++i) {
        auto& messages = exchange.out[static_cast<std::size_t>(OwnerOf(grid, i))];
        for (std::vector<std::byte>& bytes : MessagesFrom(grid.Rank(), i)) {
          i % 3 == 0 ? messages.push_back({i, {}, lent.emplace_back(std::move(bytes))})
                     : messages.push_back({i, std::move(bytes)});
        }
      }
      ASSERT_TRUE(exchange.Exchange(grid, kPartitions).Ok());
      for (std::size_t i = 0; i < kPartitions; ++i) {
        std::vector<std::vector<std::byte>> wanted, come;
        // Senders are asked in rank order, which is the order that the received messages must
        // have. For a partition of another process nothing is wanted, so the test also fails if
        // messages arrive at the wrong one.
        for (int sender = 0; sender < processes && OwnerOf(grid, i) == grid.Rank(); ++sender) {
          std::ranges::move(MessagesFrom(sender, i), std::back_inserter(wanted));
        }
        for (const PartitionExchange::Bytes bytes : exchange.in[i])
          come.emplace_back(bytes.begin(), bytes.end());
        EXPECT_TRUE(come == wanted) << "partition " << i << " of " << processes << " processes";
      }
    });
  }
}

}  // namespace
}  // namespace zolt
