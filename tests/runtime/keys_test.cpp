#include "runtime/host/keys.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <thread>
#include <vector>

namespace zolt {
namespace {

TEST(Keys, ThatManyWriteAtOnceLeaveTheRightsOfNewFilesAlone) {
  const mode_t before = umask(022);
  std::vector<std::jthread> writers;
  for (int writer = 0; writer < 8; ++writer) {
    writers.emplace_back([] {
      for (int i = 0; i < 20'000; ++i) (void)WriteKey({U"/no/such/directory", 1}, 0);
    });
  }
  writers.clear();
  EXPECT_EQ(umask(before), 022u);
}

}  // namespace
}  // namespace zolt
