#include "threads/pool.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mman.h>

#include <chrono>
#include <numeric>
#include <stdexcept>
#include <thread>

namespace zolt {
namespace {

class PoolTest : public testing::Test {
 protected:
  std::unique_ptr<QJHandle> host = CreateHostHandle();
  ThreadCache cache{*host};
};

TEST_F(PoolTest, ThreadsKeepTheirStateBetweenRuns) {
  struct Part {
    std::thread::id thread = std::this_thread::get_id();
    int passes = 0;
  };
  ThreadPool pool(cache, 4);
  PerThread<Part> parts(pool);
  for (int pass = 0; pass < 1000; ++pass) {
    ASSERT_TRUE(pool.Run([&](PoolThread& thread) {
                      Part& part = parts.Of(thread);
                      ++part.passes;
                      return part.thread == std::this_thread::get_id() ? Status() : ZOLT_E_EXCEPTION;
                    })
                    .Ok());
  }
  std::vector<int> passes;
  parts.ForEach([&](const Part& part) { passes.push_back(part.passes); });
  EXPECT_EQ(passes, std::vector<int>(4, 1000));
}

TEST_F(PoolTest, RunsOnFewerThreadsAndAfterARelease) {
  ThreadPool pool(cache, 8);
  for (const std::size_t count : {3, 1, 8, 2}) {
    std::atomic<std::size_t> seen = 0;
    EXPECT_TRUE(pool.Run(count,
                         [&](PoolThread& thread) {
                           seen += thread.Count() == count ? thread.Index() + 1 : 100;
                           return Status();
                         })
                    .Ok());
    EXPECT_EQ(seen, count * (count + 1) / 2);
    pool.Release();
  }
}

const volatile int* const kForbidden =
    static_cast<const int*>(mmap(nullptr, 4096, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));

TEST_F(PoolTest, AFailureStopsAllThreadsOfItsRunOnly) {
  ThreadPool pool(cache, 4);
  const struct {
    ThreadPool::Task task;
    Status status;
  } cases[] = {
      {[](PoolThread&) { return ZOLT_E_FORMAT_VALUE; }, ZOLT_E_FORMAT_VALUE},
      {[](PoolThread&) -> Status { throw std::bad_alloc(); }, ZOLT_E_NO_MEMORY},
      {[](PoolThread&) -> Status { throw std::runtime_error("?"); }, ZOLT_E_EXCEPTION},
      {[](PoolThread&) { return Status(static_cast<std::uint32_t>(*kForbidden)); }, ZOLT_E_EXCEPTION_1},
  };
  for (const std::size_t culprit : {0, 3}) {
    for (const auto& test : cases) {
      EXPECT_EQ(pool.Run([&](PoolThread& thread) {
        if (thread.Index() == culprit) return test.task(thread);
        while (!thread.MustStop()) std::this_thread::yield();
        return Status();
      }),
                test.status);
      EXPECT_TRUE(
          pool.Run([](PoolThread& thread) { return thread.MustStop() ? ZOLT_E_EXCEPTION : Status(); }).Ok());
    }
  }
}

TEST_F(PoolTest, TheWatchCancelsThreadsAnywhere) {
  const auto start = std::chrono::steady_clock::now();
  const auto watch = [start] {
    return std::chrono::steady_clock::now() - start > Milliseconds(200) ? ZOLT_E_TIMEOUT : Status();
  };
  const auto work = [](PoolThread& thread) {
    while (!thread.MustStop()) std::this_thread::yield();
    return Status();
  };
  for (const std::size_t busy : {0, 1}) {  // the other threads have returned or wait for it
    for (const bool meets : {false, true}) {
      ThreadPool pool(cache, 3, watch);
      EXPECT_EQ(pool.Run([&](PoolThread& thread) {
        if (thread.Index() == busy) return work(thread);
        const bool stays = !meets || thread.WaitForAll();
        EXPECT_EQ(stays, !meets);
        return Status();
      }),
                ZOLT_E_TIMEOUT);
    }
  }
}

TEST_F(PoolTest, ANestedRunFailsAtOnce) {
  ThreadPool pool(cache, 4);
  const auto nothing = [](PoolThread&) { return Status(); };
  for (const std::size_t count : {1, 4}) {
    EXPECT_TRUE(pool.Run(count,
                         [&](PoolThread&) {
                           return pool.Run(nothing) == ZOLT_E_EXCEPTION ? Status() : ZOLT_E_FORMAT_VALUE;
                         })
                    .Ok());
    EXPECT_TRUE(pool.Run(nothing).Ok());
  }
}

TEST_F(PoolTest, AThreadCanUseAnotherPool) {
  ThreadPool pool(cache, 4);
  std::atomic<int> passes = 0;
  EXPECT_EQ(pool.Run([&](PoolThread& thread) -> Status {
    ThreadPool alone(thread);
    const std::thread::id id = std::this_thread::get_id();
    for (int pass = 0; pass < 10; ++pass) {
      RETURN_IF_FAILED(alone.Run([&](PoolThread& same) {
        ++passes;
        return same.Count() == 1 && std::this_thread::get_id() == id ? Status() : ZOLT_E_EXCEPTION;
      }));
    }
    if (thread.Index() == 2) return ZOLT_E_FORMAT_VALUE;
    return alone.Run([](PoolThread& same) {  // until the other one has failed
      while (!same.MustStop()) std::this_thread::yield();
      return Status();
    });
  }),
            ZOLT_E_FORMAT_VALUE);
  EXPECT_EQ(passes, 40);
}

TEST_F(PoolTest, ThreadsAreUnpinnedAfterWaking) {
  const auto allowed = [] {
    cpu_set_t set;
    sched_getaffinity(0, sizeof set, &set);
    return CPU_COUNT(&set);
  };
  const int all = allowed();
  ThreadCache threads(*host);
  ThreadPool pool(threads, static_cast<std::size_t>(all));
  for (int pass = 0; pass < 3; ++pass) {
    std::vector<int> processors(pool.Size());
    ASSERT_TRUE(
        pool.Run([&](PoolThread& thread) { return processors[thread.Index()] = allowed(), Status(); }).Ok());
    EXPECT_EQ(processors, std::vector(pool.Size(), all));
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  }
}

TEST_F(PoolTest, PinnedThreadsStayOnTheirProcessors) {
  ThreadCache pinned(*host, true);
  ThreadPool pool(pinned, 3);
  std::vector<int> processors(3);
  ASSERT_TRUE(pool.Run([&](PoolThread& thread) {
                    cpu_set_t set;
                    sched_getaffinity(0, sizeof set, &set);
                    processors[thread.Index()] = CPU_COUNT(&set);
                    return Status();
                  })
                  .Ok());
  EXPECT_EQ(processors[1], 1);
  EXPECT_EQ(processors[2], 1);
}

TEST_F(PoolTest, ThreadsSynchronizeBetweenPhases) {
  ThreadPool pool(cache, 4);
  std::vector<int> values(4, 1);
  // In each round every thread adds up what all have written in the round before.
  ASSERT_TRUE(pool.Run([&](PoolThread& thread) {
                    for (int round = 0; round < 1000; ++round) {
                      const int sum = std::accumulate(values.begin(), values.end(), 0) % 1009;
                      if (!thread.WaitForAll()) return ZOLT_E_EXCEPTION;
                      values[thread.Index()] = sum;
                      if (!thread.WaitForAll()) return ZOLT_E_EXCEPTION;
                    }
                    return Status();
                  })
                  .Ok());
  int expected = 1;
  for (int round = 0; round < 1000; ++round) expected = 4 * expected % 1009;
  EXPECT_EQ(values, std::vector<int>(4, expected));

  // Threads that have returned aren't waited for.
  EXPECT_TRUE(pool.Run([](PoolThread& thread) {
                    for (std::size_t round = 0; round < thread.Index(); ++round) thread.WaitForAll();
                    return Status();
                  })
                  .Ok());
}

}  // namespace
}  // namespace zolt
