/*
 * Checks small helpers against independent results: random numbers against fixed ones, the
 * stepwise enumeration of subsets against a sorted list of all of them, and name lists and missing
 * values against hand-made samples.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "host/api/missing.h"
#include "runtime/text/strings.h"
#include "runtime/util/banker.h"
#include "runtime/util/random.h"

namespace zolt {
namespace {

TEST(Random, FollowsItsSequence) {
  std::uint32_t state = 1;
  EXPECT_EQ(qjRand(state), 397204094);
  EXPECT_EQ(qjRand(state), 2083249653);
  // This state is -1 modulo 2147483647, so the result mirrors the one for state 1: 2147483647 -
  // 397204094 = 1750279553.
  state = 2147483646;
  EXPECT_EQ(qjRand(state), 1750279553);
  state = 0;
  EXPECT_GT(qjRand(state), 0);
}

// Takes each number below 2^n as a set of bits, then sorts by size and, within a size, by members.
// For n = 2 this gives {}, {0}, {1}, {0, 1}.
std::vector<std::vector<std::int64_t>> AllSubsets(std::size_t n) {
  std::vector<std::vector<std::int64_t>> subsets;
  for (std::size_t bits = 0; bits < std::size_t{1} << n; ++bits) {
    std::vector<std::int64_t> members;
    for (std::size_t i = 0; i < n; ++i) {
      if (bits >> i & 1) members.push_back(static_cast<std::int64_t>(i));
    }
    subsets.push_back(std::move(members));
  }
  std::ranges::sort(subsets, [](const auto& a, const auto& b) {
    return a.size() != b.size() ? a.size() < b.size() : a < b;
  });
  return subsets;
}

TEST(Banker, VisitsAllSubsetsInOrder) {
  for (const std::size_t n : {1, 5, 8, 11}) {
    std::vector<std::uint8_t> mask((n + 7) / 8);
    std::vector<std::int64_t> listed;
    for (const auto& expected : AllSubsets(n)) {
      std::vector<std::int64_t> members;
      for (std::size_t i = 0; i < n; ++i) {
        // Member 0 is the highest bit of the first byte, so member 9 is 0x40 in the second one.
        if (mask[i / 8] & 0x80 >> i % 8) members.push_back(static_cast<std::int64_t>(i));
      }
      ASSERT_EQ(members, expected);
      // NextBankerIdx stays within one size, so the first subset of the next size is taken from
      // the expected ones.
      if (listed.size() == expected.size()) {
        NextBankerIdx(listed, static_cast<std::int64_t>(n));
      } else {
        listed = expected;
      }
      ASSERT_EQ(listed, expected);
      NextBanker(mask, n);
    }
    // The loop has already stepped once from the full set; another step must change nothing.
    const auto last = mask;
    NextBanker(mask, n);
    EXPECT_EQ(mask, last);
    NextBankerIdx(listed, static_cast<std::int64_t>(n));
    EXPECT_EQ(listed.size(), n);
  }
}

TEST(Banker, ReturnsWhereSubsetsDiffer) {
  const std::uint8_t a[] = {0b10110000};
  const std::uint8_t b[] = {0b10010000};
  // Counted from the highest bit, the masks 1011 and 1001 first differ at member 2, and one
  // member, 0, comes before it. Equal masks give n.
  EXPECT_EQ(CompareBanker(a, b, 4).first, 2u);
  EXPECT_EQ(CompareBanker(a, b, 4).before, 1u);
  EXPECT_EQ(CompareBanker(a, a, 4).first, 4u);
}

TEST(Names, AreFoundInPackedLists) {
  const TextView list(U"x\0abc\0", 6);
  EXPECT_TRUE(CheckNameInList(U"ABC", list));
  EXPECT_FALSE(CheckNameInList(U"ABC", list.substr(0, 2)));
  EXPECT_FALSE(CheckNameInList(U"ab", list));
  EXPECT_FALSE(CheckNameInList(U"", U""));
}

TEST(MissingValues, HaveCharacters) {
  // Missing values are NaNs, which never compare equal, hence the comparisons of ranks and bits.
  EXPECT_EQ(MissingRank(skMissVal('b')), MissingRank(skMissVal('B')));
  EXPECT_EQ(std::bit_cast<std::uint64_t>(skMissVal('A')), 0xFFFFFD0000000000u);
  EXPECT_EQ(std::bit_cast<std::uint64_t>(skMissVal('Z')), 0xFFFFE40000000000u);
  EXPECT_EQ(std::bit_cast<std::uint64_t>(skMissVal('-')), kMissingUnderscoreBits);
  EXPECT_EQ(std::bit_cast<std::uint64_t>(skMissVal('?')), kMissingBits);
  const double values[] = {1, 2, kMissing};
  EXPECT_TRUE(skMissArray(values));
  EXPECT_FALSE(skMissArray(std::span(values, 2)));
}

}  // namespace
}  // namespace zolt
