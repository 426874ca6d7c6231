// Many large groups, compared with simple loops, on first and repeated use.
#include <gtest/gtest.h>

#include <bit>
#include <map>
#include <random>

#include "groups/hash_aggregation.h"
#include "numeric/statistics/summary_stats.h"
#include "tables/columns/row_layout.h"

namespace zolt {
namespace {

using Random = std::mt19937_64;
using SumsOfGroups = ColumnsPerGroup<SummaryStats>;

constexpr int kAggregatedRows = 400'000;
// Offsets follow the order in which the layout gets its variables: number at 0, added at 8 and
// text at 16.
constexpr ValueLocation kNumberKey{.isText = false, .offset = 0}, kAdded{.isText = false, .offset = 8};
constexpr std::int32_t kTextKeyOffset = 16;

// Grouping columns, and whether their keys are numbered in a table that all threads share.
struct KeysOfRows {
  const char* name;
  std::int32_t textLength;                    // 0: no text key
  double (*number)(int row, Random& random);  // null: no numeric key
  unsigned texts = 1;
  bool keepsMissing = false;
  bool usesSharedTable = true;
};

double WholeWithOthers(int, Random& random) {
  const double others[] = {-0.0,     0.5,      2999.999999999,   1e300, -1e9,
                           HUGE_VAL, kMissing, MissingOfRank(5), 5e-324};
  // About 80 of the 400,000 rows get one of these special values; the rest are whole numbers from
  // -3000 to 2999.
  return random() % 5000 == 0 ? others[random() % std::size(others)]
                              : static_cast<double>(random() % 6000) - 3000;
}
double Eighths(int, Random& random) {
  return random() % 50 ? static_cast<double>(random() % 6000) / 8 : kMissing;
}
double Hundred(int, Random& random) { return static_cast<double>(random() % 100); }
// Sampling only covers the beginnings of chunks.
double ManyMoreThanSampled(int row, Random& random) {
  // The rows are seen as 64 sections of 400,000 / 64 = 6250. The first 300 of each draw from 6000
  // whole numbers, while every later row has a number of its own, such as 300.5 for row 300.
  return row % (kAggregatedRows / 64) < 300 ? static_cast<double>(random() % 6000) : row + 0.5;
}

// The lengths 44 and 45 lie on both sides of the limit for texts in the shared table.
const KeysOfRows kKeysOfRows[] = {
    {"whole numbers", 0, WholeWithOthers},
    {"whole and missing numbers", 0, WholeWithOthers, 1, true},
    {"fractions", 0, Eighths},
    {"short texts", 4, nullptr, 6000},
    {"texts", 12, nullptr, 6000},
    {"blank texts", 13, nullptr, 6000, true},
    {"long texts", 44, nullptr, 6000},
    {"too long texts", 45, nullptr, 6000, false, false},
    {"two keys", 5, Hundred, 60},
    {"too many", 0, ManyMoreThanSampled, 1, false, false},
};

class SharedTableAggregationTest : public testing::TestWithParam<KeysOfRows> {
 protected:
  SharedTableAggregationTest() {
    const auto [name, textLength, number, texts, keepsMissing, usesSharedTable] = GetParam();
    // The number comes before the text, and the strings used as keys in expected and in Ask join
    // their parts in the same order.
    if (number) keys.push_back({.place = kNumberKey, .keepsMissing = keepsMissing, .byValue = true});
    if (textLength > 0) {
      const ValueLocation place{.isText = true, .offset = kTextKeyOffset, .length = textLength};
      keys.push_back({.place = place, .width = std::size_t(textLength), .keepsMissing = keepsMissing});
    }
    RowLayout layout;
    layout.AddNumVar(U"number");
    layout.AddNumVar(U"added");
    layout.AddChrVar(U"text", std::max(textLength, 1));
    RowWriter writer(layout);
    Random random(7);
    std::vector<RowMark> marks;
    for (int row = 0; row < kAggregatedRows; ++row) {
      const double value = number ? number(row, random) : 0, added = static_cast<double>(random() % 1000) / 7;
      const auto level = random() % texts;
      std::string text = level > 0 ? std::to_string(level) : "";
      // Level 37 with length 5 becomes "   37", and level 0 is all blanks, which is a missing
      // text. Without a text key, texts is 1 and both sizes are 0, so nothing is inserted.
      text.insert(0, std::size_t(textLength) - text.size(), ' ');  // texts differ at the end
      writer.Add(value).Add(added).Add(text);
      // Deletes every seventh row of the second half, which the plain sums then leave out.
      marks.push_back(row > kAggregatedRows / 2 && row % 7 == 0 ? RowMark::Deleted : RowMark::Live);
      const bool isMissing = IsMissing(value) || (textLength > 0 && level == 0);
      if (marks.back() != RowMark::Live || (isMissing && !keepsMissing)) continue;
      // Adding 0.0 turns -0.0 into 0, so both zeros have the same bytes and count as one key.
      // Missing values keep their bits, which may tell them apart.
      const double key = IsMissing(value) ? value : value + 0.0;
      expected[(number ? std::string(reinterpret_cast<const char*>(&key), sizeof key) : "") + text].Add(
          added);
    }
    file = std::make_unique<TableFile>(layout.RowLength(), MemoryLimit{0, 0});
    file->ShareBlock(file->MakeBlock(writer.Take()), RowMarks::Of(marks));
  }

  // Returns the keys and the bits of their sums, in the order of partitions.
  std::vector<std::pair<std::string, std::uint64_t>> Ask(std::size_t threads) {
    ThreadCache cache(*host);
    ThreadPool pool(cache, threads);
    const RowSource source{file.get()};
    const SumsOfGroups fresh(std::span(&kAdded, 1));
    Groups<SumsOfGroups> groups(keys, fresh, 64);
    EXPECT_TRUE(HashAggregation<SumsOfGroups>(pool, source, keys)
                    .Run(groups, fresh, [](const GroupKeys&) { return true; })
                    .Ok());
    std::vector<std::pair<std::string, std::uint64_t>> found;
    std::size_t wrong = 0;
    for (std::size_t partition = 0; partition < groups.partitions.size(); ++partition) {
      const auto& [its, states] = groups.partitions[partition];
      for (std::uint32_t group = 0; group < its.Size(); ++group) {
        std::string key;
        for (std::size_t i = 0; i < keys.size(); ++i) key += its.Column(i).Raw(its.Level(group, i));
        // Count and minimum must match exactly, while the sum may deviate by a relative 1e-12,
        // because the plain loop adds in row order. A key that the loop has not seen makes at
        // throw.
        const SummaryStats &mine = states[group][0], &plain = expected.at(key);
        wrong +=
            mine.n != plain.n || mine.min != plain.min || std::abs(mine.sum - plain.sum) > 1e-12 * plain.sum;
        wrong += its.PartitionOf(group, groups.partitions.size()) != partition;
        // Keeps bits instead of values, so calls with other numbers of threads must reproduce each
        // sum to the last bit, and the groups in the same sequence.
        found.emplace_back(key, std::bit_cast<std::uint64_t>(mine.sum));
      }
    }
    EXPECT_EQ(wrong, 0u);
    EXPECT_EQ(found.size(), expected.size());
    return found;
  }

  const std::unique_ptr<QJHandle> host = CreateHostHandle();
  std::vector<KeyColumn> keys;
  std::unique_ptr<TableFile> file;
  std::map<std::string, SummaryStats> expected;
};

TEST_P(SharedTableAggregationTest, IsExactWithAnyThreadsAndWithCaches) {
  const auto first = Ask(5);
  EXPECT_EQ(file->columns.Bytes(), 0u) << "A single query must leave nothing in the cache.";
  EXPECT_TRUE(Ask(3) == first);
  // The second query leaves at least one 4-byte number per row, 1,600,000 bytes in all, if the
  // keys suit the shared table, and less otherwise. The third one then runs with these columns
  // present.
  EXPECT_EQ(file->columns.Bytes() >= kAggregatedRows * sizeof(std::uint32_t), GetParam().usesSharedTable);
  EXPECT_TRUE(Ask(1) == first);
  (void)CachedColumns::ReleaseUnused();
  EXPECT_EQ(file->columns.Bytes(), 0u);
}

INSTANTIATE_TEST_SUITE_P(Keys, SharedTableAggregationTest, testing::ValuesIn(kKeysOfRows),
                         [](const auto& each) {
                           std::string name = each.param.name;
                           // Names of parameterized tests may contain only letters, digits and
                           // underscores.
                           std::ranges::replace(name, ' ', '_');
                           return name;
                         });

}  // namespace
}  // namespace zolt
