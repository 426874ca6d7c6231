/*
 * Scans files whose numbers equal their row numbers, so any lost, repeated or misplaced row shows
 * up in the values. Small collectors receive batches through Add, and their parts are combined
 * through Merge, in the order of the rows. The tests vary blocks, compression, deleted rows,
 * clauses, chunks and threads, none of which may change the result, and also cover an absent file
 * and a failing collector.
 */
#include "scan/scan.h"

#include "tests/marked_file.h"
#include "tests/scan/scan_fixture.h"

namespace zolt {
namespace {

// The second of two numbers in a computed row of 16 bytes.
constexpr ValueLocation kComputed{.isText = false, .isComputed = true, .offset = 8};

// Two computed columns; the second is the square of the number.
std::shared_ptr<const ComputedValues> Squares(const std::shared_ptr<TableFile>& file) {
  auto values = std::make_shared<ComputedValues>(file, 16);
  for (const auto& [block, firstRow, marks, numbers] : file->Blocks()) {
    values->Add(block);
    for (std::int64_t row = 0; row < block->rows; ++row) {
      const auto square = static_cast<double>((firstRow + row) * (firstRow + row));
      // Values are stored for each block, so the position counts rows from the start of the block,
      // while the square needs the row number in the whole file.
      std::memcpy(values->Of(block) + row * 16 + 8, &square, sizeof square);
    }
  }
  return values;
}

// Records the values it gets.
struct Numbers {
  std::vector<double> values;
  std::vector<double> computed;

  void Add(const SelectedRows& rows) {
    double column[SelectedRows::kMost];
    rows.Gather(kNumber, column);
    values.insert(values.end(), column, column + rows.Size());
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      EXPECT_EQ(static_cast<double>(rows.Number(i)), column[i]);
      // Compares bytes, because the number starts at offset 3 of an 11-byte row and can't be read
      // as an aligned double.
      EXPECT_EQ(std::memcmp(rows.Row(i) + kNumber.offset, &column[i], sizeof(double)), 0);
    }
    if (rows.computed) {
      rows.Gather(kComputed, column);
      computed.insert(computed.end(), column, column + rows.Size());
    }
  }
  void Merge(const Numbers& other) {
    values.insert(values.end(), other.values.begin(), other.values.end());
    computed.insert(computed.end(), other.computed.begin(), other.computed.end());
  }
};

TEST_F(ScanTest, ReturnsEverySelectedRowOnceAndInOrder) {
  std::shared_ptr<const WhereClause> where;
  const auto resolve = [](TextView) { return kNumber; };
  ASSERT_TRUE(
      CompileWhere({{U"mod(number, 7) > 2", resolve}}, {.encoding = CreateTranscoder(kUtf8)}, where).Ok());
  const auto isSelected = [](double number) { return static_cast<int>(number) % 7 > 2; };
  // Besides every third row, a run of 768 rows is deleted, so long stretches without any live row
  // occur.
  const auto isDeleted = [](std::size_t row) { return row % 3 == 0 || (row >= 256 && row < 1024); };

  for (const auto& blocks :
       std::vector<std::vector<std::int64_t>>{{}, {1}, {10}, {3000}, {700, 1, 256, 2000}}) {
    const auto rows = static_cast<std::size_t>(std::reduce(blocks.begin(), blocks.end()));
    for (const bool compress : {false, true}) {
      std::shared_ptr<TableFile> file = MakeFile(blocks, compress);
      const auto computed = Squares(file);
      for (const bool deletes : {false, true}) {
        if (deletes) {
          // `computed` still belongs to the unmarked file and is looked up by block, so the marked
          // file has to share its blocks. As `file` is replaced, the case without deletions must
          // come first.
          file = MarkRows(*file,
                          [&](std::size_t row) { return isDeleted(row) ? RowMark::Deleted : RowMark::Live; });
        }
        for (const WhereClause* clause : {static_cast<const WhereClause*>(nullptr), where.get()}) {
          std::vector<double> expected;
          for (std::size_t row = 0; row < rows; ++row) {
            const auto number = static_cast<double>(row);
            if (!(deletes && isDeleted(row)) && (!clause || isSelected(number))) expected.push_back(number);
          }
          const RowSource source{file.get(), clause, computed};
          // Up to 128 chunks, more than the small files have rows.
          for (const std::size_t chunks : {1, 2, 3, 7, 128}) {
            Numbers found;
            ASSERT_TRUE(RowScan(pool, source, ChunkSizes{1, chunks}).Run(found).Ok());
            EXPECT_EQ(found.values, expected);
            // Squares the expected numbers in place for the computed column; the values found,
            // just compared with them, then restore them for the next number of chunks.
            for (double& number : expected) number *= number;
            EXPECT_EQ(found.computed, expected);
            expected = found.values;
          }
        }
      }
    }
  }
}

TEST_F(ScanTest, DistributesRowsEvenlyAndCompressedBlocksWhole) {
  const auto sizes = [](const std::vector<RowChunk>& chunks) {
    std::vector<std::size_t> rows;
    for (const RowChunk& chunk : chunks) rows.push_back(RowsIn(chunk));
    return rows;
  };
  using Sizes = std::vector<std::size_t>;
  // The temporary file lives until the end of the whole expression, long enough for `sizes` to
  // read the chunks that refer to it.
  EXPECT_EQ(sizes(DivideRowsEvenly({MakeFile({1000}, false).get()}, 4)), (Sizes{250, 250, 250, 250}));
  EXPECT_EQ(sizes(DivideRowsEvenly({MakeFile({10, 900, 90}, false).get()}, 4)), (Sizes{250, 250, 250, 250}));
  // Borders are rounded down: 2 * i / 4 gives 0, 0, 1, 1, 2, so the chunks have 0, 1, 0 and 1
  // rows.
  EXPECT_EQ(sizes(DivideRowsEvenly({MakeFile({2}, false).get()}, 4)), (Sizes{0, 1, 0, 1}));
  // Even borders would be near rows 233 and 466, inside compressed blocks; they move to the ends
  // of these blocks, 300 and 500.
  EXPECT_EQ(sizes(DivideRowsEvenly({MakeFile({100, 100, 100, 100, 100, 100, 100}, true).get()}, 3)),
            (Sizes{300, 200, 200}));
}

TEST_F(ScanTest, IncludesProcessesWithoutRows) {
  Numbers found;
  // A source without a file counts as one without rows, and the scan succeeds.
  EXPECT_TRUE(ScanRows(pool, {}, found).Ok());
  EXPECT_TRUE(found.values.empty());
}

// Sums square roots, whose rounding errors depend on the order of addition.
struct Roots {
  double sum = 0;
  void Add(const SelectedRows& rows) {
    double column[SelectedRows::kMost];
    rows.Gather(kNumber, column);
    for (std::size_t i = 0; i < rows.Size(); ++i) sum += std::sqrt(column[i]);
  }
  void Merge(const Roots& other) { sum += other.sum; }
};

TEST_F(ScanTest, SumsAreTheSameForAnyNumberOfThreads) {
  const auto file = MakeFile({30'000, 1, 70'000}, false);
  std::vector<double> sums;
  // Rows must be divided and partial sums merged in the same way for each number of threads, as
  // another grouping would round differently. Repeated passes give the threads a chance to finish
  // in another order.
  for (const std::size_t threads : {1, 3, 8}) {
    ThreadPool some(cache, threads);
    RowScan scan(some, RowSource{file.get()});
    for (int pass = 0; pass < 20; ++pass) {
      Roots roots;
      ASSERT_TRUE(scan.Run(roots).Ok());
      sums.push_back(roots.sum);
    }
  }
  // Exact equality is intended: 3 numbers of threads times 20 passes give 60 identical sums.
  EXPECT_EQ(sums, std::vector<double>(60, sums.front()));
}

TEST_F(ScanTest, ChunksCanHaveAnySize) {
  const auto file = MakeFile({100, 200, 300}, false);
  std::vector<RowChunk> chunks;
  for (const TableFile::Place& place : file->Blocks()) {
    // Leaves out the middle block, rows 100 to 299, so row 300 follows row 99. Each chunk keeps a
    // pointer to its place, hence the loop by reference.
    if (place.firstRow != 100) chunks.push_back({{&place, 0, place.block->rows}});
  }
  Numbers found;
  ASSERT_TRUE(RowScan(pool, RowSource{file.get()}, chunks).Run(found).Ok());
  ASSERT_EQ(found.values.size(), 400u);
  EXPECT_EQ(found.values[99], 99);
  EXPECT_EQ(found.values[100], 300);
}

// Fails in the middle of the scan.
struct Failing {
  int added = 0;
  Status Add(const SelectedRows& rows) { return rows.Number(0) > 3000 ? ZOLT_E_FORMAT_VALUE : Status(); }
  // A failed scan must not merge any partial results, so a call is itself an error.
  void Merge(const Failing&) { ADD_FAILURE(); }
};

TEST_F(ScanTest, FailuresEndTheScan) {
  // 5000 rows reach beyond row 3000, where Add begins to fail; its status must be returned
  // unchanged.
  const auto file = MakeFile({5000}, false);
  Failing failing;
  EXPECT_EQ(ScanRows(pool, {file.get()}, failing), ZOLT_E_FORMAT_VALUE);
}

}  // namespace
}  // namespace zolt
