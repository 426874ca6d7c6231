// A server on a machine where other programs use most of the memory.
#include <gmock/gmock.h>

#include <cmath>
#include <future>
#include <numeric>
#include <thread>

#include "client/aggregates.h"
#include "client/columns.h"
#include "client/derived.h"
#include "client/distributions.h"
#include "client/launched_server.h"
#include "client/statistics.h"
#include "client/tables.h"
#include "client/trees.h"
#include "request/action_codes.h"
#include "request/running_requests.h"
#include "runtime/process/memory_cache.h"
#include "tests/failure.h"
#include "tests/limited_group.h"
#include "tests/memory_peak.h"
#include "tests/mpiexec.h"
#include "tests/server/grid_fixture.h"
#include "tests/server/server_fixture.h"
#include "tests/simulated_memory.h"
#include "tests/upload.h"

namespace zolt {
namespace {

// The tests simulate how much memory a machine has and how much is available, and check which
// requests are refused, which still succeed and how far the process grows. Most run in a new
// thread that enters the simulation before it starts the server. They upload data, wait until the
// memory granted for that has expired, report a smaller amount and then send the request in
// question. One test limits a separate server process for real, and the last two use a grid of
// several processes.
constexpr std::int64_t kMebibyte = 1 << 20;
// Grants made for an upload would still count against the next request, so tests wait this long
// before they lower the available memory.
constexpr std::chrono::milliseconds kUntilGrantsExpire{500};

using AvailableMemoryTest = ServerTest;

TEST_F(AvailableMemoryTest, LimitsTheServer) {
  std::thread([this] {
    // The machine has 20,000 MB, of which 2,000 are available, so other programs use 18,000.
    const SimulatedMemory memory(20'000, 2'000);
    if (!memory.Enter()) GTEST_SKIP() << "Only root can simulate the memory of a machine.";
    Start();
    const auto load = [this](const std::string& name) {
      Upload(address, name, TestRows({{U"x", std::vector<double>(600, 1)}}));
    };
    const auto expectRefusal = [&](const std::string& explanation) {
      const StatusReply refusal = Failure([&] { load("REFUSED"); });
      EXPECT_EQ(refusal.status, ZOLT_E_MEMORY_LIMIT);
      EXPECT_THAT(ToUtf8(refusal.message),
                  testing::ContainsRegex("[0-9.]+ [a-zA-Z]+ more are needed, and 0 bytes are available"));
      EXPECT_THAT(ToUtf8(refusal.message), testing::HasSubstr(explanation));
      // The refusal must not harm small requests: the 600 ones in "T" still add up to 600. The
      // table must therefore be loaded before the first refusal.
      EXPECT_EQ(AskSummary(address, {"T"})[0].sum, 600);
    };
    load("T");
    // Of 20,000 MB, 75 percent are 15,000, or 14.6 GB. Other programs already use more than that,
    // so nothing is left although 2,000 MB are available.
    server->Instance().memoryPercent = 75;  // includes the memory of other programs
    expectRefusal(
        "Up to 14.6 GB of 19.5 GB may be in use; to change this, start zoltserver with --memory PERCENT.");
    server->Instance().memoryPercent = MemoryLimit::kAvailable;
    load("OTHER");
    // Now the available memory equals the reserve. With 100 percent there is no reserve, and the
    // same amount suffices for the last table.
    memory.Report(20'000, 512);
    expectRefusal(
        "512 MB are reserved for other programs; to use them, too, start zoltserver with --memory 100.");
    server->Instance().memoryPercent = 100;
    load("LAST");
  }).join();
}

// Each thread has a copy of all groups and their whiskers.
TEST_F(AvailableMemoryTest, IsCheckedForBoxPlotsOfManyGroups) {
  std::thread([this] {
    const SimulatedMemory memory(1'000, 1'000);
    if (!memory.Enter()) GTEST_SKIP() << "Only root can simulate the memory of a machine.";
    Start({.threads = 16});
    std::vector<double> groups, values;
    // Integer division makes 50,000 groups of six values: 0, 1, 2, 3, 4 and 100. The last is an
    // outlier, so the upper whisker must end at 4.
    for (int i = 0; i < 300'000; ++i) groups.push_back(i / 6), values.push_back(i % 6 < 5 ? i % 6 : 100);
    Upload(address, "T", TestRows({{U"g", groups}, {U"x", values}}));
    const std::vector<Text> columns{U"x"};
    const auto ask = [&] { return AskBoxPlot(address, {.table = "T", .by = {{U"g"}}}, columns); };
    std::this_thread::sleep_for(kUntilGrantsExpire);
    memory.Report(1'000, 120);
    EXPECT_EQ(StatusOfRequest(ask), ZOLT_E_MEMORY_LIMIT);
    // With enough memory the same request succeeds, so the refusal was due to the memory alone.
    memory.Report(1'000, 1'000);
    EXPECT_EQ(ask().at(0).record.highWhisker, 4);
  }).join();
}

// There would be no room for a copy of all values.
TEST_F(AvailableMemoryTest, SufficesForBoxPlotsOfLargeGroups) {
  std::thread([this] {
    const SimulatedMemory memory(1'000, 1'000);
    if (!memory.Enter()) GTEST_SKIP() << "Only root can simulate the memory of a machine.";
    Start({.threads = 4});
    std::vector<double> groups, values;
    for (int i = 0; i < 600'000; ++i) groups.push_back(i % 3), values.push_back(i % 1001);
    // A single huge value stretches the range of the first group so far that cells of equal width
    // would put all its other values into one.
    values[0] = 1e300;
    Upload(address, "T", TestRows({{U"g", groups}, {U"x", values}}));
    const std::vector<Text> columns{U"x"};
    std::this_thread::sleep_for(kUntilGrantsExpire);
    // The process keeps memory that it has freed. Without this call the request could use what the
    // upload left behind, beyond the reported amount.
    ReleaseCachedMemory();
    // About 31 MB are reserved for other programs, which leaves 6.
    memory.Report(1'000, 37);
    const auto found = AskBoxPlot(address, {.table = "T", .by = {{U"g"}}}, columns);
    ASSERT_EQ(found.size(), 3);
    for (const auto& each : found) {
      // The values of each group run evenly from 0 to 1000, so the median is 500, and the huge
      // value must not move the whisker.
      EXPECT_EQ(each.record.quartiles[1], 500);
      EXPECT_EQ(each.record.highWhisker, 1000);
    }
  }).join();
}

// Searching the percentiles of small groups would need more memory than sorting copies of their values.
TEST_F(AvailableMemoryTest, IsNotExceededByPercentilesOfSmallGroups) {
  std::thread([this] {
    const SimulatedMemory memory(1'000, 1'000);
    if (!memory.Enter()) GTEST_SKIP() << "Only root can simulate the memory of a machine.";
    Start({.threads = 4});
    const std::vector<Text> names{U"a", U"b", U"c", U"d", U"e", U"f", U"g", U"h", U"i", U"j"};
    std::vector<double> groups;
    // This gives 35,000 groups of only four rows each, and ten columns to search in each of them.
    for (int i = 0; i < 140'000; ++i) groups.push_back(i % 35'000);
    std::vector<TestColumn> columns{{U"group", groups}};
    for (const Text& name : names) columns.push_back({name, groups});
    Upload(address, "T", TestRows(columns));
    std::this_thread::sleep_for(kUntilGrantsExpire);
    ReleaseCachedMemory();
    memory.Report(1'000, 100);  // of which 31 are for other programs
    // The peak is measured from here, so the upload doesn't count. The server runs in this
    // process.
    const MemoryPeak peak(getpid());
    const auto ask = [&] {
      AskPercentiles(address, {.table = "T", .by = {{U"group"}}}, names, {}, [](const auto&) {});
    };
    (void)StatusOfRequest(ask);  // may be refused
    // The bound is the 100 MB that are available less the 31 for other programs. It holds whether
    // the request is refused or not.
    EXPECT_LT(peak.Growth(), 69 * kMebibyte);
  }).join();
}

// Each thread counts the values in cells of its own.
TEST_F(AvailableMemoryTest, SufficesForPercentilesOnManyThreads) {
  std::thread([this] {
    const SimulatedMemory memory(1'000, 1'000);
    if (!memory.Enter()) GTEST_SKIP() << "Only root can simulate the memory of a machine.";
    Start({.threads = 64});
    std::vector<double> values;
    // The values are 1 to 19,999 and one huge one in place of 0. The two in the middle of the
    // 20,000 are 10,000 and 10,001, so the median is 10,000.5.
    for (int i = 0; i < 20'000; ++i) values.push_back(i > 0 ? i : 1e300);
    Upload(address, "T", TestRows({{U"x", values}}));
    std::this_thread::sleep_for(kUntilGrantsExpire);
    ReleaseCachedMemory();
    memory.Report(1'000, 60);
    EXPECT_EQ(AskPercentiles(address, {"T"}).at(1).value, 10'000.5);
  }).join();
}

// If each took memory block by block, several large copies at the same time would all fail.
TEST_F(AvailableMemoryTest, IsReservedForAllRowsOfACopy) {
  std::thread([this] {
    const SimulatedMemory memory(1'000, 1'000);
    if (!memory.Enter()) GTEST_SKIP() << "Only root can simulate the memory of a machine.";
    Start();
    Upload(address, "T", TestRows({{U"x", std::vector<double>(1'000'000, 1)}}));
    memory.Report(1'000, 20);
    const auto copy = [this] { return AskPartition(address, {"T"}); };
    // The message must name the need of the whole copy, not of its first block: 16 bytes for each
    // of a million rows are 15.3 MB.
    EXPECT_THAT(ToUtf8(Failure(copy).message), testing::HasSubstr("15.3 MB more are needed"));
    memory.Report(1'000, 1'000);
    EXPECT_EQ(AskNumRows(address, {copy()}), 1'000'000);
  }).join();
}

// A slow formula takes many seconds to fill 57 MB.
TEST_F(AvailableMemoryTest, IsReservedUntilAComputedColumnIsFilled) {
  std::thread([this] {
    const SimulatedMemory memory(1'000, 1'000);
    if (!memory.Enter()) GTEST_SKIP() << "Only root can simulate the memory of a machine.";
    Start();
    for (const char* const table : {"T", "U"}) {
      Upload(address, table, TestRows({{U"x", std::vector<double>(300'000, 1)}}));
    }
    std::this_thread::sleep_for(kUntilGrantsExpire);  // those for the upload
    // Each column needs 300,000 times 200 bytes, about 57 MB. The remaining 80 MB have room for
    // one of them, not for two.
    memory.Report(1'000, 111);                        // of which 31 are for other programs
    const Text slow = U"length f $ 200; do i = 1 to 200000; n = x + i; end; f = left(n);";
    const auto addQuickly = [this] {
      AskAddColumn(address, "U", U"f", U"length f $ 200; f = left(x);", true);
    };
    {
      // The block ends the connection while the formula is still running, which abandons the
      // request and so gives back its memory.
      Connection connection(address);
      connection.Write(MakeHeader(action::computedColumn, "T"));
      connection.Authenticate();
      connection.Write(QJPLIM_COMPUTEDCOL_PARMS{{U'f'}, static_cast<std::int32_t>(slow.size()), {}});
      connection.WriteText(slow);
      // The wait is as long as a grant lasts. The second request must still be refused, so the
      // memory has to stay reserved while the column is being filled.
      std::this_thread::sleep_for(kUntilGrantsExpire);
      EXPECT_EQ(StatusOfRequest(addQuickly), ZOLT_E_MEMORY_LIMIT);
    }
    Await([&] { return StatusOfRequest(addQuickly).Ok(); });  // once the other request has ended
  }).join();
}

// What a request has used and what the process has retained is needed again if clients are connected that
// have sent nothing, or only a part of their header.
TEST_F(AvailableMemoryTest, IsReleasedWhileClientsAreSilent) {
  std::thread([this] {
    const SimulatedMemory memory(1'000, 1'000);
    if (!memory.Enter()) GTEST_SKIP() << "Only root can simulate the memory of a machine.";
    Start();
    constexpr std::size_t kArea = 100 * kMebibyte;
    InstanceState& instance = server->Instance();
    ClientLink noClient(nullptr, instance.end);
    const auto retainArea = [&] {
      // The context makes this thread's work count as a request until the lambda returns. The
      // freed area is then kept or released, depending on whether another request is running.
      const RequestContext ccx(instance, noClient);
      FreeArea(AllocateLargeArea(kArea), kArea);
      EXPECT_TRUE(MemoryLimit().CheckMemLimit(900 * kMebibyte).Ok());
    };
    const Connection silent(address);
    Connection slow(address);
    // These four bytes are only the beginning of a header, so this client has no running request
    // yet.
    slow.Write(std::int32_t{0});
    retainArea();
    EXPECT_LT(CachedMemory(), 4 * kMebibyte);  // except parts of huge pages

    QJPLIM_ACTION header = MakeHeader(action::serverVersion);
    // The header announces a clause that is never sent, so the request keeps running and waits for
    // it.
    header.whereLength = 1;
    const Connection running = Ask(header);
    Await([&] { return instance.Data<RunningRequests>().count == 1; });
    retainArea();
    // While a request runs, the area must be retained for reuse.
    EXPECT_GE(CachedMemory(), kArea);
  }).join();
}

// Their threads have very many short lists of values. A machine can have many processors for little memory.
TEST_F(AvailableMemoryTest, IsNotExceededByMovingMediansOfSeveralClients) {
  const LimitedGroup group(500);
  if (!group) GTEST_SKIP() << "Only root can limit the memory of processes.";
  // The server must be a process of its own, since the group limits whole processes. Only the
  // program is taken from the command line for one process; its options are added here.
  const LaunchedServer limited(group.CommandLine({CommandLine(1, "zoltserver").front(), "--threads", "16"}));
  std::vector<double> id(2'000'000), values;
  std::iota(id.begin(), id.end(), 0);
  // The products wander through the range from 0 to 1000, so neighbouring rows differ but each run
  // has the same data.
  for (const double each : id) values.push_back(std::fmod(each * 0.7919, 1000));
  Upload(limited.Address(), "T", TestRows({{U"id", id}, {U"x", values}}));
  AggregateRequest medians{.items = {{U"x", aggregator::q2}}};
  AggregateParms& steps = medians.Every(U"id", {}).steps;
  steps.binStart = steps.windowBinStart = 0;
  // A window is 20 times as long as a step, so neighbouring windows overlap and a value can belong
  // to 20 of them.
  steps.binEnd = 1000;
  steps.windowBinEnd = 20'000;
  // Further rounds show that the server has survived the earlier ones and can use its memory
  // again.
  for (int time = 0; time < 3; ++time) {
    std::vector<std::future<Status>> clients;
    for (int client = 0; client < 8; ++client) {
      clients.push_back(std::async(std::launch::async, [&] {
        return StatusOfRequest([&] { AskAggregates(limited.Address(), {"T"}, medians); });
      }));
    }
    int done = 0;
    for (auto& client : clients) {
      const Status status = client.get();
      // A refusal is allowed, but a lost connection or any other failure is not.
      EXPECT_TRUE(status.Ok() || status == ZOLT_E_MEMORY_LIMIT);
      done += status.Ok();
    }
    // Refusing all clients would also keep the limit, so at least one must get its result in each
    // round.
    EXPECT_GT(done, 0);
  }
}

// Processes that grow trees alone need all rows, and share the memory of their machine.
using AvailableMemoryOfGrid = GridTest;

TEST_F(AvailableMemoryOfGrid, SufficesForTreesThatProcessesGrowTogether) {
  std::thread([this] {
    const SimulatedMemory memory(20'000, 20'000);
    if (!memory.Enter()) GTEST_SKIP() << "Only root can simulate the memory of a machine.";
    Start({.memoryPercent = 75});
    std::vector<TestColumn> columns{{U"x", {}}, {U"y", {}}};
    for (int i = 0; i < 200'000; ++i) {
      columns[0].values.push_back(i % 10);
      // The target is 1 exactly if x is above 4, so one split separates the rows.
      columns[1].values.push_back(i % 10 > 4);
    }
    Upload(address, "T", TestRows(columns));
    std::this_thread::sleep_for(kUntilGrantsExpire);
    // Then 14,955 MB are in use. The limit of 75 percent is 15,000, which leaves 45 MB for all
    // processes together.
    memory.Report(20'000, 5'045);
    TreeRequest request{.target = U"y"};
    request.parameters.maxLevel = 100;
    request.forest.nTree = 3;
    EXPECT_EQ(AskForest(address, {"T"}, request).tables.size(), 2);
  }).join();
}

// Each process alone would have enough memory for a copy of its values.
TEST_F(AvailableMemoryOfGrid, IsNotExceededByBoxPlots) {
  std::thread([this] {
    const SimulatedMemory memory(1'000, 1'000);
    if (!memory.Enter()) GTEST_SKIP() << "Only root can simulate the memory of a machine.";
    Start({.memoryPercent = MemoryLimit::kAvailable});
    for (std::size_t rank = 0; rank <= kWorkers; ++rank) {
      InstanceState& process = Process(rank);
      // Giving all processes the same host name makes them count as sharing one machine. The list
      // has an entry for each worker and one for rank 0.
      process.hosts.assign(kWorkers + 1, process.grid.ProcessorName());
    }
    std::vector<double> groups, values;
    for (int i = 0; i < 1'500'000; ++i) groups.push_back(i % 3), values.push_back(i % 1001);
    Upload(address, "T", TestRows({{U"g", groups}, {U"x", values}}));
    const std::vector<Text> columns{U"x"};
    std::this_thread::sleep_for(kUntilGrantsExpire);
    ReleaseCachedMemory();
    memory.Report(1'000, 91);  // of which 31 are for other programs
    // The processes of the grid are threads of this one, so the peak covers them all.
    const MemoryPeak peak(getpid());
    const auto found = AskBoxPlot(address, {.table = "T", .by = {{U"g"}}}, columns);
    // Of the 91 MB, 60 remain after the reserve. The processes must keep to this together, not
    // each for itself.
    EXPECT_LT(peak.Growth(), 60 * kMebibyte);
    ASSERT_EQ(found.size(), 3);
    EXPECT_EQ(found[0].record.quartiles[1], 500);
  }).join();
}

}  // namespace
}  // namespace zolt
