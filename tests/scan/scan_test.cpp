#include "scan/scan.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <numeric>

#include "tests/marked_file.h"

namespace zolt {
namespace {

// Rows of a number, which is that of the row, and three bytes that leave it at odd addresses.
constexpr std::size_t kRowLength = 11;
constexpr WhereColumn kNumber{.offset = 3};
constexpr WhereColumn kComputed{.isComputed = true, .offset = 8};

std::unique_ptr<TableFile> MakeFile(const std::vector<std::int64_t>& blocks, bool compress) {
  static const MemoryLimit noLimit{0, 0};
  auto file = std::make_unique<TableFile>(kRowLength, noLimit, compress);
  double number = 0;
  for (const std::int64_t rows : blocks) {
    std::vector<std::byte> bytes(static_cast<std::size_t>(rows) * kRowLength);
    for (std::size_t at = 3; at < bytes.size(); at += kRowLength) {
      std::memcpy(&bytes[at], &number, sizeof number);
      ++number;
    }
    EXPECT_TRUE(file->AddBufToFile(bytes).Ok());
  }
  return file;
}

// Two computed columns; the second is the square of the number.
std::shared_ptr<const ComputedValues> Squares(const std::shared_ptr<TableFile>& file) {
  auto values = std::make_shared<ComputedValues>(file, 16);
  for (const auto& [block, firstRow, marks] : file->Blocks()) {
    values->Add(block);
    for (std::int64_t row = 0; row < block->rows; ++row) {
      const auto square = static_cast<double>((firstRow + row) * (firstRow + row));
      std::memcpy(values->Of(block) + row * 16 + 8, &square, sizeof square);
    }
  }
  return values;
}

// Keeps what it is shown, in order.
struct Numbers {
  std::vector<double> values;
  std::vector<double> computed;

  void Add(const SelectedRows& rows) {
    double column[SelectedRows::kMost];
    rows.Gather(kNumber, column);
    values.insert(values.end(), column, column + rows.Size());
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      EXPECT_EQ(static_cast<double>(rows.Number(i)), column[i]);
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

class ScanTest : public testing::Test {
 protected:
  std::unique_ptr<QJHandle> host = CreateHostHandle();
  ThreadCache cache{*host};
  WorkerPool pool{cache, 5};
};

TEST_F(ScanTest, ShowsEverySelectedRowOnceAndInOrder) {
  std::shared_ptr<const WhereClause> where;
  const auto resolve = [](TextView) { return kNumber; };
  ASSERT_TRUE(
      CompileWhere(U"mod(number, 7) > 2", {.encoding = CreateTranscoder(kUtf8)}, resolve, where).Ok());
  const auto isSelected = [](double number) { return static_cast<int>(number) % 7 > 2; };
  const auto isDeleted = [](std::size_t row) { return row % 3 == 0 || (row >= 256 && row < 1024); };

  for (const auto& blocks :
       std::vector<std::vector<std::int64_t>>{{}, {1}, {10}, {3000}, {700, 1, 256, 2000}}) {
    const auto rows = static_cast<std::size_t>(std::reduce(blocks.begin(), blocks.end()));
    for (const bool compress : {false, true}) {
      std::shared_ptr<TableFile> file = MakeFile(blocks, compress);
      const auto computed = Squares(file);
      for (const bool deletes : {false, true}) {
        if (deletes) {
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
          for (std::size_t workers = 0; workers <= pool.Size(); ++workers) {
            Numbers found;
            if (workers == 0) {
              ASSERT_TRUE(ScanRows(pool, source, found).Ok());
            } else {
              PerWorker<Numbers> parts(pool);
              ASSERT_TRUE(RowScan(pool, source, workers).Run(parts).Ok());
              parts.ForEach([&](const Numbers& part) { found.Merge(part); });
            }
            EXPECT_EQ(found.values, expected);
            for (double& number : expected) number *= number;
            EXPECT_EQ(found.computed, expected);
            expected = found.values;
          }
        }
      }
    }
  }
}

TEST_F(ScanTest, DealsRowsEvenlyAndCompressedBlocksWhole) {
  const auto sizes = [](const std::vector<Share>& shares) {
    std::vector<std::int64_t> rows;
    for (const Share& share : shares) {
      rows.push_back(
          std::accumulate(share.begin(), share.end(), std::int64_t{0},
                          [](std::int64_t sum, const RowRun& run) { return sum + run.end - run.begin; }));
    }
    return rows;
  };
  using Sizes = std::vector<std::int64_t>;
  EXPECT_EQ(sizes(DealRows({MakeFile({1000}, false).get()}, 4)), (Sizes{250, 250, 250, 250}));
  EXPECT_EQ(sizes(DealRows({MakeFile({10, 900, 90}, false).get()}, 4)), (Sizes{250, 250, 250, 250}));
  EXPECT_EQ(sizes(DealRows({MakeFile({2}, false).get()}, 4)), (Sizes{0, 1, 0, 1}));
  EXPECT_EQ(sizes(DealRows({MakeFile({100, 100, 100, 100, 100, 100, 100}, true).get()}, 3)),
            (Sizes{300, 200, 200}));
}

TEST_F(ScanTest, AProcessWithoutRowsTakesPart) {
  Numbers found;
  EXPECT_TRUE(ScanRows(pool, {}, found).Ok());
  EXPECT_TRUE(found.values.empty());
}

TEST_F(ScanTest, PartsStayWithTheirWorkersAndSeeTheSameRowsAgain) {
  const auto file = MakeFile({5000}, false);
  RowScan scan(pool, {file.get()}, 4);
  PerWorker<Numbers> parts(pool);
  for (int pass = 0; pass < 3; ++pass) ASSERT_TRUE(scan.Run(parts).Ok());
  parts.ForEach([](const Numbers& part) {
    ASSERT_EQ(part.values.size(), 3 * 1250u);
    EXPECT_TRUE(std::equal(part.values.begin(), part.values.begin() + 1250, part.values.begin() + 1250));
  });
}

TEST_F(ScanTest, WorkersTakeTheSharesInTurn) {
  const auto file = MakeFile({100, 100, 100, 100, 100, 100, 100}, false);
  std::vector<Share> shares;
  for (const TableFile::Place& place : file->Blocks()) shares.push_back({{&place, 0, place.block->rows}});
  std::vector<std::size_t> found;
  for (const bool hasRows : {false, true}) {
    PerWorker<Numbers> parts(pool);
    ASSERT_TRUE(RowScan(pool, {file.get()}, hasRows ? shares : std::vector<Share>()).Run(parts).Ok());
    parts.ForEach([&](const Numbers& part) { found.push_back(part.values.size()); });
  }
  EXPECT_EQ(found, (std::vector<std::size_t>{200, 200, 100, 100, 100}));
}

struct Failing {
  int added = 0;
  Status Add(const SelectedRows& rows) { return rows.Number(0) > 3000 ? ZOLT_E_FORMAT_VALUE : Status(); }
  void Merge(const Failing&) { ADD_FAILURE(); }
};

TEST_F(ScanTest, FailuresEndThePass) {
  const auto file = MakeFile({5000}, false);
  Failing failing;
  EXPECT_EQ(ScanRows(pool, {file.get()}, failing), ZOLT_E_FORMAT_VALUE);
}

}  // namespace
}  // namespace zolt
