// Topic names.
#include "engines/texts/topics.h"

#include <gtest/gtest.h>

#include "host/api/interruption.h"

namespace zolt {
namespace {

// Each term occurs in one text.
Terms TermsOf(const std::vector<std::string>& texts) {
  // The texts must differ, because equal ones would share a key while the counts below have one
  // element per text.
  TextKeys keys;
  for (const std::string& text : texts) (void)keys.FindOrAdd({text, 0});
  Terms terms(keys, std::vector<TermCounts>(texts.size(), {1, 1, 0}), {}, Terms::SeveralBases::Merged);
  terms.ApplyList({}, false, false);
  terms.FindRoots();
  // Without merged terms, the totals are simply each term's own counts.
  terms.totals = terms.counts;
  terms.weights.assign(texts.size(), 1);
  terms.Number(1);
  return terms;
}

TEST(Topics, HaveNumbersOfEqualLength) {
  const Terms terms = TermsOf({"ant", "bee"});
  // In the second topic, bee has 0.7 and ant less, so the order of the names is reversed there.
  const TextSpace space{2, {2, 1}, {0.5, 0, 0.1, 0.7}};
  EXPECT_EQ(Topics(terms, space, true, 1)[1].name, "bee");
  EXPECT_EQ(Topics(terms, space, true, 2)[0].name, "ant, bee");
  // Five terms are asked for but two exist. The three missing ones stay empty and keep their
  // separators.
  EXPECT_EQ(Topics(terms, space, true, 5)[1].name, "bee, ant, , , ");
  EXPECT_EQ(Topics(TermsOf({}), {1, {1}, {}}, true, 5)[0].name, "");
}

// Clients choose the number of terms in a name.
TEST(Topics, CheckMemoryForLongNames) {
  constexpr std::uint32_t kTerms = 20'000;
  std::vector<std::string> texts;
  for (std::uint32_t i = 0; i < kTerms; ++i) texts.push_back(std::string(100, 'a') + std::to_string(i));
  const Terms terms = TermsOf(texts);
  const TextSpace space{1, {1}, std::vector<double>(kTerms, 0.1)};
  // Two terms of 100 letters and five digits, plus a separator of two characters, make 212.
  EXPECT_EQ(Topics(terms, space, true, 2)[0].name.size(), 2 * 105 + 2u);

  // Refuses any request for memory from here on, so it must come after the short names above.
  const Interruption asked([](std::size_t bytes) { return bytes > 0 ? ZOLT_E_NO_MEMORY : Status(); });
  EXPECT_THROW(Topics(terms, space, true, kTerms), Interrupted);
}

}  // namespace
}  // namespace zolt
