// Memory reservations of the processes of a grid, on a machine with enough memory for each of them but not
// for all.
#include <thread>

#include "client/aggregates.h"
#include "request/action_codes.h"
#include "request/wire.h"
#include "tables/granted_memory.h"
#include "tests/failure.h"
#include "tests/server_program.h"
#include "tests/simulated_memory.h"
#include "tests/upload.h"

namespace zolt {
namespace {

void AllowHalf(const ServerProgram& server) {
  QJPLIM_SETPARM parameters{};
  parameters.kind = QJPLIM_SETPARM::kMemoryPercent;
  parameters.value = 50;
  Connection connection(server.Address());
  connection.Write(MakeHeader(action::setParm));
  connection.Authenticate();
  connection.Write(parameters);
  connection.Expect();
}

std::string ReservationsFile() { return "/dev/shm" + GrantedMemory::FileName(""); }

// Each of four worker processes needs about 25 MB for the days of its customers.
Status AskForWindows(int times) {
  const ServerProgram server(5, {"--threads", "1"});
  AllowHalf(server);
  std::vector<double> customers, days;
  for (int i = 0; i < 3000; ++i) customers.push_back(i), days.push_back(i % 400);
  Upload(server.Address(), "T", TestRows({{U"customer", customers}, {U"day", days}}));
  AggregateRequest query{.items = {{U"day"}}};
  query.Every(U"day", U"DAY", U"MONTH");
  Status status;
  for (int time = 0; time < times && status.Ok(); ++time) {
    std::this_thread::sleep_for(std::chrono::milliseconds(300));  // reservations expire in this time
    status = StatusOfRequest([&] {
      AskDrop(server.Address(),
              AskAggregateTable(server.Address(), {.table = "T", .by = {{U"customer"}}}, query));
    });
  }
  return status;
}

// Processes open the shared reservations when they first need them.
TEST(SharedReservationsSlow, StayUntilTheLastProcessEnds) {
  std::thread([] {
    // Always reports free memory: only reservations count.
    const SimulatedMemory memory(2 * 80, 2 * 80);
    if (!memory.Enter()) GTEST_SKIP() << "Only root can simulate the memory of a machine.";
    ServerProgram first(2), second(2);
    for (const ServerProgram* const server : {&first, &second}) {
      AllowHalf(*server);
      Upload(server->Address(), "T", TestRows({{U"x", {1}}}));
    }
    first.Stop();
    EXPECT_TRUE(std::filesystem::exists(ReservationsFile()));
    second.Stop();
    EXPECT_FALSE(std::filesystem::exists(ReservationsFile()));
  }).join();
}

TEST(SharedReservationsSlow, KeepAGridWithinItsMemory) {
  std::thread([] {
    // Always reports free memory: only reservations count.
    const SimulatedMemory memory(2 * 80, 2 * 80);
    if (!memory.Enter()) GTEST_SKIP() << "Only root can simulate the memory of a machine.";
    // On a busy machine the processes may reserve at such different times that the first reservations have
    // expired.
    EXPECT_EQ(AskForWindows(20), ZOLT_E_MEMORY_LIMIT);
    std::filesystem::remove(ReservationsFile());
    // If the processes can't share their reservations, none has a reason to refuse. Each gets up to 130 MB in
    // small parts. They all count if it gets them within a moment, because the memory in use never grows.
    memory.Report(4 * 80, 4 * 80);
    std::filesystem::create_directory(ReservationsFile());
    EXPECT_EQ(AskForWindows(1), Status());
  }).join();
}

}  // namespace
}  // namespace zolt
