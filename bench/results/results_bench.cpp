// Builds a result table of 1 million rows by 20 columns and sends it to a client that reads all of it.
#include <benchmark/benchmark.h>
#include <sys/socket.h>

#include <array>
#include <thread>

#include "bench/memory_peak.h"
#include "results/send.h"

namespace zolt {
namespace {

// Measures the building of a large table alone, and then the building together with sending it
// through a local socket pair. In the second case a Client thread drains the other end while the
// main thread writes, because the table is far larger than a socket buffer. The bytes received and
// the largest memory growth are reported as counters.
constexpr std::size_t kRows = 1'000'000;
constexpr std::size_t kNumbers = 18;

QJTable Build() {
  std::vector<std::string> names;
  for (std::size_t i = 0; i < kNumbers; ++i) names.push_back("Statistic " + std::to_string(i));
  QJTable table(U"Large");
  table.AddColumns({{U"Group", CellType::Character}, {U"Name", CellType::Character}});
  for (const std::string& name : names) table.AddColumns({{FromAscii(name)}});
  for (std::size_t row = 0; row < kRows; ++row) {
    const double x = static_cast<double>(row);
    // Two texts and 18 numbers match the 20 columns added above. The tenth number is missing in
    // every row, and the group repeats after 18 rows.
    table.AddRow(names[row % kNumbers], U"Größe", x, x, x, x, x, x, x, x, x, kMissing, x, x, x, x, x, x, x,
                 x);
  }
  return table;
}

// Reads the other end of the connection.
class Client {
 public:
  explicit Client(int descriptor)
      : reading([this, descriptor] {
          QJSocket socket(descriptor);
          std::vector<std::byte> some(std::size_t{1} << 20);
          while (const std::size_t count = socket.Read(some).moved) bytes += count;
        }) {}
  // Joining first makes the final byte count visible to the caller without a lock or an atomic.
  std::size_t Finish() {
    reading.join();
    return bytes;
  }

 private:
  // Must stay declared before the thread: members are initialized in this order, and the thread
  // adds to bytes as soon as it starts.
  std::size_t bytes = 0;
  std::thread reading;
};

void BuildTable(benchmark::State& state) {
  for (auto _ : state) {
    // The table is destroyed inside the loop, so its release counts towards the time as well.
    const QJTable table = Build();
    benchmark::DoNotOptimize(table.Rows());
  }
  state.SetItemsProcessed(state.iterations() * kRows);
}
BENCHMARK(BuildTable)->Unit(benchmark::kMillisecond);

void BuildAndSendTable(benchmark::State& state) {
  const auto host = CreateHostHandle();
  const auto grid = CreateLocalGrid();
  InstanceState instance(*host, *grid, Role::Soloist, {});
  double growth = 0;
  std::size_t sent = 0;
  for (auto _ : state) {
    const MemoryPeak memory;
    std::array<int, 2> ends;
    if (socketpair(AF_UNIX, SOCK_STREAM, 0, ends.data()) != 0) return state.SkipWithError("no sockets");
    Client client(ends[1]);
    {
      // The inner block releases this end of the connection before Finish is called. The client
      // reads until a read moves no bytes, so joining it while the link was open would wait
      // forever.
      ClientLink link(std::make_shared<QJSocket>(ends[0]), instance.end);
      RequestContext ccx(instance, link);
      const QJTable table = Build();
      SendQJTabTable(ccx, &table);
      if (link.Flush().Failed()) return state.SkipWithError("not sent");
    }
    sent = client.Finish();
    growth = std::max(growth, memory.Growth());
  }
  state.SetItemsProcessed(state.iterations() * kRows);
  state.counters["sent"] = benchmark::Counter(static_cast<double>(sent), {}, benchmark::Counter::kIs1024);
  state.counters["peak"] = benchmark::Counter(growth, {}, benchmark::Counter::kIs1024);
}
BENCHMARK(BuildAndSendTable)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zolt
