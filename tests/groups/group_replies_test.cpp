/*
 * Sends records made range by range to a local client and checks that the bytes arrive completely
 * and in order. Without a client, less than half of them may be made.
 */
#include "results/groups/group_replies.h"

#include <atomic>

#include "tests/results/local_request.h"

namespace zolt {
namespace {

std::vector<std::byte> RecordsOf(std::size_t begin, std::size_t end) {
  std::vector<std::byte> records;
  // 251 is prime, so the pattern does not repeat at powers of two and swapped blocks show up.
  for (std::size_t group = begin; group < end; ++group)
    records.push_back(static_cast<std::byte>(group % 251));
  return records;
}

TEST(GroupReplies, AreSentInOrder) {
  constexpr std::size_t kGroups = 20'000;  // more than the socket can buffer
  LocalRequest request;
  SendRecords(request.ccx, kGroups, 1, RecordsOf);
  ASSERT_TRUE(request.End().Ok());
  EXPECT_EQ(request.ReadAll(), RecordsOf(0, kGroups));
}

TEST(GroupReplies, AreNotSerializedWithoutAClient) {
  constexpr std::size_t kGroups = 100'000;
  LocalRequest request;
  request.client.reset();
  std::atomic<std::size_t> made = 0;
  SendRecords(request.ccx, kGroups, 1, [&](std::size_t begin, std::size_t end) {
    made += end - begin;
    return std::vector<std::byte>((end - begin) * 100);
  });
  EXPECT_LT(made, kGroups / 2);
}

}  // namespace
}  // namespace zolt
