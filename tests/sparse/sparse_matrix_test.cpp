// Sparse matrices, compared with dense ones.
#include "sparse/sparse_matrix.h"

#include <gmock/gmock.h>

#include <map>
#include <random>

#include "host/api/kernel.h"

namespace zolt {
namespace {

using Dense = std::map<std::pair<std::uint32_t, std::uint32_t>, double>;

// Sorted columns may still repeat. The map would merge such entries, so comparing its size with
// Entries() finds them.
Dense ToDense(const SparseMatrix<double>& matrix) {
  Dense all;
  for (std::uint32_t row = 0; row < matrix.Rows(); ++row) {
    const auto [columns, values] = matrix[row];
    EXPECT_TRUE(std::ranges::is_sorted(columns));
    for (std::size_t i = 0; i < columns.size(); ++i) all[{row, columns[i]}] = values[i];
  }
  EXPECT_EQ(all.size(), matrix.Entries());
  return all;
}

// Creates a matrix from single entries.
Status MakeOneByOne(ThreadPool& pool, const std::vector<std::vector<SparseEntry<double>>>& lists,
                    std::uint32_t rows, std::uint32_t columns, SparseMatrix<double>& made) {
  // Keeps the order of the lists, since the last of several values for a cell must win.
  std::vector<SparseEntry<double>> all;
  for (const auto& list : lists) all.insert(all.end(), list.begin(), list.end());
  // Must come first, because the ranges below are only defined for rows of the matrix.
  std::erase_if(all, [&](const auto& entry) { return entry.row >= rows || entry.column >= columns; });
  EntriesInRanges<double> sorted(rows);
  sorted.edges.resize(sorted.ranges.Size() + 1);
  // Counts are stored one place later, so that the sums become the beginnings of the ranges.
  // Counts of 2, 0 and 3 give the edges 0, 2, 2, 5, and the last range has the entries 2 to 4.
  for (const auto& entry : all) ++sorted.edges[sorted.ranges.Of(entry.row) + 1];
  std::partial_sum(sorted.edges.begin(), sorted.edges.end(), sorted.edges.begin());
  // A copy, because these positions advance while entries are placed, and Make still needs the
  // edges.
  std::vector<std::size_t> next = sorted.edges;
  sorted.all = MakeArray<SparseEntry<double>>(all.size());
  // Entries of the same range stay in their order, which the function below needs to keep the
  // latest value.
  for (const auto& entry : all) sorted.all[next[sorted.ranges.Of(entry.row)]++] = entry;
  return made.Make(pool, sorted, columns, [](double& mine, double its) { mine = its; });
}

class SparseMatrixTest : public testing::Test {
 protected:
  // Some entries are outside the matrix.
  std::vector<std::vector<SparseEntry<double>>> Random(std::uint32_t rows, std::uint32_t columns, int count) {
    // The fixed seed gives the same lists for the same arguments.
    std::mt19937 random(3);
    // Entries go to the first five lists in equal, consecutive parts: of 2000, entry 399 goes to
    // list 0 and entry 400 to list 1. The last two lists stay empty.
    std::vector<std::vector<SparseEntry<double>>> lists(7);
    for (int i = 0; i < count; ++i) {
      // The remainder can be `rows` itself, the first number outside. The number of rows, like
      // that of columns, must be below 0xFFFFFFFF, or the divisor would wrap to 0.
      const std::uint32_t row = i % 11 == 5 ? 0xFFFFFFFF : random() % (rows + 1);
      const std::uint32_t column = i % 13 == 5 ? 0xFFFFFFFF : random() % (columns + 1);
      lists[static_cast<std::size_t>(i) * 5 / static_cast<std::size_t>(count)].push_back(
          {row, column, static_cast<double>(i)});
    }
    return lists;
  }

  // The order matters: the cache uses the host and the pool uses the cache, and they are destroyed
  // in reverse.
  std::unique_ptr<QJHandle> host = CreateHostHandle();
  ThreadCache cache{*host};
  ThreadPool pool{cache, 4};
};

TEST_F(SparseMatrixTest, MatchesADenseOne) {
  struct Case {
    std::uint32_t rows, columns;
    int count;
  };
  // The fourth case has more entries than its 35'000 cells, so many cells repeat. In the last one
  // most rows are empty.
  for (const auto& [rows, columns, count] : {Case{0, 0, 0}, Case{1, 1, 5}, Case{3, 400, 2000},
                                             Case{5000, 7, 60'000}, Case{300'000, 90'000, 50'000}}) {
    const auto lists = Random(rows, columns, count);
    Dense sums, last, transposed;
    for (const auto& list : lists) {
      for (const auto& [row, column, value] : list) {
        if (row >= rows || column >= columns) continue;
        sums[{row, column}] += value;
        last[{row, column}] = value;
        transposed[{column, row}] += value;
      }
    }
    SparseMatrix<double> matrix, other;
    ASSERT_TRUE(matrix.Make(pool, lists, rows, columns).Ok());
    EXPECT_EQ(matrix.Rows(), rows);
    EXPECT_EQ(matrix.Columns(), columns);
    // Values are integers with small sums, so doubles add them exactly in any order and can be
    // compared for equality.
    EXPECT_EQ(ToDense(matrix), sums);
    // The same matrix is filled three times from here on, so each call must replace what it held
    // before.
    ASSERT_TRUE(matrix.Transpose(pool, other).Ok());
    EXPECT_EQ(other.Rows(), columns);
    EXPECT_EQ(ToDense(other), transposed);
    ASSERT_TRUE(other.Make(pool, lists, rows, columns, [](double& mine, double next) { mine = next; }).Ok());
    EXPECT_EQ(ToDense(other), last);
    ASSERT_TRUE(MakeOneByOne(pool, lists, rows, columns, other).Ok());
    EXPECT_EQ(ToDense(other), last);
  }
}

// Column numbers leave no bits for row numbers in a combined key.
TEST_F(SparseMatrixTest, SupportsManyColumns) {
  constexpr std::uint32_t rows = 20'000, columns = 0xFFFFFFF0;
  const auto lists = Random(rows, columns, 50'000);
  SparseMatrix<double> matrix, other;
  ASSERT_TRUE(matrix.Make(pool, lists, rows, columns).Ok());
  // This keeps the last value of a cell while Make adds them. Both agree because so few entries
  // among so many cells don't repeat one.
  ASSERT_TRUE(MakeOneByOne(pool, lists, rows, columns, other).Ok());
  // About 42'000 of the 50'000 entries are inside the matrix. This ensures that the comparison
  // below isn't between two nearly empty ones.
  EXPECT_GT(matrix.Entries(), 30'000u);
  EXPECT_EQ(ToDense(other), ToDense(matrix));
}

// Counts entries, and checks the order of the rows.
struct Cells {
  std::size_t entries = 0, last = 0;
  bool isInOrder = true;
  void Add(std::uint32_t row, const SparseRow<NoValue>& its) {
    isInOrder &= row >= last;
    last = row;
    entries += its.columns.size();
  }
  // The other part must cover later rows, so its last row may not be before the last one here.
  void Merge(const Cells& other) {
    isInOrder &= other.isInOrder && other.last >= last;
    last = other.last;
    entries += other.entries;
  }
};

TEST_F(SparseMatrixTest, NeedsNoValues) {
  std::vector<std::vector<SparseEntry<NoValue>>> edges(2);
  // Entries 6 and 7 are both in row 3 and column 4, but in different lists. Each row gets such a
  // pair, which must become one entry, so 10'000 remain.
  for (std::uint32_t i = 0; i < 20'000; ++i) edges[i % 2].push_back({i / 2, i / 4 * 4, {}});
  // Two numbers of 4 bytes each: a missing value must not take space.
  EXPECT_EQ(sizeof edges[0][0], 8);
  SparseMatrix<NoValue> matrix;
  ASSERT_TRUE(matrix.Make(pool, edges, 10'000, 20'000).Ok());
  EXPECT_THAT(matrix[3].columns, testing::ElementsAre(4));
  Cells count;
  ASSERT_TRUE(matrix.Run(pool, count).Ok());
  EXPECT_EQ(count.entries, 10'000u);
  EXPECT_TRUE(count.isInOrder);
}

}  // namespace
}  // namespace zolt
