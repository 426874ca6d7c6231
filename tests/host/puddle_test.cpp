#include <gtest/gtest.h>

#include <vector>

#include "host/api/parallel.h"

namespace zolt {
namespace {

TEST(Puddle, EveryItemRunsOnceInEveryLoop) {
  for (const int threads : {0, 1, 2, 8}) {
    const auto puddle = CreatePuddle(threads);
    std::vector<int> runs(50), expected(50);
    for (int loop = 0; loop < 2000; ++loop) {
      const int items = loop % 51;
      // Unsynchronized writes: the end of a loop must make them visible here.
      puddle->Run(items, [&](int item) { runs[item] += loop; });
      for (int item = 0; item < items; ++item) expected[item] += loop;
      ASSERT_EQ(runs, expected) << "loop " << loop << " on " << threads;
    }
  }
}

}  // namespace
}  // namespace zolt
