/*
 * Checks that scans return the same values whether they read the rows of a table or the columns
 * cached with its blocks. Row contents follow from the row number alone, so a test can rebuild a
 * row and compare it with what a scan found. Seen collects the values of each chunk and merges
 * them, while the fixture scans tables, counts groups and measures the cached columns. Most scans
 * are repeated, because columns only appear once a block is scanned again, and the first result is
 * the measure for the later ones.
 */
#include <algorithm>
#include <bit>
#include <cstring>
#include <map>
#include <numeric>

#include "groups/hash_aggregation.h"
#include "host/api/missing.h"
#include "tests/marked_file.h"
#include "tests/scan/scan_fixture.h"

namespace zolt {
namespace {

// Rows with a number, a slowly changing number, a text with few values and one with many.
constexpr std::size_t kLength = 61;
// The fields cover bytes 0 to 20 and 30 to 36; the others stay zero. Offsets 5 and 13 leave the
// numbers unaligned, so they have to be copied with memcpy.
constexpr ValueLocation kValue{.isText = false, .offset = 5};
constexpr ValueLocation kSlow{.isText = false, .offset = 13};
constexpr ValueLocation kFew{.isText = true, .offset = 0, .length = 5};
constexpr ValueLocation kMany{.isText = true, .offset = 30, .length = 7};
constexpr double kDeletedFrom = 2000, kDeletedTo = 9000;

// Builds rows from their numbers alone. Row 4711 gets id070 (4711 / 3 = 1570, modulo 100), the
// number 4711, the slow value 117 / -8 = -14.625 and the text 0004711.
std::vector<std::byte> RowsFrom(std::int64_t first, std::int64_t count) {
  std::vector<std::byte> rows(static_cast<std::size_t>(count) * kLength);
  for (std::int64_t i = 0; i < count; ++i) {
    const std::int64_t row = first + i;
    char texts[16];
    std::snprintf(texts, sizeof texts, "id%03d", static_cast<int>(row / 3 % 100));
    std::byte* const at = &rows[static_cast<std::size_t>(i) * kLength];
    std::memcpy(at, texts, 5);
    const auto number = static_cast<double>(row);
    std::memcpy(at + 5, &number, sizeof number);
    // Few distinct values, except in large blocks; some are missing.
    const double slow = row / 40 % 7 == 3 ? MissingOfRank(2) : static_cast<double>(row / 40) / -8;
    // Rows 120 to 159 are the first with a missing value, as 120 / 40 = 3. Rows 0 to 39 get 0 /
    // -8, which is negative zero.
    std::memcpy(at + 13, &slow, sizeof slow);
    std::snprintf(texts, sizeof texts, "%07d", static_cast<int>(row));
    std::memcpy(at + 30, texts, 7);
  }
  return rows;
}

std::shared_ptr<TableFile> MakeTable(const std::vector<std::int64_t>& blocks,
                                     const MemoryLimit& limit = {0, 0}) {
  auto file = std::make_shared<TableFile>(kLength, limit);
  for (const std::int64_t rows : blocks) {
    // LocalRows is the count before this block, so the numbering goes on from block to block.
    EXPECT_TRUE(file->AddBufToFile(RowsFrom(file->LocalRows(), rows)).Ok());
  }
  return file;
}

// All values that can be read from the columns.
struct Seen {
  std::vector<double> numbers;
  // Bits are compared instead of numbers, since -0 == 0 would hide a lost sign.
  std::vector<std::uint64_t> slow;  // bits of the numbers
  std::vector<std::string> few, many;
  std::vector<std::uint32_t> levels;  // numbered separately in each chunk

  // Takes one batch of rows and reads kSlow in two ways that must agree bit by bit: through
  // Numbers, and in place through Values. The result of Numbers is read from the returned span,
  // not from the buffer passed in.
  void Add(const SelectedRows& rows) {
    double values[SelectedRows::kMost];
    rows.Gather(kValue, values);
    numbers.insert(numbers.end(), values, values + rows.Size());
    const std::span<const double> found = rows.Numbers(kSlow, values);
    const ColumnValues inPlace = rows.Values(kSlow);
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      slow.push_back(std::bit_cast<std::uint64_t>(found[i]));
      EXPECT_EQ(std::memcmp(inPlace.Of(rows.Place(i)), &found[i], sizeof found[i]), 0);
    }
    std::uint32_t groups[SelectedRows::kMost];
    ofFew.Find(rows, groups);
    for (std::size_t i = 0; i < rows.Size(); ++i) few.emplace_back(ofFew.Text(groups[i]));
    // The group numbers are kept as well, so repeated scans must also number the texts alike.
    levels.insert(levels.end(), groups, groups + rows.Size());
    ofMany.Find(rows, groups);
    for (std::size_t i = 0; i < rows.Size(); ++i) many.emplace_back(ofMany.Text(groups[i]));
  }
  void Merge(const Seen& other) {
    // Appends, so two results are equal only if their chunks were merged in the same order.
    numbers.insert(numbers.end(), other.numbers.begin(), other.numbers.end());
    slow.insert(slow.end(), other.slow.begin(), other.slow.end());
    few.insert(few.end(), other.few.begin(), other.few.end());
    many.insert(many.end(), other.many.begin(), other.many.end());
    levels.insert(levels.end(), other.levels.begin(), other.levels.end());
  }
  bool operator==(const Seen& other) const {
    return numbers == other.numbers && slow == other.slow && few == other.few && many == other.many &&
           levels == other.levels;
  }

  // Merge leaves these tables out, so group numbers mean nothing outside their own Seen. Add
  // therefore turns them into texts at once.
  Levels ofFew{KeyColumn{.place = kFew, .width = 5}};
  Levels ofMany{KeyColumn{.place = kMany, .width = 7}};
};

class CachedColumnsTest : public ScanTest {
 protected:
  Seen Read(const TableFile& file, const WhereClause* where = nullptr) {
    Seen seen;
    EXPECT_TRUE(RowScan(pool, RowSource{&file, where}, ChunkSizes{1, 7}).Run(seen).Ok());
    return seen;
  }
  std::map<std::string, double> Count(const TableFile& file, const std::vector<KeyColumn>& keys,
                                      const WhereClause* where) {
    const RowSource source{&file, where};
    const StatePerGroup<zolt::RowCount> fresh;
    Groups<StatePerGroup<zolt::RowCount>> found(keys, fresh, 5);
    HashAggregation<StatePerGroup<zolt::RowCount>> pass(pool, source, keys);
    EXPECT_TRUE(pass.Run(found, fresh, [](const GroupKeys&) { return true; }).Ok());
    std::map<std::string, double> counts;
    for (const auto& [groups, states] : found.partitions) {
      for (std::uint32_t group = 0; group < groups.Size(); ++group) {
        std::string texts;
        for (std::size_t i = 0; i < keys.size(); ++i) texts += groups.Text(group, i);
        // Assigned, not added: a group split over two partitions would show up as a wrong count.
        counts[texts] = states[group].rows;
      }
    }
    return counts;
  }
  static std::size_t BytesOf(const TableFile& file) {
    std::size_t bytes = 0;
    for (const TableFile::Place& place : file.Blocks()) bytes += place.block->columns.Bytes();
    return bytes;
  }
  static std::shared_ptr<const WhereClause> Compile(TextView text) {
    const auto resolve = [](TextView name) {
      // Both cases of each name are accepted. Any other name, such as number, falls through to
      // kValue.
      if (name == U"slow" || name == U"SLOW") return kSlow;
      return name == U"few" || name == U"FEW" ? kFew : name == U"many" || name == U"MANY" ? kMany : kValue;
    };
    std::shared_ptr<const WhereClause> where;
    EXPECT_TRUE(CompileWhere({{text, resolve}}, {.encoding = CreateTranscoder(kUtf8)}, where).Ok());
    return where;
  }
};

TEST_F(CachedColumnsTest, MatchRowsWithClausesAndDeletions) {
  const std::vector<std::int64_t> blocks{20'000, 3, 4096, 30'001};
  const std::shared_ptr<const WhereClause> clauses[] = {
      nullptr, Compile(U"number > 5000 and number <= 40000"), Compile(U"few = 'id007' or many < '0000100'"),
      Compile(U"not (number < 100) and number ~= 4711 and mod(number, 3) = 1"),
      Compile(U"slow < 0 and number > 900 and slow ~= -30")};
  // Deletes every fifth row and the run from 2001 to 8999, so that there are both scattered gaps
  // and a long one.
  const auto isDeleted = [](std::size_t row) { return row % 5 == 0 || (row > 2000 && row < 9000); };
  for (const bool deletes : {false, true}) {
    for (const auto& where : clauses) {
      std::shared_ptr<TableFile> file = MakeTable(blocks);
      if (deletes) {
        file = MarkRows(*file,
                        [&](std::size_t row) { return isDeleted(row) ? RowMark::Deleted : RowMark::Live; });
      }
      const Seen first = Read(*file, where.get());
      ASSERT_FALSE(first.numbers.empty());
      for (std::size_t i = 0; i < first.numbers.size(); ++i) {
        const auto row = static_cast<std::int64_t>(first.numbers[i]);
        const std::vector<std::byte> bytes = RowsFrom(row, 1);
        const auto* const text = reinterpret_cast<const char*>(bytes.data());
        ASSERT_EQ(first.few[i], std::string(text, 5));
        ASSERT_EQ(first.many[i], std::string(text + 30, 7));
        ASSERT_EQ(std::memcmp(&first.slow[i], text + kSlow.offset, sizeof(double)), 0);
        ASSERT_FALSE(deletes && isDeleted(static_cast<std::size_t>(row)));
      }
      // The first scan was checked against the rows themselves. The later ones can use cached
      // columns and must give the same.
      for (int again = 0; again < 4; ++again) EXPECT_TRUE(Read(*file, where.get()) == first);
      EXPECT_GT(BytesOf(*file), 0u);
    }
  }
}

TEST_F(CachedColumnsTest, MatchRowCountsByRow) {
  const std::shared_ptr<TableFile> plain = MakeTable({20'000, 3, 4096, 30'001});
  const std::shared_ptr<TableFile> some =
      MarkRows(*plain, [](std::size_t row) { return row % 7 < 3 ? RowMark::Deleted : RowMark::Live; });
  const ValueLocation lastDigit{.isText = true, .offset = 36, .length = 1};
  // Too many combinations to count by dictionary codes.
  const ValueLocation lastThree{.isText = true, .offset = 34, .length = 3};
  // few has 100 values and lastDigit 10, which allows 1,000 pairs; with lastThree it is 100 *
  // 1,000 = 100,000.
  for (const std::vector<ValueLocation>& places :
       {std::vector{kFew}, {kFew, lastDigit}, {kFew, lastThree}, {lastDigit, kMany}}) {
    std::vector<KeyColumn> keys;
    for (const ValueLocation& place : places) {
      keys.push_back({.place = place, .width = static_cast<std::size_t>(place.length)});
    }
    for (const auto& where : {std::shared_ptr<const WhereClause>(), Compile(U"number > 300")}) {
      for (const auto& file : {plain, some}) {
        std::map<std::string, double> expected;
        // Counts row by row what the scan should find. The clause number > 300 first holds for row
        // 301.
        for (std::int64_t row = where ? 301 : 0; row < plain->LocalRows(); ++row) {
          if (file == some && row % 7 < 3) continue;
          const std::vector<std::byte> bytes = RowsFrom(row, 1);
          std::string texts;
          for (const ValueLocation& place : places) {
            texts.append(reinterpret_cast<const char*>(bytes.data()) + place.offset,
                         static_cast<std::size_t>(place.length));
          }
          ++expected[texts];
        }
        for (int again = 0; again < 4; ++again) EXPECT_EQ(Count(*file, keys, where.get()), expected);
      }
    }
  }
}

TEST_F(CachedColumnsTest, StayValidWhenRowsAreAdded) {
  const std::shared_ptr<TableFile> before = MakeTable({});
  ASSERT_TRUE(before->AppendRows(RowsFrom(0, 20'000)).Ok());
  ASSERT_TRUE(before->AppendRows(RowsFrom(20'000, 8'000)).Ok());
  for (int again = 0; again < 3; ++again) (void)Read(*before);
  // The table is scanned before it is shared, so that cached columns can already exist when 9,000
  // rows are added. The new table must then show all 37,000 rows and the old one still 28,000.
  const std::shared_ptr<TableFile> after = before->Share();
  ASSERT_TRUE(after->AppendRows(RowsFrom(28'000, 9'000)).Ok());
  for (int again = 0; again < 3; ++again) {
    const Seen seen = Read(*after);
    ASSERT_EQ(seen.numbers.size(), 37'000u);
    EXPECT_EQ(seen.numbers.back(), 36'999);
    EXPECT_EQ(seen.many.back(), "0036999");
    EXPECT_EQ(Read(*before).numbers.size(), 28'000u);
  }
}

TEST_F(CachedColumnsTest, AreCreatedBySecondScansAndFreedWithTheirBlocks) {
  const std::size_t before = CachedColumns::AllBytes();
  std::shared_ptr<TableFile> file = MakeTable({50'000, 50'000});
  const Seen first = Read(*file);
  (void)Read(*file);
  (void)Read(*file);
  const std::size_t bytes = BytesOf(*file);
  // At least 17 bytes a row, thus 1,700,000 for both blocks.
  EXPECT_GE(bytes, 100'000u * (8 + 2 + 7));
  EXPECT_EQ(CachedColumns::AllBytes(), before + bytes);
  // No scan is running, so all columns can go. The next scan must give the same values without
  // them.
  CachedColumns::ReleaseUnused();
  EXPECT_EQ(BytesOf(*file), 0u);
  EXPECT_TRUE(Read(*file) == first);
  (void)Read(*file);
  EXPECT_GT(BytesOf(*file), 0u);
  file = nullptr;
  EXPECT_EQ(CachedColumns::AllBytes(), 0u);
}

TEST_F(CachedColumnsTest, AreNotCreatedByASingleScan) {
  const std::shared_ptr<TableFile> file = MakeTable({50'000});
  RowReader reader(RowSource{file.get()});
  for (const bool isAgain : {false, true}) {
    EXPECT_EQ(BytesOf(*file), 0u);
    // Both chunks belong to one block and one pass, so the second chunk must not count as a second
    // scan. Columns may appear only when the outer loop comes back to the block.
    for (const std::int64_t begin : {100, 30'000}) {
      ASSERT_TRUE(reader.Open({&file->Blocks()[0], begin, begin == 100 ? 30'000 : 50'000}).Ok());
      double values[SelectedRows::kMost];
      while (const SelectedRows* const rows = reader.Next()) {
        for (const ValueLocation& column : {kValue, kSlow}) rows->Gather(column, values);
      }
    }
    EXPECT_EQ(BytesOf(*file) > 0, isAgain);
  }
}

TEST_F(CachedColumnsTest, RespectTheMemoryLimit) {
  const std::shared_ptr<TableFile> full = MakeTable({50'000}, {0, 0});
  // The same rows, with a memory limit that is exhausted.
  const auto file = std::make_shared<TableFile>(kLength, MemoryLimit{.percent = 0, .virtualBytes = 1});
  // Both tables now have the same block, but scans of this one must go by its own limit and create
  // no columns.
  file->ShareBlock(full->Blocks()[0].block);
  const Seen first = Read(*file);
  for (int again = 0; again < 3; ++again) EXPECT_TRUE(Read(*file) == first);
  EXPECT_EQ(BytesOf(*file), 0u);
}

}  // namespace
}  // namespace zolt
