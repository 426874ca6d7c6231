#include "numeric/statistics/selection.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

namespace zolt {
namespace {

TEST(SelectionTest, PartitionsValuesByRank) {
  std::mt19937 random(7);
  for (const std::size_t size : {1u, 2u, 12u, 13u, 100u, 1000u}) {
    for (const unsigned different : {1u, 2u, 10u, 1'000'000u}) {
      std::vector<double> drawn(size);
      for (double& value : drawn) value = static_cast<double>(random() % different) - 3;
      std::vector<double> ascending = drawn, organPipe = drawn;
      std::ranges::sort(ascending);
      std::ranges::sort(organPipe);
      std::reverse(organPipe.begin() + static_cast<std::ptrdiff_t>(size / 2), organPipe.end());
      for (const std::vector<double>& values : {drawn, ascending, organPipe}) {
        for (std::size_t place = 0; place < size; place += 1 + size / 20) {
          std::vector<double> divided = values;
          SelectNth(divided, place);
          const auto at = divided.begin() + static_cast<std::ptrdiff_t>(place);
          ASSERT_EQ(*at, ascending[place]) << size << ' ' << different << ' ' << place;
          ASSERT_TRUE(std::all_of(divided.begin(), at, [&](double value) { return value <= *at; }));
          ASSERT_TRUE(std::all_of(at, divided.end(), [&](double value) { return value >= *at; }));
          std::ranges::sort(divided);
          ASSERT_EQ(divided, ascending);
        }
      }
    }
  }
}

}  // namespace
}  // namespace zolt
