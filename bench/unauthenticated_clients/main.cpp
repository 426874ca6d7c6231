// A server with many unauthenticated clients. Measures how two thousand silent clients and a hundred that
// send random data affect the response time of a regular one, the server's memory ten seconds later, whether
// twenty clients that request too much memory are refused, and how fast the server stops while clients are
// active.
//
//   build/bin/bench_unauthenticated_clients      one process
//   build/bin/bench_unauthenticated_clients 4    a grid
#include <fcntl.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <random>
#include <thread>

#include "client/administration.h"
#include "client/columns.h"
#include "client/statistics.h"
#include "client/tables.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/wire.h"
#include "tables/columns/row_layout.h"
#include "tests/mpiexec.h"

namespace zolt {
namespace {

using Clock = std::chrono::steady_clock;

double MillisecondsSince(Clock::time_point start) {
  return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
}

// Memory and threads of a server process.
struct Usage {
  double resident = 0, peak = 0, addresses = 0;  // in MiB; `addresses` is the peak address space
  int threads = 0;
};

// A server that is started as a child process.
class ServerUnderTest {
 public:
  explicit ServerUnderTest(int processes, double addressSpace = 0) {
    std::vector<std::string> words = CommandLine(processes, "zoltserver");
    std::vector<char*> arguments;
    for (std::string& word : words) arguments.push_back(word.data());
    arguments.push_back(nullptr);
    int output[2];
    if (pipe(output) != 0) std::abort();
    process = fork();
    if (process == 0) {
      prctl(PR_SET_PDEATHSIG, SIGTERM);
      dup2(output[1], STDOUT_FILENO);
      const rlimit limit{static_cast<rlim_t>(addressSpace * 1024 * 1024), RLIM_INFINITY};
      if (addressSpace > 0) setrlimit(RLIMIT_AS, &limit);
      execvp(arguments[0], arguments.data());
      _exit(127);
    }
    close(output[1]);
    FILE* const lines = fdopen(output[0], "r");
    if (std::fscanf(lines, "port %hu", &address.port) != 1) std::abort();
    const std::string folder = "/proc/" + std::to_string(process) + "/task/" + std::to_string(process);
    std::ifstream children(folder + "/children");
    for (pid_t child; children >> child;) members.push_back(child);
    if (members.empty()) members = {process};
  }

  std::vector<Usage> Look() const {
    std::vector<Usage> all;
    for (const pid_t member : members) {
      std::ifstream report("/proc/" + std::to_string(member) + "/status");
      Usage& usage = all.emplace_back();
      for (std::string line; std::getline(report, line);) {
        const double number = std::atof(line.substr(line.find(':') + 1).c_str());
        if (line.starts_with("VmRSS:")) usage.resident = number / 1024;
        if (line.starts_with("VmHWM:")) usage.peak = number / 1024;
        if (line.starts_with("VmPeak:")) usage.addresses = number / 1024;
        if (line.starts_with("Threads:")) usage.threads = static_cast<int>(number);
      }
    }
    return all;
  }

  pid_t process;
  std::vector<pid_t> members;
  ServerAddress address;
};

void Show(const char* moment, const ServerUnderTest& server) {
  std::printf("%-34s", moment);
  for (const Usage& usage : server.Look()) {
    std::printf("  %5.0f MB (peak %.0f) %4d threads", usage.resident, usage.peak, usage.threads);
  }
  std::printf("\n");
  std::fflush(stdout);
}

void Load(const ServerAddress& server, const std::string& name, std::size_t rows) {
  RowLayout layout;
  layout.AddNumVar(U"x");
  TableUpload upload(server, name, *layout.Columns(), {.recordLength = 8});
  upload.Send(std::vector<std::byte>(8 * rows));
  upload.Finish();
}

void MeasureSummaries(const char* moment, const ServerAddress& server) {
  std::vector<double> times;
  for (int i = 0; i < 500; ++i) {
    const auto start = Clock::now();
    AskSummary(server, {"SMALL"});
    times.push_back(MillisecondsSince(start));
  }
  std::ranges::sort(times);
  std::printf("%-34s  half of the summaries %.2f ms, 95 of 100 %.2f ms, longest %.2f ms\n", moment,
              times[250], times[475], times.back());
  std::fflush(stdout);
}

// Some are silent, some send an incomplete request, some announce a large one.
std::vector<Connection> ConnectSilentClients(const ServerAddress& server) {
  std::vector<Connection> silent;
  for (int i = 0; i < 2000; ++i) {
    Connection& connection = silent.emplace_back(server);
    if (i % 4 == 0) continue;
    QJPLIM_ACTION header = MakeHeader(i % 4 == 3 ? action::addTable : action::numRows, "SMALL");
    if (i % 4 != 3) header.whereLength = i % 4 == 1 ? 1 : 1 << 22;
    connection.Write(header);
  }
  return silent;
}

void SendNonsense(const ServerAddress& server, unsigned seed, const std::atomic<bool>& isOver) {
  constexpr std::int32_t kActions[] = {2, 4, 7, 8, 13, 16, 18, 26, 32, 37, 44, 55, 60, 77, 80};
  std::mt19937 random(seed);
  while (!isOver) {
    try {
      Connection connection(server);
      QJPLIM_ACTION header = MakeHeader(kActions[random() % std::size(kActions)], "SMALL");
      auto* const bytes = reinterpret_cast<unsigned char*>(&header);
      for (unsigned change = random() % 4; change > 0; --change) {
        bytes[random() % sizeof header] = static_cast<unsigned char>(random());
      }
      header.flags &= ~flag::keepLogFiles;  // which doesn't need a right
      connection.Write(header);
      std::vector<std::uint32_t> noise(random() % 500);
      for (std::uint32_t& word : noise)
        word = static_cast<std::uint32_t>(random() % 3 == 0 ? random() : random() % 9);
      connection.Write(std::as_bytes(std::span(noise)));
      if (random() % 2) continue;
      connection.EndWriting();
      connection.ReadStatus();
    } catch (const std::exception&) {
    }
  }
}

void MeasureManyClients(const ServerUnderTest& server) {
  Load(server.address, "SMALL", 1000);
  MeasureSummaries("alone", server.address);
  Show("alone", server);
  {
    std::atomic<bool> isOver = false;
    std::vector<std::jthread> noisy;
    for (unsigned i = 0; i < 100; ++i) {
      noisy.emplace_back([&, i] { SendNonsense(server.address, i, isOver); });
    }
    std::vector<Connection> silent;
    std::jthread connecting([&] { silent = ConnectSilentClients(server.address); });
    MeasureSummaries("while they come", server.address);
    connecting.join();
    MeasureSummaries("among all", server.address);
    Show("among all", server);
    isOver = true;
  }
  std::this_thread::sleep_for(std::chrono::seconds(10));
  Show("10 s after they have gone", server);
}

// Grids have a memory limit as a server setting; for a single process, the system's limit is used.
void LimitMemory(const ServerAddress& server, double mebibytes) {
  Connection connection(server);
  connection.Write(MakeHeader(action::setParm));
  connection.Authenticate();
  QJPLIM_SETPARM parameters{};
  parameters.kind = QJPLIM_SETPARM::kVirtualMemory;
  parameters.value = mebibytes;
  connection.Write(parameters);
  connection.Expect();
}

// Each client requests memory in a different way until it is refused.
void AskForTooMuch(const ServerAddress& server, int client) {
  Text clause = U"x = 0";
  while (clause.size() < 500'000) clause += U" or x = 1";
  for (int round = 0; round < 10; ++round) {
    const std::string name = "G" + std::to_string(client) + "_" + std::to_string(round);
    switch (client % 4) {
      case 0:
      case 1: Load(server, name, std::size_t{16} << 20); break;
      case 2: AskNumRows(server, {"SMALL", clause}); break;
      default: AskSummary(server, {"SMALL", {}, {U"n"}, U"array a{4000000}; a{1} = x; n = a{1};"});
    }
  }
}

void MeasureMemoryRequests(int processes) {
  constexpr double kLimit = 3000;
  const ServerUnderTest server(processes, processes == 1 ? kLimit : 0);
  Load(server.address, "SMALL", 1000);
  if (processes > 1) LimitMemory(server.address, kLimit);
  std::atomic<int> satisfied = 0, refused = 0, lost = 0;
  std::vector<std::jthread> greedy;
  for (int client = 0; client < 20; ++client) {
    greedy.emplace_back([&, client] {
      try {
        AskForTooMuch(server.address, client);
        ++satisfied;
      } catch (const RequestFailed&) {
        ++refused;
      } catch (const ConnectionLost& failure) {
        std::printf("%s\n", failure.what());
        ++lost;
      }
    });
  }
  greedy.clear();
  std::printf("%-34s  %d satisfied, %d refused, %d without an answer\n", "20 that ask for too much",
              satisfied.load(), refused.load(), lost.load());
  for (const Usage& usage : server.Look()) std::printf("%40.0f MB of addresses at most\n", usage.addresses);
  MeasureSummaries("afterwards", server.address);
  StopServer(server.address);
  waitpid(server.process, nullptr, 0);
}

void MeasureShutdown(const ServerUnderTest& server) {
  std::vector<Connection> busy;
  for (int client = 0; client < 20; ++client) {
    Ask(busy.emplace_back(server.address), action::summary,
        {"SMALL", {}, {U"n"}, U"length t $32000; do i = 1 to 90000000; t = trim(t) || 'x'; n = i; end;"});
    busy.back().Write(QJPLIM_SUMMARY_PARMS{});
  }
  std::this_thread::sleep_for(std::chrono::seconds(1));
  const auto start = Clock::now();
  StopServer(server.address);
  int status = 0;
  waitpid(server.process, &status, 0);
  std::printf("%-34s  %.0f ms, status %d\n", "end with 20 busy clients", MillisecondsSince(start), status);
  for (const pid_t member : server.members) {
    const std::string mark = std::to_string(member);
    for (const char* folder : {"/tmp", "/dev/shm"}) {
      for (const auto& file : std::filesystem::directory_iterator(folder)) {
        const std::string name = file.path().filename();
        if (name.ends_with("_" + mark) || name.find("." + mark + ".ulbzolt") != std::string::npos) {
          std::printf("left behind: %s\n", file.path().c_str());
        }
      }
    }
  }
}

}  // namespace
}  // namespace zolt

int main(int argc, char** argv) {
  using namespace zolt;
  signal(SIGPIPE, SIG_IGN);
  rlimit descriptors;
  getrlimit(RLIMIT_NOFILE, &descriptors);
  descriptors.rlim_cur = descriptors.rlim_max;
  setrlimit(RLIMIT_NOFILE, &descriptors);
  const int processes = argc > 1 ? std::atoi(argv[1]) : 1;
  MeasureMemoryRequests(processes);
  const ServerUnderTest server(processes);
  MeasureManyClients(server);
  MeasureShutdown(server);
}
