// What topics are called.
#include "engines/texts/topics.h"

#include <gtest/gtest.h>

#include "host/api/interruption.h"

namespace zolt {
namespace {

// Clients say how many terms a name has.
TEST(Topics, AskForMemoryBeforeNamesGrowLong) {
  constexpr std::uint32_t kTerms = 20'000;
  TextKeys keys;
  for (std::uint32_t i = 0; i < kTerms; ++i) {
    (void)keys.FindOrAdd({std::string(100, 'a') + std::to_string(i), 0});
  }
  Terms terms(keys, std::vector<TermCounts>(kTerms, {1, 1, 0}), {});
  terms.ApplyList({}, false, false);
  terms.FindRoots();
  terms.totals = terms.counts;
  terms.weights.assign(kTerms, 1);
  terms.Number(1);
  const TextSpace space{1, {1}, std::vector<double>(kTerms, 0.1)};
  EXPECT_EQ(Topics(terms, space, true, 2)[0].name.size(), 2 * 105 + 2u);

  const Interruption asked([](std::size_t bytes) { return bytes > 0 ? ZOLT_E_NO_MEMORY : Status(); });
  EXPECT_THROW(Topics(terms, space, true, kTerms), Interrupted);
}

}  // namespace
}  // namespace zolt
