// Limits for the number of frequent patterns, on one process and on grids.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <random>
#include <thread>

#include "engines/rules/shared_search.h"
#include "tests/thread_grid.h"

namespace zolt {
namespace {

// The lowest count of any generated pattern, so without a limit all of them are stored.
constexpr std::uint32_t kLeast = 5;

// Patterns by their first item, with more rare ones than frequent ones.
std::vector<std::vector<FrequentPattern>> MakePatterns() {
  std::mt19937 random(1);
  std::vector<std::vector<FrequentPattern>> patterns(60);
  for (std::uint32_t item = 0; item < patterns.size(); ++item) {
    // One pattern of a single item, with a count above that of any pair. The limit applies to
    // larger patterns only, so the test below leaves these out of its counts.
    patterns[item].push_back({1, item, 2'000'000});
    for (std::size_t i = random() % 12'000; i > 0; --i) {
      // The base of the power lies between 0.0001 and 0.9999, so counts range from kLeast to
      // nearly 800,000 and low ones prevail: 0.5 gives 5 / 0.406, which is cut to 12.
      const auto count = static_cast<std::uint32_t>(kLeast / std::pow((random() % 9999 + 1) / 1e4, 1.3));
      patterns[item].push_back({2, item, count});
    }
  }
  return patterns;
}

struct Outcome {
  Status status;
  // Set only if the search failed. It is 0 if no higher minimum can be suggested.
  std::optional<double> higherLeast;
  std::size_t stored = 0;
  bool operator==(const Outcome&) const = default;
};

// Two threads of each process search for the patterns that begin with the items of this process.
std::vector<Outcome> Search(int processes, double most,
                            const std::vector<std::vector<FrequentPattern>>& patterns) {
  // Each process writes only the element of its own rank, so no lock is needed.
  std::vector<Outcome> outcomes(static_cast<std::size_t>(processes));
  RunInGrid(processes, [&](Communicator& grid) {
    PatternLimit limit(grid, kLeast, most);
    std::vector<FrequentPatterns> found(patterns.size());
    const auto rank = static_cast<std::size_t>(grid.Rank()), step = static_cast<std::size_t>(grid.Size());
    const auto search = [&] {
      std::array<Status, 2> ends;
      {
        // The inner block ends the life of the threads, which joins them, before their results are
        // read.
        std::vector<std::jthread> threads;
        for (std::size_t thread = 0; thread < ends.size(); ++thread) {
          threads.emplace_back([&, thread] {
            ends[thread] = Attempt([&] {
              PatternOutput output(limit);
              // Items are dealt out in turn, so exactly one thread writes each found[i]. With 5
              // processes, the threads of rank 1 take items 1, 11, 21 and 6, 16, 26.
              for (std::size_t i = rank + thread * step; i < patterns.size(); i += ends.size() * step) {
                for (const FrequentPattern& each : patterns[i]) {
                  // The minimum is asked for before each pattern, so a change during the search
                  // takes effect at once.
                  if (each.count >= output.Least()) output.Add(found[i], each);
                }
              }
              return Status();
            });
          });
        }
      }
      return ends[0].Failed() ? ends[0] : ends[1];
    };
    Outcome& outcome = outcomes[rank];
    outcome.status = limit.Run(grid, found, search);
    if (outcome.status.Failed()) outcome.higherLeast = limit.higherLeast;
    std::int64_t stored = 0;
    for (const FrequentPatterns& some : found) stored += std::ssize(some.sets);
    // The sum covers the whole grid, so every process reports the same number.
    if (outcome.status.Ok()) outcome.stored = static_cast<std::size_t>(grid.Sum(stored));
  });
  return outcomes;
}

// Whether only the first six binary digits differ from 0.
bool IsRound(std::uint32_t count) {
  while (count >= 64) {
    if (count % 2 != 0) return false;
    count /= 2;
  }
  return true;
}

TEST(PatternLimitTest, FindsTheSameMinimumOnAnyGrid) {
  const auto patterns = MakePatterns();
  std::vector<std::uint32_t> counts;
  std::size_t all = 0;
  for (const std::vector<FrequentPattern>& some : patterns) {
    all += some.size();
    for (const FrequentPattern& each : some) {
      if (each.size > 1) counts.push_back(each.count);
    }
  }
  std::ranges::sort(counts);
  for (const double most : {1e9, 300'000., 200'000., 5'000., 90.}) {
    Outcome expected{{}, {}, all};
    if (static_cast<double>(counts.size()) > most) {
      // The expected suggestion is the lowest round minimum that leaves at most an eighth of the
      // limit: for 5,000, no more than 625 pairs. If it leaves none at all, 0 is expected.
      std::uint32_t least = kLeast;
      // The binary search relies on the counts being sorted above.
      const auto reach = [&] { return counts.end() - std::ranges::lower_bound(counts, least); };
      while (!IsRound(least) || static_cast<double>(reach()) > most / 8) ++least;
      expected = {ZOLT_E_MEMORY_LIMIT, reach() > 0 ? least : 0};
    }
    for (const int processes : {1, 2, 5}) {
      SCOPED_TRACE(testing::Message() << most << " patterns, " << processes << " processes");
      for (const Outcome& found : Search(processes, most, patterns)) {
        EXPECT_EQ(found.status, expected.status);
        EXPECT_EQ(found.higherLeast, expected.higherLeast);
        EXPECT_EQ(found.stored, expected.stored);
      }
    }
  }
}

TEST(PatternLimitTest, SuggestsNothingIfAllPatternsHaveTheSameCount) {
  // There are 10,000 pairs for a limit of 5,000. A minimum up to 77 keeps all of them and a higher
  // one keeps none, so no useful suggestion exists.
  const std::vector patterns(10, std::vector<FrequentPattern>(1'000, {2, 0, 77}));
  const Outcome found = Search(1, 5'000, patterns)[0];
  EXPECT_EQ(found.status, ZOLT_E_MEMORY_LIMIT);
  EXPECT_EQ(found.higherLeast, 0);
}

}  // namespace
}  // namespace zolt
