// Jobs that processes do together must have exactly the same results as in a single process.
#include "scan/task_group.h"

#include <gmock/gmock.h>

#include <cmath>
#include <numeric>

#include "sparse/distributed_matrix.h"
#include "tests/thread_grid.h"
#include "threads/thread_cache.h"

namespace zolt {
namespace {

class TaskGroupTest : public testing::Test {
 protected:
  // Sums whose rounding depends on the order of additions.
  struct Sums {
    std::vector<double> sums{0, 0};

    void Add(std::uint32_t number, const SparseRow<double>& row) {
      for (std::size_t i = 0; i < row.columns.size(); ++i) {
        sums[row.columns[i] % 2] += std::sin(row.values[i] + number);
      }
    }
    void Merge(const Sums& other) {
      for (std::size_t i = 0; i < sums.size(); ++i) sums[i] += other.sums[i];
    }
    std::span<double> Numbers() { return sums; }
  };

  template <typename Step>
  void Together(int processes, Step step) {
    RunInGrid(processes, [&](Communicator& grid) {
      ThreadPool own(threads, 2);
      step(TaskGroup(own, &grid));
    });
  }

  const std::unique_ptr<QJHandle> host = CreateHostHandle();
  ThreadCache threads{*host};
  ThreadPool pool{threads, 3};
};

TEST_F(TaskGroupTest, ProcessesDistributedRowsInOrder) {
  for (const std::uint32_t rows : {0u, 10u, 3000u, 50'000u}) {
    std::vector<std::vector<SparseEntry<double>>> entries(1);
    for (std::uint32_t i = 0; i < rows; ++i) {
      for (std::uint32_t k = 0; k < i % 7; ++k) entries[0].push_back({i, k * 5, std::sqrt(i + k)});
    }
    SparseMatrix<double> matrix;
    ASSERT_TRUE(matrix.Make(pool, entries, rows, 100).Ok());
    Sums alone;
    ASSERT_TRUE(matrix.Run(pool, alone).Ok());
    for (const int processes : {1, 2, 5}) {
      Together(processes, [&](const TaskGroup& tasks) {
        // Complete rows, or some columns of all rows in each process.
        for (const bool areWhole : {true, false}) {
          const auto first = static_cast<std::uint32_t>(areWhole ? tasks.BeginOf(tasks.Rank(), rows) : 0);
          const auto end = areWhole ? tasks.BeginOf(tasks.Rank() + 1, rows) : rows;
          std::vector<std::vector<SparseEntry<double>>> some(1);
          for (const auto& [row, column, value] : entries[0]) {
            const bool isMine = areWhole ? row >= first && row < end
                                         : column >= tasks.BeginOf(tasks.Rank(), 100) &&
                                               column < tasks.BeginOf(tasks.Rank() + 1, 100);
            if (isMine) some[0].push_back({row - first, column, value});
          }
          Sums sums;
          SparseMatrix<double> mine;
          DistributedMatrix<double> distributed;
          const Status status = tasks.Do([&]() -> Status {
            RETURN_IF_FAILED(mine.Make(tasks.Threads(), some, static_cast<std::uint32_t>(end - first), 100));
            RETURN_IF_FAILED(distributed.Distribute(tasks, mine, first, rows));
            return distributed.Run(tasks, sums);
          });
          EXPECT_TRUE(status.Ok());
          EXPECT_EQ(sums.sums, alone.sums) << rows << ' ' << processes << ' ' << areWhole;
        }
      });
    }
  }
}

TEST_F(TaskGroupTest, ReducesSumsToTheirOwners) {
  constexpr std::size_t kSize = 3'000'000;
  const std::vector<std::size_t> begins{0, 10, 10, kSize};
  Together(3, [&](const TaskGroup& tasks) {
    std::vector<double> numbers(kSize);
    std::iota(numbers.begin(), numbers.end(), tasks.Rank());
    EXPECT_TRUE(tasks.Do([&] { return tasks.ReduceScatter(numbers, begins), Status(); }).Ok());
    const auto rank = static_cast<std::size_t>(tasks.Rank());
    for (std::size_t i = begins[rank]; i < begins[rank + 1]; ++i) {
      ASSERT_EQ(numbers[i], 3 * static_cast<double>(i) + 3);
    }
  });
}

// If any process fails at any point, all must end the step and be ready for the next one.
TEST_F(TaskGroupTest, EndsAStepInAllProcesses) {
  Together(4, [&](const TaskGroup& tasks) {
    for (int failing = 0; failing < 4; ++failing) {
      for (int place = 0; place < 4; ++place) {
        const auto fail = [&](int here) {
          if (failing == tasks.Rank() && here == place) throw std::bad_alloc();
        };
        const Status status = tasks.Do([&]() -> Status {
          fail(0);
          RETURN_IF_FAILED(tasks.RunJobs(9, 9, [&](std::size_t) { fail(1); }));
          std::vector<int> ranks{tasks.Rank()};
          fail(2);
          RETURN_IF_FAILED(tasks.Gather(ranks));
          EXPECT_THAT(ranks, testing::ElementsAre(0, 1, 2, 3));
          fail(3);
          return {};
        });
        EXPECT_EQ(status, ZOLT_E_NO_MEMORY) << failing << ' ' << place;
      }
    }
    EXPECT_TRUE(tasks.Do([&] { return tasks.Agree(); }).Ok());
  });
}

}  // namespace
}  // namespace zolt
