/*
 * Scans rows as columns of numbers and levels, several times with the same DenseScan, because
 * later passes may use what the first one cached. Batches records all that a scan delivers, so
 * passes can be compared with each other and with results computed row by row. The last test
 * breaks off the first pass and checks that the following ones are complete.
 */
#include "scan/dense_scan.h"

#include "tests/marked_file.h"
#include "tests/scan/scan_fixture.h"

namespace zolt {
namespace {

// Records the batches it gets.
struct Batches {
  // Number of columns, including the one computed by the scan's callback; `last` is taken from
  // that final column.
  std::size_t columns;
  std::vector<std::size_t> sizes{};
  std::vector<double> rows{}, first{}, last{}, levels{};

  void Add(const DenseRows& some) {
    sizes.push_back(some.Size());
    for (std::size_t i = 0; i < some.Size(); ++i) {
      rows.push_back(static_cast<double>(some.Number(i)));
      levels.push_back(some.Levels(0)[i]);
      // The second level comes from the callback that sets all levels to 7.
      EXPECT_EQ(some.Levels(1)[i], 7u);
    }
    first.insert(first.end(), some.Column(0), some.Column(0) + some.Size());
    const double* const column = some.Column(columns - 1);
    last.insert(last.end(), column, column + some.Size());
  }
  void Merge(const Batches& other) {
    sizes.insert(sizes.end(), other.sizes.begin(), other.sizes.end());
    rows.insert(rows.end(), other.rows.begin(), other.rows.end());
    first.insert(first.end(), other.first.begin(), other.first.end());
    last.insert(last.end(), other.last.begin(), other.last.end());
    levels.insert(levels.end(), other.levels.begin(), other.levels.end());
  }
  // Includes `sizes`, so two scans are equal only if their batches also begin and end at the same
  // rows.
  bool operator==(const Batches&) const = default;
};

// Rows divisible by 3 have no level.
constexpr std::uint32_t LevelOf(std::int64_t row) {
  return row % 3 == 0 ? DenseColumns::kNoLevel : static_cast<std::uint32_t>(row % 3);
}

// Each scan must return the same rows in the same batches, whether there is memory to cache them or not.
TEST_F(ScanTest, DenseRowsAreTheSameInEachPassWhateverTheMemory) {
  constexpr std::int64_t kRows = 50'000;
  constexpr std::size_t kColumns = 150;  // enough for a memory check
  const MemoryLimit unlimited{0, 0}, exhausted{1e-9, 0};
  std::shared_ptr<const WhereClause> where;
  ASSERT_TRUE(CompileWhere({{U"mod(number, 1000) < 990", [](TextView) { return kNumber; }}},
                           {.encoding = CreateTranscoder(kUtf8)}, where)
                  .Ok());
  // Must agree with the clause and the marks below: rows 990 to 999 of each thousand fail the
  // clause, and multiples of 7 are deleted.
  const auto isSeen = [](std::int64_t row) { return row % 1000 < 990 && row % 7 != 0; };
  // 25,000 + 1 + 24,999 rows; the block of a single row puts two borders next to each other.
  const auto plain = MakeFile({kRows / 2, 1, kRows / 2 - 1}, false);
  const auto marked =
      MarkRows(*plain, [&](std::size_t row) { return row % 7 ? RowMark::Live : RowMark::Deleted; });

  for (const bool onlyComplete : {false, true}) {
    std::vector<double> expected, levels;
    for (std::int64_t row = 0; row < kRows; ++row) {
      // With onlyComplete, rows divisible by 3 are left out; otherwise they are delivered with
      // kNoLevel.
      if (!isSeen(row) || (onlyComplete && LevelOf(row) == DenseColumns::kNoLevel)) continue;
      expected.push_back(static_cast<double>(row));
      levels.push_back(LevelOf(row));
    }
    std::optional<Batches> first;
    for (const MemoryLimit& limit : {unlimited, exhausted}) {
      TableFile file(kRowLength, limit);
      // Each limit gets a file of its own over the same blocks and marks, so only the memory
      // differs.
      for (const TableFile::Place& place : marked->Blocks()) file.ShareBlock(place.block, place.marks);
      // Atomic, since the callback can run in several threads of the pool at once.
      std::atomic<int> reads = 0;
      const auto findLevels = [&](const SelectedRows& rows, std::uint32_t* found) {
        for (std::size_t i = 0; i < rows.Size(); ++i) found[i] = LevelOf(rows.Number(i));
        ++reads;
      };
      // Writes the row number into the added column, which must therefore equal the first one,
      // read from the file.
      const auto findMore = [](const SelectedRows& rows, double* numbers, std::uint32_t* found) {
        for (std::size_t i = 0; i < rows.Size(); ++i) numbers[i] = static_cast<double>(rows.Number(i));
        std::fill_n(found, rows.Size(), 7);
      };
      DenseScan scan(
          {std::vector<ValueLocation>(kColumns, kNumber), {findLevels}, onlyComplete, {1, 1, findMore}}, pool,
          RowSource{&file, where.get()});
      for (int pass = 0; pass < 3; ++pass) {
        reads = 0;
        Batches found{kColumns + 1};
        ASSERT_TRUE(scan.Run(found).Ok());
        // Levels are found in the first pass. Without a limit they are then cached and the
        // callback isn't called again; with exhausted memory each pass has to call it.
        EXPECT_EQ(reads > 0, pass == 0 || limit.percent > 0);
        // The first pass without a limit is the model for all six passes, including those that
        // can't cache.
        if (!first) first = found;
        EXPECT_TRUE(found == *first);
      }
    }
    EXPECT_EQ(first->rows, expected);
    EXPECT_EQ(first->first, expected);
    EXPECT_EQ(first->last, expected);
    EXPECT_EQ(first->levels, levels);
  }
}

// Fails in the middle of the first scan.
struct FailsOnce {
  bool fails;
  double sum = 0;
  Status Add(const DenseRows& rows) {
    for (std::size_t i = 0; i < rows.Size(); ++i) sum += rows.Column(0)[i];
    // Fails from the first batch that starts beyond row 2000, when earlier batches may already
    // have been processed.
    return fails && rows.Number(0) > 2000 ? ZOLT_E_FORMAT_VALUE : Status();
  }
  void Merge(const FailsOnce& other) { sum += other.sum; }
};

TEST_F(ScanTest, AFailedScanDoesntAffectTheNextOne) {
  const auto file = MakeFile({10'000}, false);
  DenseScan scan({{kNumber}}, pool, RowSource{file.get()});
  // The same scan is used throughout, so whatever the failed pass left behind must not be taken
  // for complete. The numbers 0 to 9999 add up to 49,995,000.
  for (const bool fails : {true, false, false}) {
    FailsOnce sum{fails};
    ASSERT_EQ(scan.Run(sum), fails ? ZOLT_E_FORMAT_VALUE : Status());
    EXPECT_TRUE(fails || sum.sum == 9999. * 10'000 / 2);
  }
}

}  // namespace
}  // namespace zolt
