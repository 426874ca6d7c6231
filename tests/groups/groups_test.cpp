// Grouping, compared with simple loops over the same rows.
#include "groups/order.h"

#include <gmock/gmock.h>

#include <map>
#include <random>
#include <set>
#include <thread>

#include "groups/by_value.h"
#include "groups/hash_aggregation.h"
#include "groups/merge_groups.h"
#include "host/api/missing.h"
#include "numeric/statistics/summary_stats.h"
#include "tables/columns/row_layout.h"
#include "tests/thread_grid.h"

namespace zolt {
namespace {

using testing::ElementsAre;

// Aggregate state that counts the rows of a group.
struct RowCount {
  std::int64_t rows = 0;
  double last = 0;  // number of the last row, which shows the order in which rows and states were added
  void AddRow(const SelectedRows& batch, std::size_t i) {
    ++rows;
    last = static_cast<double>(batch.Number(i));
  }
  // Takes the other's last row without comparing, so merging states out of row order leaves a
  // different number than the simple loop finds, and the comparison of last fails.
  void Merge(const RowCount& other) {
    rows += other.rows;
    last = other.last;
  }
};

// Rows of a text of up to 11 bytes and two numbers.
struct Rows {
  struct Row {
    std::string text;
    double x, y;
  };
  // Keeps the rows for the simple loops and writes a copy of them to a table. The table does not
  // follow later changes to rows, so a test that edits them has to build a new Rows from them.
  explicit Rows(const std::vector<Row>& itsRows) : rows(itsRows) {
    layout.AddChrVar(U"text", 11);
    layout.AddNumVar(U"x");
    layout.AddNumVar(U"y");
    static const MemoryLimit noLimit{0, 0};
    file = std::make_unique<TableFile>(layout.RowLength(), noLimit);
    RowWriter writer(layout);
    for (const Row& row : rows) writer.Add(row.text).Add(row.x).Add(row.y);
    EXPECT_TRUE(file->AddBufToFile(writer.Take()).Ok());
  }
  // Returns the same rows for the same arguments, because the seed is fixed and initializers in
  // braces are evaluated from left to right. x is a whole number from -9000 to 33,949, and about
  // one in nine is missing; y is a multiple of 1/4, for example 0 to 9.75 if numbers is 40.
  static Rows Random(int count, int texts, int numbers) {
    std::mt19937 random(7);
    std::vector<Row> rows;
    for (int i = 0; i < count; ++i) {
      const double x = static_cast<double>(random()) / 1e5 - 9000;
      rows.push_back({"t" + std::to_string(random() % static_cast<unsigned>(texts)),
                      random() % 9 ? std::floor(x) : kMissing,
                      static_cast<double>(random() % static_cast<unsigned>(numbers)) / 4});
    }
    return Rows(rows);
  }

  std::vector<Row> rows;
  RowLayout layout;
  std::unique_ptr<TableFile> file;
};
// Must match the layout in Rows: the text takes bytes 0 to 10, and x starts at 16, the next
// multiple of 8.
constexpr ValueLocation kText{.isText = true, .offset = 0, .length = 11}, kX{.isText = false, .offset = 16},
    kY{.isText = false, .offset = 24};

class GroupsTest : public testing::Test {
 protected:
  // Groups the rows in one pass. The result outlives the pool and the thread cache, and callers
  // also pass temporary Rows that are gone after the statement, so the groups must not refer to
  // the memory of any of them.
  Groups<StatePerGroup<RowCount>> Find(const Rows& rows, const std::vector<KeyColumn>& keys,
                                       std::size_t threads = 3, std::size_t partitions = 64) {
    ThreadCache cache(*host);
    ThreadPool pool(cache, threads);
    const RowSource source{rows.file.get()};
    const StatePerGroup<RowCount> fresh;
    Groups<StatePerGroup<RowCount>> groups(keys, fresh, partitions);
    HashAggregation<StatePerGroup<RowCount>> pass(pool, source, keys);
    EXPECT_TRUE(pass.Run(groups, fresh, [](const GroupKeys&) { return true; }).Ok());
    return groups;
  }

  const std::unique_ptr<QJHandle> host = CreateHostHandle();
};

// Describes each group by its texts, each followed by a bar, and its row count, such as "a|
// 1|2". Only trailing blanks are cut, so numbers stay right-aligned and a blank text becomes
// empty. The order needs one element per key, since its size decides how many texts are shown; if
// it is empty, only the count remains.
std::vector<std::string> TextsOf(const Groups<StatePerGroup<RowCount>>& groups,
                                 const std::vector<LevelOrder>& order) {
  std::vector<std::string> texts;
  for (const GroupPlace group : OrderGroups(groups, order)) {
    std::string& text = texts.emplace_back();
    for (std::size_t i = 0; i < order.size(); ++i) (text += TrimRight(groups.Text(group, i))) += '|';
    text += std::to_string(groups[group].rows);
  }
  return texts;
}

TEST_F(GroupsTest, MatchASimpleLoop) {
  const Rows rows = Rows::Random(100'000, 700, 40);
  std::map<std::string, RowCount> expected;
  for (std::size_t i = 0; i < rows.rows.size(); ++i) {
    const auto& [text, x, y] = rows.rows[i];
    // Rows with a missing key are dropped unless keepsMissing is set, so the loop skips them too.
    if (IsMissing(x)) continue;
    // Joins the texts that the three keys should get, without padding: a row with text t5, y 3.25
    // and x -12 counts for "t5|3.25|-".
    RowCount& group = expected[text + "|" + NumberToText(y, 12) + "|" + (x < 0 ? "-" : "")];
    ++group.rows;
    group.last = static_cast<double>(i);
  }
  struct Sign final : Format {
    bool IsNumeric() const override { return true; }
    int UsualWidth() const override { return 1; }
    void Write(double value, std::span<char> field) const override { field[0] = value < 0 ? '-' : ' '; }
  };
  const std::vector<KeyColumn> keys{{.place = kText, .width = 11},
                                    {.place = kY},
                                    {.place = kX, .format = std::make_shared<Sign>(), .width = 1}};
  for (const std::size_t threads : {1, 2, 8}) {
    const auto groups = Find(rows, keys, threads);
    EXPECT_EQ(groups.Size(), expected.size());
    for (const GroupPlace group : OrderGroups(groups, std::vector<LevelOrder>(3))) {
      std::string key;
      for (std::size_t i = 0; i < 3; ++i) {
        const std::string text(TrimRight(groups.Text(group, i)));
        // If x is not negative, its text is blank and find_first_not_of returns npos; min turns
        // that into the size, because substr throws beyond the end.
        key += (i ? "|" : "") + text.substr(std::min(text.find_first_not_of(' '), text.size()));
      }
      EXPECT_EQ(groups[group].rows, expected[key].rows) << key;
      EXPECT_EQ(groups[group].last, expected[key].last) << key;
    }
  }
}

// Rows are buffered until their groups are looked up in batches, in particular those of one frequent group.
TEST_F(GroupsTest, MatchASimpleLoopForManyGroups) {
  Rows rows = Rows::Random(200'000, 50'000, 60'000);
  // About 30,000 of the 200,000 rows get the text t0, since y is at most 9000 in three fifths of
  // every fourth row. The others of these, about 20,000, lose their text and are dropped as
  // missing when the text is the key.
  for (std::size_t i = 0; i < rows.rows.size(); i += 4) rows.rows[i].text = rows.rows[i].y > 9000 ? "" : "t0";
  rows = Rows(rows.rows);
  const std::vector<ValueLocation> columns{kX, kY};
  const ColumnsPerGroup<SummaryStats> fresh(columns);
  // Groups by one key and compares the statistics of x and y. keyOf returns the raw key of a row,
  // or an empty string for a row that the grouping drops.
  const auto check = [&](const KeyColumn& key, auto keyOf) {
    std::map<std::string, std::array<SummaryStats, 2>> expected;
    for (const Rows::Row& row : rows.rows) {
      const std::string text = keyOf(row);
      if (text.empty()) continue;
      expected[text][0].Add(row.x);
      expected[text][1].Add(row.y);
    }
    for (const std::size_t threads : {1, 3}) {
      ThreadCache cache(*host);
      ThreadPool pool(cache, threads);
      const RowSource source{rows.file.get()};
      const std::vector<KeyColumn> keys{key};
      Groups<ColumnsPerGroup<SummaryStats>> groups(keys, fresh, 64);
      HashAggregation<ColumnsPerGroup<SummaryStats>> pass(pool, source, keys);
      ASSERT_TRUE(pass.Run(groups, fresh, [](const GroupKeys&) { return true; }).Ok());
      ASSERT_EQ(groups.Size(), expected.size());
      for (const GroupPlace group : OrderGroups(groups, std::vector<LevelOrder>(1))) {
        const std::string_view raw = groups.Keys(group).Column(0).Raw(group.number);
        // Texts are padded to 11 bytes and have to be trimmed, but the 8 bytes of a number must
        // stay whole, as the last one may equal a blank.
        const auto found = expected.find(std::string(key.place.isText ? TrimRight(raw) : raw));
        ASSERT_NE(found, expected.end());
        for (std::size_t i = 0; i < 2; ++i) {
          const SummaryStats &mine = groups[group][i], &its = found->second[i];
          // Counts and extremes do not depend on the order of addition and must be equal. Sums can
          // be rounded differently when threads add parts of them, hence the tolerance.
          ASSERT_EQ(std::tie(mine.n, mine.nMiss, mine.min, mine.max),
                    std::tie(its.n, its.nMiss, its.min, its.max));
          ASSERT_NEAR(mine.sum, its.sum, 1e-9 * std::abs(its.sum));
        }
      }
    }
  };
  check({.place = kText, .width = 11}, [](const Rows::Row& row) { return row.text; });
  const auto bytesOf = [](const Rows::Row& row) {
    return std::string(reinterpret_cast<const char*>(&row.y), sizeof row.y);
  };
  check({.place = kY, .byValue = true}, bytesOf);
  // Here the texts decide, but multiples of 1/4 below 15,000 all have different ones, so the
  // groups are the same as by value.
  check({.place = kY}, bytesOf);
}

TEST_F(GroupsTest, IncludeOrSkipMissingKeys) {
  const Rows rows({{"a", 1, 0},
                   {"", 1, 0},
                   {"a", kMissing, 0},
                   {"a", skMissVal('B'), 0},
                   {"a", 1, 0},
                   {"b", -0.0, 0},
                   {"b", 0, 0}});
  const std::vector<LevelOrder> byText(2), byValue{{}, {.byValue = true}};
  std::vector<KeyColumn> keys{{.place = kText, .width = 11}, {.place = kX}};
  EXPECT_THAT(TextsOf(Find(rows, keys), byText), ElementsAre("a|           1|2", "b|           0|2"));
  for (KeyColumn& key : keys) key.keepsMissing = true;
  EXPECT_THAT(TextsOf(Find(rows, keys), byValue),
              ElementsAre("|           1|1", "a|           .|1", "a|          .B|1", "a|           1|2",
                          "b|           0|2"));
  EXPECT_EQ(Find(Rows({}), keys).Size(), 0u);
  // Without keys all rows are one group.
  EXPECT_EQ(TextsOf(Find(rows, {}), {}), std::vector<std::string>{"7"});
}

TEST_F(GroupsTest, AreBinned) {
  std::vector<Rows::Row> all;
  for (int i = 0; i <= 40; ++i) all.push_back({"a", i / 4.0, 0});
  all.push_back({"a", kMissing, 0});
  Bins bins;
  ASSERT_TRUE(SetBinning({.minimum = 0, .maximum = 10, .count = 3}, bins).Ok());
  const std::vector<KeyColumn> keys{{.place = kX, .keepsMissing = true, .bins = bins}};
  const auto groups = Find(Rows(all), keys);
  // The missing value has no bin; -1 only puts its count first, where the ordered groups have it
  // too. The 41 numbers from 0 to 10 follow by bin.
  std::map<std::int64_t, std::int64_t> expected{{-1, 1}};
  for (int i = 0; i <= 40; ++i) ++expected[bins.Find(i / 4.0)];
  std::vector<std::int64_t> counts, wanted;
  for (const auto& [bin, count] : expected) wanted.push_back(count);
  for (const GroupPlace group : OrderGroups(groups, std::vector<LevelOrder>(1)))
    counts.push_back(groups[group].rows);
  EXPECT_EQ(counts, wanted);
}

// Shows numbers without decimals, so that different ones have the same text.
struct Whole final : Format {
  bool IsNumeric() const override { return true; }
  int UsualWidth() const override { return 3; }
  void Write(double value, std::span<char> field) const override { NumberToText(std::floor(value), field); }
};

TEST_F(GroupsTest, HaveTheSmallestValueOfTheirText) {
  // The texts are 1, 10, 1, 2 and 10, so there are three groups, with 1.5, 2 and 10.25 as their
  // smallest values. For both 1 and 10 the smaller value comes later, so keeping the first one
  // would fail.
  const Rows rows({{"", 1.75, 0}, {"", 10.5, 0}, {"", 1.5, 0}, {"", 2, 0}, {"", 10.25, 0}});
  const std::vector<KeyColumn> keys{{.place = kX, .format = std::make_shared<Whole>(), .width = 3}};
  const auto groups = Find(rows, keys, 1);
  std::vector<double> smallest;
  for (const GroupPlace group :
       OrderGroups(groups, std::vector<LevelOrder>{{.byValue = true, .isDescending = true}})) {
    smallest.push_back(groups.Keys(group).Column(0).Number(group.number));
  }
  EXPECT_THAT(smallest, ElementsAre(10.25, 2, 1.5));
}

// Later chunks contain smaller values for known texts.
TEST_F(GroupsTest, HaveTheSmallestValueOfTheirTextInAnyChunk) {
  std::vector<Rows::Row> all;
  // The digit before the point is i % 10, as less than 0.4 is subtracted from 0.9. Values with the
  // same digit fall as i grows, so the last ten rows have the smallest ones: for 3 it is row
  // 39,993 with about 3.50007.
  for (int i = 0; i < 40'000; ++i) all.push_back({"", i % 10 + 0.9 - i * 1e-5, 0});
  const std::vector<KeyColumn> keys{{.place = kX, .format = std::make_shared<Whole>(), .width = 3}};
  for (const std::size_t threads : {1, 3}) {
    const auto groups = Find(Rows(all), keys, threads);
    ASSERT_EQ(groups.Size(), 10u);
    for (const GroupPlace group : OrderGroups(groups, std::vector<LevelOrder>(1))) {
      const double smallest = groups.Keys(group).Column(0).Number(group.number);
      const int whole = static_cast<int>(smallest);
      EXPECT_EQ(smallest, all[static_cast<std::size_t>(39'990 + whole)].x);
    }
  }
}

// Parameter: whether some numbers share their texts.
class TextsOfValuesTest : public GroupsTest, public testing::WithParamInterface<bool> {};

TEST_P(TextsOfValuesTest, DistinguishGroups) {
  Rows rows = Rows::Random(100'000, 3, 30'000);
  std::map<std::string, double> expected;  // row counts
  for (std::size_t i = 0; i < rows.rows.size(); ++i) {
    double& y = rows.rows[i].y;
    // With false as the parameter, every third number moves to an adjacent double, up or down. A
    // number such as 3.25 keeps its text while its value differs, so there are more groups by
    // value than by text; with true both counts are equal.
    if (!GetParam() && i % 3 == 0) y = std::nextafter(y, i % 2 ? 1e9 : -1e9);
    if (i % 1000 == 0) y = kMissing;
    ++expected[rows.rows[i].text + "|" + NumberToText(y, 12)];
  }
  rows = Rows(rows.rows);
  GroupBy groupBy;
  groupBy.keys = {{.place = kText, .width = 11}, {.place = kY, .keepsMissing = true}};
  const std::vector<KeyColumn> byValue = KeysByValue(groupBy);
  ASSERT_EQ(byValue.size(), 2u);
  ThreadCache cache(*host);
  ThreadPool pool(cache, 3);
  Groups<StatePerGroup<RowCount>> groups(groupBy.keys, {}, 64);
  auto values = Find(rows, byValue);
  const std::size_t valueCount = values.Size();
  ASSERT_TRUE(GroupByTexts(pool, values, groups).Ok());
  EXPECT_EQ(valueCount == groups.Size(), GetParam());
  ASSERT_EQ(groups.Size(), expected.size());
  // Walks the partitions themselves rather than an order of groups, to check that each group is
  // stored where PartitionOf places it.
  for (std::uint32_t partition = 0; partition < 64; ++partition) {
    const GroupKeys& keys = groups.partitions[partition].keys;
    for (std::uint32_t group = 0; group < keys.Size(); ++group) {
      ASSERT_EQ(keys.PartitionOf(group, 64), partition);
      const std::string_view number = keys.Text(group, 1);
      const std::string text = std::string(TrimRight(keys.Text(group, 0))) + "|" +
                               std::string(number.substr(number.find_first_not_of(' ')));
      const auto found = expected.find(text);
      ASSERT_NE(found, expected.end()) << text;
      const GroupPlace place{partition, group};
      EXPECT_EQ(static_cast<double>(groups[place].rows), found->second) << text;
    }
  }
}
INSTANTIATE_TEST_SUITE_P(Numbers, TextsOfValuesTest, testing::Bool());

TEST_F(GroupsTest, AreOrderedIndependentlyOfThreads) {
  const Rows rows = Rows::Random(200'000, 20'000, 1000);
  const std::vector<KeyColumn> all{{.place = kText, .width = 11}, {.place = kY}};
  const std::vector<std::vector<KeyColumn>> cases{{all[0]}, {all[0], all[1]}, std::vector(5, all[0])};
  ThreadCache cache(*host);
  ThreadPool pool(cache, 3);
  for (const std::vector<KeyColumn>& keys : cases) {
    const auto groups = Find(rows, keys);
    ASSERT_GT(groups.Size(), 16'384u);  // fewer are sorted by one thread
    for (const bool isDescending : {false, true}) {
      const std::vector<LevelOrder> order(keys.size(), {.isDescending = isDescending});
      const auto textOf = [&](GroupPlace group) {
        std::string text;
        for (std::size_t i = 0; i < keys.size(); ++i) text += groups.Text(group, i);
        return text;
      };
      const std::vector<GroupPlace> places = OrderGroups(groups.AllKeys(), order, &pool);
      ASSERT_EQ(places.size(), groups.Size());
      for (std::size_t i = 1; i < places.size(); ++i) {
        const std::string before = textOf(places[i - 1]), after = textOf(places[i]);
        ASSERT_TRUE(isDescending ? after < before : before < after) << before << " " << after;
      }
    }
  }
}

TEST_F(GroupsTest, AreOrderedAcrossPartitions) {
  const std::vector<KeyColumn> keys{{.place = kText, .width = 11}, {.place = kY, .byValue = true}};
  for (const int texts : {50, 20'000}) {  // several rows per group, or hardly more than one
    const Rows rows = Rows::Random(200'000, texts, 1000);
    std::set<std::pair<std::string, double>> expected;
    // The set sorts pairs by text and then by number, the same order as requested from
    // OrderGroups, so both can be walked side by side. 50 texts and 1000 numbers give at most
    // 50,000 pairs, so at least four rows each on average; with 20,000 texts pairs rarely repeat.
    for (const Rows::Row& row : rows.rows) expected.emplace(row.text, row.y);
    for (const std::size_t threads : {1, 3}) {
      ThreadCache cache(*host);
      ThreadPool pool(cache, threads);
      const RowSource source{rows.file.get()};
      Groups<KeysAlone> groups(keys, {}, 64);
      HashAggregation<KeysAlone> pass(pool, source, keys);
      ASSERT_TRUE(pass.Run(groups, {}, [](const GroupKeys&) { return true; }).Ok());
      ASSERT_EQ(groups.Size(), expected.size());
      const std::vector<LevelOrder> order(2, {.byValue = true});
      auto next = expected.begin();
      for (const GroupPlace group : OrderGroups(groups.AllKeys(), order, &pool)) {
        const GroupKeys& its = groups.Keys(group);
        // With two keys a group number is not a key number: Level gives the number of the group's
        // key in a column, and Column looks it up.
        ASSERT_EQ(TrimRight(its.Column(0).Raw(its.Level(group.number, 0))), next->first);
        ASSERT_EQ(its.Column(1).Number(its.Level(group.number, 1)), next->second);
        ++next;
      }
    }
  }
}

// New levels need more bits in a packed key, and finally more than one word.
TEST_F(GroupsTest, KeepTheirNumbersWhileLevelsAreAdded) {
  // Each of the 20 columns needs 1 bit for 2 levels, 2 bits for 3, 4 bits for 10 and 7 bits for
  // 100, that is 20, 40, 80 and 140 bits for a whole key.
  const std::vector<KeyColumn> columns(20, {.place = kY, .byValue = true});
  const auto levels = std::make_shared<std::vector<Levels>>(columns.begin(), columns.end());
  GroupKeys keys(columns);
  keys.UseSharedLevels(levels);
  std::map<std::vector<std::uint32_t>, std::uint32_t> expected;
  std::mt19937 random(7);
  for (const std::uint32_t most : {1, 2, 3, 10, 100}) {
    for (Levels& column : *levels) {
      while (column.Size() < most) {
        const auto number = static_cast<double>(column.Size());
        const char* const bytes = reinterpret_cast<const char*>(&number);
        (void)column.Add(bytes, bytes);
      }
    }
    std::vector<std::vector<std::uint32_t>> rows(200, std::vector<std::uint32_t>(columns.size()));
    // The same level goes to the first and to one random column, and the others keep level 0. This
    // way differences also appear at the far end of a packed key.
    for (auto& row : rows) row[random() % row.size()] = row[0] = static_cast<std::uint32_t>(random()) % most;
    std::uint32_t groups[200];
    keys.FindByLevels(
        rows.size(), [&](std::size_t i, std::size_t column) { return rows[i][column]; }, groups);
    for (std::size_t i = 0; i < rows.size(); ++i) {
      // try_emplace keeps the number from the first time a row was seen, in this round or an
      // earlier one, so a group that is renumbered while keys get wider fails here.
      ASSERT_EQ(expected.try_emplace(rows[i], groups[i]).first->second, groups[i]);
    }
    ASSERT_EQ(keys.Size(), expected.size());
    for (const auto& [row, group] : expected) {
      for (std::size_t i = 0; i < row.size(); ++i) ASSERT_EQ(keys.Level(group, i), row[i]);
    }
  }
}

// Processes find different values for the same text, and so do the partitions that they merge.
TEST_F(GroupsTest, AreMergedByTextAcrossProcesses) {
  const std::vector<KeyColumn> keys{{.place = kX, .format = std::make_shared<Whole>(), .width = 3},
                                    {.place = kText, .width = 11}};
  const StatePerGroup<RowCount> fresh;
  Groups<StatePerGroup<RowCount>> groups(keys, fresh, 64);
  const std::vector<std::vector<Rows::Row>> processes{{{"a", 1.5, 0}, {"d", 2.25, 0}, {"c", 1.5, 0}},
                                                      {{"b", 1.25, 0}, {"e", 2, 0}, {"d", 1.75, 0}}};
  for (const auto& rows : processes) {
    const auto some = Find(Rows(rows), keys, 1);
    for (std::size_t i = 0; i < groups.partitions.size(); ++i) {
      groups.partitions[i].Merge(some.partitions[i]);
    }
  }
  // The smallest value with the text 1 is 1.25, but only b has it. If partitions compared their
  // own values instead, a with 1.5 would come after b; as all of them share one value per text,
  // the second key decides.
  EXPECT_THAT(TextsOf(groups, {{.byValue = true}, {}}),
              ElementsAre("  1|a|1", "  1|b|1", "  1|c|1", "  1|d|1", "  2|d|1", "  2|e|1"));
  EXPECT_THAT(TextsOf(groups, {{.byValue = true, .isDescending = true}, {}}),
              ElementsAre("  2|d|1", "  2|e|1", "  1|a|1", "  1|b|1", "  1|c|1", "  1|d|1"));
}

// Each process has some of the rows, except for one.
TEST_F(GroupsTest, AreMergedOverProcesses) {
  const std::vector<KeyColumn> keys{{.place = kText, .width = 11}, {.place = kY}};
  const std::vector<LevelOrder> order(2);
  const Rows all = Rows::Random(30'000, 900, 20);
  const std::vector<std::string> expected = TextsOf(Find(all, keys), order);
  for (const int size : {2, 3, 5, 9}) {
    const auto group = std::make_shared<ThreadCommunicator::Shared>(size);
    std::vector<std::jthread> members;
    for (int rank = 0; rank < size; ++rank) {
      members.emplace_back([&, rank] {
        ThreadCommunicator grid(group, rank);
        std::vector<Rows::Row> mine;
        // The rows are dealt to the first size - 2 ranks, or to rank 0 alone if size is 2. With 5
        // processes, ranks 0 to 2 take every third row each, and ranks 3 and 4 start with none.
        const std::size_t sharers = static_cast<std::size_t>(std::max(size - 2, 1));
        for (std::size_t i = 0; i < all.rows.size(); ++i) {
          if (i % sharers == static_cast<std::size_t>(rank)) mine.push_back(all.rows[i]);
        }
        if (rank == size - 1) mine.clear();
        ThreadCache cache(*host);
        ThreadPool pool(cache, 2);
        const std::size_t partitions = PartitionCount(grid);
        auto groups = Find(Rows(mine), keys, 2, partitions);
        std::vector<GroupedStates<StatePerGroup<RowCount>>*> partitionsOf;
        for (auto& partition : groups.partitions) partitionsOf.push_back(&partition);
        const std::span<GroupedStates<StatePerGroup<RowCount>>* const> each = partitionsOf;
        // Leaves out the last rank: with 5 processes partition 7 goes to rank 3, and rank 4 owns
        // nothing yet.
        const auto owner = [&](std::size_t partition) { return static_cast<int>(partition) % (size - 1); };
        EXPECT_TRUE(MovePartitions(grid, pool, each, owner).Ok());
        for (std::size_t i = 0; i < partitions; ++i) {
          EXPECT_TRUE(owner(i) == rank || groups.partitions[i].keys.Size() == 0);
        }
        // Now the last rank, which has had no rows and no partitions so far, receives everything,
        // so its texts show that all groups have survived two moves.
        EXPECT_TRUE(MovePartitions(grid, pool, each, [&](std::size_t) { return size - 1; }).Ok());
        EXPECT_EQ(TextsOf(groups, order), rank == size - 1 ? expected : std::vector<std::string>());
      });
    }
  }
}

}  // namespace
}  // namespace zolt
