// Communication between the processes of a grid. The tests of `Collective` run in all processes of a grid at
// once: first in a single process, then in the grids that `Grid` starts.
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <numeric>
#include <random>
#include <thread>

#include "host/api/grid.h"
#include "host/api/kernel.h"
#include "tests/mpiexec.h"

namespace zolt {
namespace {

class Collective : public testing::Test {
 protected:
  // Runs once per suite, so Collective and CollectiveSlow each join anew. The handle comes first
  // because joining needs it, and the grid is reset before a later suite replaces the handle.
  static void SetUpTestSuite() {
    host = CreateHostHandle();
    grid = JoinGrid(*host);
  }
  static void TearDownTestSuite() { grid.reset(); }

  // Reproducible numbers that differ by process.
  static std::vector<std::int64_t> Numbers(int member, std::size_t count) {
    // The standard fixes the output of this generator, so each process can work out what another
    // one has sent. The shift leaves 56 bits, which keeps the numbers from being negative.
    std::mt19937_64 random(static_cast<std::uint64_t>(member));
    std::vector<std::int64_t> numbers(count);
    for (auto& number : numbers) number = static_cast<std::int64_t>(random() >> 8);
    return numbers;
  }

  static inline std::unique_ptr<QJHandle> host;
  static inline std::unique_ptr<QJGrid> grid;
  Communicator& world = grid->World();
  const int size = world.Size();
  const int rank = world.Rank();
};
using CollectiveSlow = Collective;

// Out and In are views without a copy, so the vector must outlive the transfer and keep its size.
template <typename Value>
std::span<const std::byte> Out(const std::vector<Value>& values) {
  return std::as_bytes(std::span(values));
}
template <typename Value>
std::span<std::byte> In(std::vector<Value>& values) {
  return std::as_writable_bytes(std::span(values));
}

TEST_F(Collective, CombinesOneNumber) {
  EXPECT_EQ(world.Sum(rank + 1), size * (size + 1) / 2);
  EXPECT_EQ(world.Minimum(rank - 5), -5);
  EXPECT_EQ(world.Maximum(rank), size - 1);
  // In five processes, process 2 runs out of memory, process 0 reports a table in change and the
  // rest succeed. All must agree on the memory error, although it isn't from the first process. In
  // a single process the first condition wins.
  const Status mine = rank == size / 2 ? ZOLT_E_NO_MEMORY : rank == 0 ? ZOLT_E_TABLE_IN_CHANGE : Status();
  EXPECT_EQ(ReconcileStatus(world, mine), ZOLT_E_NO_MEMORY);
}

TEST_F(Collective, MergesRecordsInTheSameOrderForAll) {
  // Records the order of merges.
  struct Trace {
    std::uint64_t steps, sum;
  };
  // Multiplying by 31 makes the result depend on the order, whereas the sum shows whether each
  // record was counted once. Members must be merged one by one in ascending order: two give 1 * 31
  // + 2 = 33, a third 33 * 31 + 3 = 1026. The records are copied because the bytes may not be
  // aligned for a Trace.
  const auto merge = [](const std::byte* from, std::byte* into, std::size_t count) {
    for (std::size_t i = 0; i < count; ++i) {
      Trace mine, other;
      std::memcpy(&mine, into + i * sizeof mine, sizeof mine);
      std::memcpy(&other, from + i * sizeof other, sizeof other);
      mine = {mine.steps * 31 + other.steps, mine.sum + other.sum};
      std::memcpy(into + i * sizeof mine, &mine, sizeof mine);
    }
  };
  std::uint64_t steps = 1;
  for (int member = 1; member < size; ++member) steps = steps * 31 + static_cast<std::uint64_t>(member) + 1;
  const auto sum = static_cast<std::uint64_t>(size * (size + 1) / 2);

  for (const std::size_t count : {0, 1, 3, 1000, 2'100'000}) {  // the last one is sent in two parts
    const Trace own{static_cast<std::uint64_t>(rank) + 1, static_cast<std::uint64_t>(rank) + 1};
    std::vector<Trace> records(count, own);
    const auto expect = [&](const Trace& wanted) {
      for (const Trace& record : records) {
        ASSERT_TRUE(record.steps == wanted.steps && record.sum == wanted.sum) << record.steps;
      }
    };
    // With a target given, the last process gets the result, and the records of the others must
    // remain as they were.
    world.Reduce(In(records), sizeof(Trace), merge, size - 1);
    expect(rank == size - 1 ? Trace{steps, sum} : own);
    records.assign(count, own);
    world.Reduce(In(records), sizeof(Trace), merge);
    expect({steps, sum});
  }
}

TEST_F(Collective, BroadcastsFromAnyMember) {
  for (int root = 0; root < size; ++root) {
    for (const std::size_t count : {0, 1, 2'100'001}) {  // the last one is sent in three parts
      const auto wanted = Numbers(root, count);
      // The other processes start with zeros, so the right numbers can't have been there before
      // the broadcast.
      auto numbers = root == rank ? wanted : std::vector<std::int64_t>(count);
      world.Broadcast(In(numbers), root);
      EXPECT_EQ(numbers, wanted);
    }
  }
}

// Both processes know the length of each part, which may be 0. Each process sends three parts to each other
// one.
TEST_F(Collective, ExchangesPartsOfAnySize) {
  // Lengths are 0, 70001 or 140002 numbers, depending on both partners and the turn. The seed
  // differs for each combination, so swapped parts are noticed.
  const auto part = [](int from, int to, int turn) {
    return Numbers(100 * from + to + 1000 * turn,
                   static_cast<std::size_t>((from + 2 * to + turn) % 3 * 70'001));
  };
  std::vector<std::vector<std::int64_t>> sent, received;
  std::vector<Communicator::Bytes> out;
  std::vector<Communicator::Room> in;
  // Slot i belongs to partner i % size in turn i / size: with two processes, slot 3 is the second
  // part for process 1.
  for (int i = 0; i < 3 * size; ++i) {
    sent.push_back(part(rank, i % size, i / size));
    received.emplace_back(part(i % size, rank, i / size).size());
  }
  for (const auto& numbers : sent) out.push_back(Out(numbers));
  for (auto& numbers : received) in.push_back(In(numbers));
  world.AllToAll(out, in);
  for (int i = 0; i < 3 * size; ++i) {
    EXPECT_EQ(received[static_cast<std::size_t>(i)], part(i % size, rank, i / size));
  }

  const auto mine = Numbers(rank, 10);
  std::vector<std::int64_t> all(mine.size() * static_cast<std::size_t>(size));
  world.AllGather(Out(mine), In(all));
  for (int other = 0; other < size; ++other) {
    const auto from = all.begin() + other * 10;
    EXPECT_EQ(std::vector(from, from + 10), Numbers(other, 10));
  }
}

TEST_F(Collective, ReceivesFromAnyProcess) {
  // A communicator of its own keeps the wildcard probe from picking up messages of other tests.
  const auto general = world.Duplicate();
  std::jthread sender([&] {  // runs in parallel with the receiver, which may be the same process
    for (int tag = 0; tag < 20; ++tag) {
      general->Send(Out(Numbers(rank, static_cast<std::size_t>(rank + tag))), size - 1, tag);
    }
  });
  if (rank != size - 1) return;
  std::vector<int> next(static_cast<std::size_t>(size));
  for (int i = 0; i < 20 * size; ++i) {
    // Probing tells the size before the buffer is allocated. The receive then names the source and
    // tag found, so it takes that very message. Messages from one source must arrive in the order
    // sent, which next checks by counting tags.
    const auto found = general->Probe(Communicator::kAnySource, Communicator::kAnyTag);
    std::vector<std::int64_t> numbers(found.bytes / sizeof(std::int64_t));
    const auto envelope = general->Receive(In(numbers), found.source, found.tag);
    EXPECT_EQ(envelope.bytes, found.bytes);
    EXPECT_EQ(found.tag, next[static_cast<std::size_t>(found.source)]++);
    EXPECT_EQ(numbers, Numbers(found.source, static_cast<std::size_t>(found.source + found.tag)));
  }
}

TEST_F(Collective, IsThreadSafe) {
  std::vector<std::unique_ptr<Communicator>> groups;
  // All processes duplicate in the same order before any thread starts, so that group i means the
  // same everywhere. Each thread then has its own group, and their collective calls can't mix.
  for (int i = 0; i < 8; ++i) groups.push_back(world.Duplicate());
  std::vector<std::jthread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([&group = *groups[static_cast<std::size_t>(i)], i, this] {
      for (std::int64_t round = 0; round < 200; ++round) {
        ASSERT_EQ(group.Sum(i * round), i * round * size);
        std::int64_t value = rank == 0 ? i * round : 0;
        group.Broadcast(value, 0);
        ASSERT_EQ(value, i * round);
        group.Barrier();
      }
    });
  }
}

// The message isn't sent before all waiting threads have been called back.
TEST_F(Collective, CallsBackAllWaitingThreads) {
  std::vector<std::unique_ptr<Communicator>> groups;
  for (int i = 0; i < 8; ++i) groups.push_back(world.Duplicate());
  std::vector<std::jthread> threads;
  for (int tag = 0; tag < 8; ++tag) {
    threads.emplace_back([&group = *groups[static_cast<std::size_t>(tag)], tag, this] {
      // The other processes wait in the barrier of their group until process 0 joins it, but
      // process 0 first waits for their messages. These are sent by this callback alone, so the
      // test would hang if a waiting thread weren't called. isTold limits each thread to one
      // message.
      group.onLongWait = [tag, isTold = false, this]() mutable {
        if (!std::exchange(isTold, true)) world.Send({}, 0, tag);
      };
      for (int member = 1; member < size && rank == 0; ++member) world.Receive({}, member, tag);
      group.Barrier();
    });
  }
}

// More bytes than an int can count, with little memory: the same pages are mapped repeatedly.
TEST_F(CollectiveSlow, SendsMessagesOfAnySize) {
  // 33 windows of 64 MiB are 2214592512 bytes, more than the 2147483647 that an int can hold.
  constexpr std::size_t kWindow = std::size_t{64} << 20, kTimes = 33;
  const int file = memfd_create("window", 0);
  ASSERT_EQ(ftruncate(file, kWindow), 0);
  // Reserves one contiguous range of addresses without memory; MAP_FIXED below then replaces it
  // window by window.
  void* const place =
      mmap(nullptr, kWindow * kTimes, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  const std::span memory(static_cast<std::byte*>(place), kWindow * kTimes);
  for (std::size_t i = 0; i < kTimes; ++i) {
    const int access = PROT_READ | PROT_WRITE;
    ASSERT_NE(mmap(&memory[i * kWindow], kWindow, access, MAP_SHARED | MAP_FIXED, file, 0), MAP_FAILED);
  }
  close(file);

  // Five bytes less, so that the length is no multiple of the window.
  const auto message = memory.first(memory.size() - 5);
  if (rank == 0) {
    // Filling one window fills them all, as they share their pages. The receiver has its own file,
    // so its sevens must come from the message.
    std::fill_n(memory.begin(), kWindow, std::byte{7});
    if (size > 1) world.Send(message, 1, 3);
  } else if (rank == 1) {
    EXPECT_EQ(world.Probe(0, 3).bytes, message.size());
    EXPECT_EQ(world.Receive(message, 0, 3).bytes, message.size());
    EXPECT_EQ(std::count(memory.begin(), memory.begin() + kWindow, std::byte{7}), kWindow);
  }
  munmap(place, memory.size());
}

class Grid : public testing::TestWithParam<int> {};

// Starts this test program again in several processes. The filter leaves out the Grid tests, which
// would otherwise start further grids, and the period after the suite keeps Collective from
// matching CollectiveSlow.
void RunOnGrid(int processes, const std::string& suite) {
  std::string command;
  for (const std::string& word : CommandLine(processes, "test_host")) command += "'" + word + "' ";
  command += "--gtest_brief=1 --gtest_filter=" + suite + ".*";
  EXPECT_EQ(std::system(command.c_str()), 0);
}

TEST_P(Grid, PassesAllCollectiveTests) { RunOnGrid(GetParam(), "Collective"); }
// With five processes there are members that are neither first nor last, which two don't have.
INSTANTIATE_TEST_SUITE_P(Of, Grid, testing::Values(2, 5));

// Two processes are enough, since just 0 and 1 exchange the message.
TEST(GridSlow, SendsMessagesOfAnySize) { RunOnGrid(2, "CollectiveSlow"); }

}  // namespace
}  // namespace zolt
