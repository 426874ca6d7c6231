#include "groups/buffered_rows.h"

#include <gtest/gtest.h>

#include "tables/active_requests.h"

namespace zolt {
namespace {

// Rows often come in the order of their keys. Then each thread fills only one of its buffers.
TEST(BufferedRowsTest, RequestMemoryForOneBufferWithAllRowsIfManyThreadsRun) {
  constexpr std::size_t kBuffers = 64, kRows = 30'000, kLength = 16, kThreads = 32;
  activeRequests.Add(kThreads);
  std::size_t requested = 0;
  const Interruption counted([&](std::size_t bytes) { return requested += bytes, Status(); });
  std::vector<BufferedRows> buffers = BufferedRows::CreateMany(kBuffers, kRows, kLength);
  const std::size_t atFirst = requested;
  EXPECT_GE(atFirst, kRows * kLength);
  for (std::size_t row = 0; row < kRows; ++row) (void)buffers.front().Add(kLength);
  EXPECT_GE(requested - atFirst, kRows * kLength * 9 / 10);
  activeRequests.Remove(kThreads);
}

}  // namespace
}  // namespace zolt
