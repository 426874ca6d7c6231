#include "runtime/process/keys.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <set>
#include <thread>
#include <vector>

#include "host/api/files.h"

namespace zolt {
namespace {

TEST(Keys, KeepFilePermissionsWhenWrittenConcurrently) {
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

TEST(Keys, DontReuseTheNamesOfDroppedStores) {
  std::set<Text> paths;
  for (int i = 0; i < 1000; ++i) {
    Text path;
    ASSERT_TRUE(MakeFileName(U"/tmp", "keys_test", path).Ok());
    EXPECT_TRUE(RemovePath(path).Ok());
    EXPECT_TRUE(paths.insert(path).second);
  }
}

}  // namespace
}  // namespace zolt
