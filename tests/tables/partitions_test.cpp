/*
 * Groups the rows of a table by key texts with PartitionTable, and adds rows to the groups with
 * AppendRows. In the fixture, Add stores a row of region, month and sales, Group runs the
 * partitioning with null-terminated lists of column names, and Sales reads the rows of one key
 * back, so the numbers in sales tell which rows came and in what order. Group leaves its result in
 * table, from which the next call starts. Other tests limit the memory through the check that a
 * ThreadPool gets.
 */
#include "tables/partitions.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstring>
#include <numeric>
#include <random>
#include <set>
#include <thread>

#include "host/api/interruption.h"
#include "tables/append.h"
#include "tables/columns/row_layout.h"
#include "tests/memory_peak.h"
#include "tests/simulated_memory.h"

namespace zolt {
namespace {

const MemoryLimit unlimited{.percent = 100};

class Partitions : public testing::Test {
 protected:
  Partitions() {
    layout.AddChrVar(U"region", 5);
    qjVar month = NumericColumn(U"month");
    month.format = U"F";
    // Keys use the formatted month, so it takes three characters after the five of region.
    month.formatWidth = month.formatW = 3;
    layout.AddVar(month);
    layout.AddNumVar(U"sales");
    table.encoding = CreateTranscoder(kUtf8);
    table.columns = layout.Columns();
    table.file = std::make_shared<TableFile>(layout.RowLength(), unlimited);
  }

  void Add(std::string_view region, double month, double sales) {
    ASSERT_TRUE(table.file->AddBufToFile(RowWriter(layout).Add(region).Add(month).Add(sales).Take()).Ok());
  }
  Status Group(TextView by, TextView order = {}, bool compress = false) {
    table.partitionBy = by;
    table.orderBy = order;
    return PartitionTable(pool, table, *CreateLocale(U"en_US"), Collation::RUX, compress);
  }
  std::vector<double> Sales(std::string_view key) const {
    const Partition* const partition = table.partitions->Find(key);
    // An unknown key gives the same empty result as a partition without rows.
    if (!partition) return {};
    const auto rows = RowsOf(partition, *table.file);
    std::vector<double> sales;
    BlockReader reader;
    for (const TableFile::Place& place : rows->Blocks()) {
      const std::byte* const first = reader.ResolveView(*place.block);
      for (std::int64_t row = 0; row < place.block->rows; ++row) {
        // sales starts at byte 16, behind region, padded from five to eight bytes, and month.
        std::memcpy(&sales.emplace_back(), first + static_cast<std::size_t>(row) * rows->RowLength() + 16, 8);
      }
    }
    return sales;
  }

  // The pool refers to the threads and these to the host, so the order of declaration matters:
  // members are destroyed in reverse.
  std::unique_ptr<QJHandle> host = CreateHostHandle();
  ThreadCache threads{*host};
  ThreadPool pool{threads, 4};
  RowLayout layout;
  ServerTable table;
};

using Values = std::vector<double>;

TEST_F(Partitions, GroupRowsByTheTextsOfTheirColumns) {
  Add("west", 7, 3);
  Add("east", 12, 1);
  Add("west", 7.2, 2);  // the same month when formatted
  Add("west", 12, 5);
  Add("east", 12, 0);
  for (const bool compress : {false, true}) {
    // The length is given because the names contain null characters: 7 for REGION and 6 for month,
    // each with its null. Names match regardless of case. The key of month 7 in west is west, a
    // blank for the fifth character, and 7 behind two blanks.
    ASSERT_TRUE(Group({U"REGION\0month\0", 13}, {}, compress).Ok());
    EXPECT_EQ(table.partitions->keyLength, 8u);
    EXPECT_EQ(Sales("west   7"), (Values{3, 2}));
    EXPECT_EQ(Sales("west  12"), (Values{5}));
    EXPECT_EQ(Sales("east  12"), (Values{1, 0}));
    EXPECT_EQ(Sales("east   7"), Values());
    EXPECT_EQ(table.partitions->partitions.size(), 3u);
    EXPECT_EQ(table.file->LocalRows(), 5);
  }
}

TEST_F(Partitions, AreNotMadeOfCompressedRows) {
  // The third argument makes the file compress its blocks, which PartitionTable refuses as input.
  table.file = std::make_shared<TableFile>(layout.RowLength(), unlimited, true);
  RowWriter rows(layout);
  for (int row = 0; row < 100; ++row) rows.Add("x").Add(1).Add(2);
  ASSERT_TRUE(table.file->AddBufToFile(rows.Take()).Ok());
  EXPECT_EQ(Group({U"region\0", 7}), ZOLT_E_UNCOMPRESS);
}

TEST_F(Partitions, AreFoundByKeysOfAnyLength) {
  Add("a", 1, 3);
  ASSERT_TRUE(Group({U"region\0", 7}).Ok());
  // Keys may be shorter or longer than the five characters of region, and blanks at their end
  // don't count. Case does.
  for (const char* key : {"a", "a    ", "a         "}) EXPECT_EQ(Sales(key), (Values{3}));
  EXPECT_EQ(Sales("A"), Values());
}

TEST_F(Partitions, OrderTheirRows) {
  for (const double sales : {3.0, 1.0, 2.0}) {
    Add("x", sales, sales);
    Add("x", -sales, sales);
  }
  const auto rows = table.file;
  for (const bool compress : {false, true}) {
    table.file = rows;
    // Unknown columns in the order are ignored, unlike those to partition by, which are an error.
    ASSERT_TRUE(Group({U"region\0", 7}, {U"-sales\0month\0unknown\0", 21}).Ok());
    EXPECT_EQ(Sales("x"), (Values{3, 3, 2, 2, 1, 1}));
    // By month the rows are -3, -2, -1, 1, 2 and 3, and sales has their absolute values.
    ASSERT_TRUE(Group({U"region\0", 7}, {U"+month\0", 7}, compress).Ok());
    EXPECT_EQ(Sales("x"), (Values{3, 2, 1, 1, 2, 3}));
  }
}

// All threads take part, and the sort is stable. Small partitions are sorted in parallel with this large one.
TEST_F(Partitions, OrderManyRows) {
  constexpr int kRows = 250'000;
  // There are at most 1009 different months for 250,000 rows, so many rows are equal in the order.
  // As sales is the number of the row, ascending sales within a month show that the sort is
  // stable.
  const auto monthOf = [](double row) { return static_cast<int>(row) * 7919LL % 1009; };
  const std::pair<TextView, bool> kCases[] = {
      {{U"-month\0", 7}, false}, {{U"-month\0region\0", 14}, false}, {{U"-month\0", 7}, true}};
  for (const auto& [order, compress] : kCases) {
    table.file = std::make_shared<TableFile>(layout.RowLength(), unlimited);
    for (int begin = 0; begin < kRows; begin += 50'000) {
      RowWriter rows(layout);
      for (int row = begin; row < begin + 50'000; ++row)
        rows.Add(row % 10 == 0 ? "few" : "x").Add(static_cast<double>(monthOf(row))).Add(row);
      ASSERT_TRUE(table.file->AddBufToFile(rows.Take()).Ok());
    }
    ASSERT_TRUE(Group({U"region\0", 7}, order, compress).Ok());
    for (const auto& [region, count] : {std::pair("few", kRows / 10), {"x", kRows - kRows / 10}}) {
      const Values rows = Sales(region);
      ASSERT_EQ(std::ssize(rows), count);
      EXPECT_TRUE(std::ranges::is_sorted(rows, [&](double a, double b) {
        return monthOf(a) != monthOf(b) ? monthOf(a) > monthOf(b) : a < b;
      }));
    }
  }
}

// A single long text widens all rows. Compressed tables never hold all partitions uncompressed.
TEST_F(Partitions, UseLittleMemoryForCompressedRows) {
  constexpr int kRows = 1000, kLength = 200'000;
  RowLayout texts;
  texts.AddChrVar(U"group", 2);
  texts.AddChrVar(U"text", kLength);
  table.columns = texts.Columns();
  table.file = std::make_shared<TableFile>(texts.RowLength(), unlimited);
  for (int row = 0; row < kRows; ++row) {
    const std::string group = std::to_string(row % 100), text(row == 7 ? kLength : 5, 'x');
    ASSERT_TRUE(table.file->AddBufToFile(RowWriter(texts).Add(group).Add(text).Take()).Ok());
  }
  // Created after the rows are stored, so that only the growth during Group counts. The
  // uncompressed rows take 1000 * 200,000 bytes, and the growth must stay below half of that.
  const MemoryPeak memory(getpid());
  ASSERT_TRUE(Group({U"group\0", 6}, {}, true).Ok());
  EXPECT_EQ(table.partitions->partitions.size(), 100u);
  EXPECT_EQ(table.file->LocalRows(), kRows);
  EXPECT_LT(memory.Growth(), 0.5 * kRows * kLength);
}

TEST_F(Partitions, StopWhenInterrupted) {
  for (int row = 0; row < 10'000; ++row) Add("x", row, row);
  // Whenever the callback is asked it reports a timeout, which must leave Group as an exception
  // and not as a Status.
  const Interruption interruption([](std::size_t) { return ZOLT_E_TIMEOUT; });
  EXPECT_THROW((void)Group({U"sales\0", 6}), Interrupted);
}

// In the list for the order, a leading sign isn't part of the name.
TEST_F(Partitions, AcceptColumnNamesWithSigns) {
  RowLayout growth;
  growth.AddNumVar(U"year");
  growth.AddNumVar(U"+year");
  table.columns = growth.Columns();
  table.file = std::make_shared<TableFile>(growth.RowLength(), unlimited);
  RowWriter rows(growth);
  rows.Add(1.0).Add(5.0).Add(2.0).Add(5.0);
  ASSERT_TRUE(table.file->AddBufToFile(rows.Take()).Ok());
  // +year is the whole name for the partitions: both rows have 5 there and share one. In the
  // order, ++year is column +year ascending, a tie, and -year is year descending, so the row with
  // 2 comes first.
  ASSERT_TRUE(Group({U"+year\0", 6}, {U"++year\0-year\0", 13}).Ok());
  ASSERT_EQ(table.partitions->partitions.size(), 1u);
  EXPECT_EQ(*reinterpret_cast<const double*>(table.file->Blocks()[0].block->stored.data()), 2);
}

TEST_F(Partitions, RequireExistingColumnsWithValidFormats) {
  EXPECT_EQ(Group({U"unknown\0", 8}), ZOLT_E_INVALID_OPTION);
  Text many;
  // The column month exists, so only the length is wrong: a million times its three characters.
  for (int i = 0; i < 1'000'000; ++i) many += {U'm', U'o', U'n', U't', U'h', U'\0'};
  EXPECT_EQ(Group(many), ZOLT_E_INVALID_OPTION);  // a key of this length is invalid
  const std::pair<const char32_t*, Status> cases[] = {{U"$", ZOLT_E_TEXT_FORMAT},
                                                      {U"NOSUCH", ZOLT_E_UNKNOWN_FORMAT}};
  for (const auto& [format, status] : cases) {
    qjVar column = NumericColumn(U"x");
    column.format = format;
    RowLayout one;
    one.AddVar(column);
    table.columns = one.Columns();
    EXPECT_EQ(Group({U"x\0", 2}), status);
  }
}

TEST(Hash, ChoosesTheProcessOfAKey) {
  // With 0 the whole hash is returned. With 4 the result is 1, the remainder of 0x589993F5 divided
  // by 4. Empty keys and negative lengths give 0.
  EXPECT_EQ(getHash("abc", 3, 0), 0x589993F5u);
  EXPECT_EQ(getHash("abc", 3, 4), 1u);
  EXPECT_EQ(getHash("", 0, 4), 0u);
  EXPECT_EQ(getHash("abc", -1, 4), 0u);
}

TEST_F(Partitions, CountTheirKeysTowardsTheMemoryLimit) {
  qjVar wide = NumericColumn(U"code");
  wide.formatWidth = FormatText::kLargestWidth;
  RowLayout codes;
  codes.AddVar(wide);
  table.columns = codes.Columns();
  table.partitionBy = Text(U"code\0", 5);
  std::vector<double> rows(1000);
  std::iota(rows.begin(), rows.end(), 0);

  table.file = std::make_shared<TableFile>(codes.RowLength(), MemoryLimit{.percent = 100});
  ASSERT_TRUE(table.file->AddBufToFile(std::as_bytes(std::span(rows))).Ok());
  constexpr std::size_t kFree = std::size_t{8} << 20;  // enough for the rows but not for their keys
  // The pool gets this check in place of a real limit, so no memory has to run short. The file
  // itself has no limit.
  const auto mayTake = [](std::size_t bytes) { return bytes <= kFree ? Status() : ZOLT_E_MEMORY_LIMIT; };
  ThreadPool limited(threads, 4, {}, mayTake);
  EXPECT_EQ(PartitionTable(limited, table, *CreateLocale(U"en_US"), Collation::RUX, false),
            ZOLT_E_MEMORY_LIMIT);
}

// Each partition needs more memory than its key.
TEST_F(Partitions, CountTheirRecordsTowardsTheMemoryLimit) {
  RowLayout numbers;
  numbers.AddNumVar(U"id");
  table.columns = numbers.Columns();
  table.partitionBy = Text(U"id\0", 3);
  // Every id is different, which makes 270,000 partitions. 16 MiB are about 62 bytes for each of
  // them.
  std::vector<double> rows(270'000);
  std::iota(rows.begin(), rows.end(), 0);
  table.file = std::make_shared<TableFile>(numbers.RowLength(), MemoryLimit{.percent = 100});
  ASSERT_TRUE(table.file->AddBufToFile(std::as_bytes(std::span(rows))).Ok());
  constexpr std::size_t kForKeys = std::size_t{16} << 20;  // the most that their lists request at once
  const auto mayTake = [](std::size_t bytes) { return bytes <= kForKeys ? Status() : ZOLT_E_MEMORY_LIMIT; };
  ThreadPool limited(threads, 1, {}, mayTake);
  EXPECT_EQ(PartitionTable(limited, table, *CreateLocale(U"en_US"), Collation::RUX, false),
            ZOLT_E_MEMORY_LIMIT);
}

// Compares texts, and finds out once whether other requests could still get some memory.
class CuriousCollator final : public Collator {
 public:
  explicit CuriousCollator(double itsBytes) : bytes(itsBytes) {}
  int Compare(std::string_view a, std::string_view b) const override {
    // Several threads may compare at once, so call_once lets one of them ask while those that come
    // during this time wait.
    std::call_once(first, [this] {
      std::this_thread::sleep_for(std::chrono::milliseconds(300));  // grants no longer count then
      hasSpare = MemoryLimit().HasSpare(bytes);
    });
    return a < b ? -1 : a > b;
  }
  void AppendKey(std::string_view text, std::string& key) const override { key += text; }

  // It starts as true so that the test fails if nothing is ever compared.
  mutable bool hasSpare = true;

 private:
  const double bytes;
  mutable std::once_flag first;
};

// The rows of a partition that all threads sort together are copied only afterwards.
TEST_F(Partitions, ReserveMemoryWhileTheirRowsAreSorted) {
  std::thread([this] {
    const SimulatedMemory machine(1000, 1000);  // of which 62 are for other programs and requests
    if (!machine.Enter()) GTEST_SKIP() << "Only root can simulate the memory of a machine.";
    RowLayout notes;
    notes.AddChrVar(U"region", 8);
    notes.AddChrVar(U"note", 504);
    RowWriter rows(notes);
    // All rows have the same region and form one partition. Each takes 8 + 504 = 512 bytes, about
    // 59 MiB for 120,000.
    for (int row = 0; row < 120'000; ++row) rows.Add("x").Add(std::to_string(row));
    table.columns = notes.Columns();
    table.file = std::make_shared<TableFile>(notes.RowLength(), MemoryLimit());
    ASSERT_TRUE(table.file->AddBufToFile(rows.Take()).Ok());
    table.partitionBy = Text(U"region\0", 7);
    table.orderBy = Text(U"note\0", 5);
    const auto collator = std::make_shared<const CuriousCollator>(910.0 * (1 << 20));
    const auto order = std::make_shared<const RowOrder>(*table.columns, table.orderBy, collator);
    ASSERT_TRUE(PartitionTable(pool, table, order, false).Ok());
    // No spare memory means that the space for the copied rows was already reserved when the first
    // texts were compared.
    EXPECT_FALSE(collator->hasSpare);  // the new rows need 59
  }).join();
}

// In whatever parts rows are appended, the table is the same as if they were added at once.
TEST_F(Partitions, AppendRowsAsIfAddedAtOnce) {
  std::mt19937 random(7);
  for (const TextView order : {U"", U"-month", U"month"}) {
    Text orderBy(order);
    if (!order.empty()) orderBy += U'\0';
    table.file = std::make_shared<TableFile>(layout.RowLength(), unlimited);
    RowWriter all(layout);
    ASSERT_TRUE(Group(Text(U"region\0", 7), orderBy).Ok());
    // Both start as the same partitioned table without rows: grown gets the rows in parts, table
    // all at once.
    ServerTable grown = table;
    double sales = 0;
    for (const int rows : {1, 300, 70'000, 5, 40'000, 1, 1}) {
      RowWriter some(layout);
      for (int row = 0; row < rows; ++row, ++sales) {
        const std::string region(1, static_cast<char>('a' + random() % 5));
        const double month = random() % 12;
        // Both writers get the same rows, and sales counts them up, so a different order of equal
        // months shows.
        for (RowWriter* writer : {&all, &some}) writer->Add(region).Add(month).Add(sales);
      }
      const auto added = std::make_shared<TableFile>(layout.RowLength(), unlimited);
      ASSERT_TRUE(added->AddBufToFile(some.Take()).Ok());
      ASSERT_TRUE(AppendRows(pool, grown, added).Ok());
    }
    ASSERT_TRUE(table.file->AddBufToFile(all.Take()).Ok());
    ASSERT_TRUE(Group(Text(U"region\0", 7), orderBy).Ok());
    ASSERT_EQ(grown.partitions->partitions.size(), 5u);
    for (const char* region : {"a", "b", "c", "d", "e"}) {
      const Values expected = Sales(region);
      // Sales reads only table, so grown takes its place for the moment.
      std::swap(table, grown);
      EXPECT_EQ(Sales(region), expected);
      std::swap(table, grown);
    }
    EXPECT_LE(grown.file->Blocks().size(), 60u);
  }
}

// There may be very many partitions with few rows each.
TEST_F(Partitions, AppendRowsWithLittleFreeMemory) {
  constexpr int kPartitions = 1000;
  const auto one = std::make_shared<TableFile>(layout.RowLength(), unlimited);
  RowWriter rows(layout);
  for (int region = 0; region < kPartitions; ++region) rows.Add(std::to_string(region)).Add(1).Add(region);
  ASSERT_TRUE(one->AddBufToFile(rows.Take()).Ok());
  // The table has no rows yet, so all partitions come from AppendRows: the first round creates
  // 1000, and each later one adds a row to every one of them.
  ASSERT_TRUE(Group({U"region\0", 7}).Ok());
  for (int round = 0; round < 10; ++round) ASSERT_TRUE(AppendRows(pool, table, one).Ok());
  std::size_t taken = 0;
  // This counts the full memory of the blocks, with any space kept free in them. At most twice the
  // stored bytes may be taken, though each append brings just one row per partition.
  for (const TableFile::Place& place : table.file->Blocks()) taken += place.block->stored.size();
  EXPECT_EQ(table.file->LocalRows(), 10 * kPartitions);
  EXPECT_LE(taken, 2 * table.file->StoredBytes());
}

}  // namespace
}  // namespace zolt
