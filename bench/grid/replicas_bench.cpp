// Many clients with small queries on one table, answered by all processes together, by read replicas, or by
// the General from its local copy. Optionally the grid is busy with queries on a large table, which has no
// copies yet.
#include <cstring>
#include <functional>
#include <thread>

#include "actions/stats/wire.h"
#include "bench/grid/server.h"
#include "client/columns.h"
#include "client/distributions.h"
#include "client/statistics.h"
#include "request/action_codes.h"
#include "request/wire.h"
#include "runtime/process/keys.h"

namespace zolt {
namespace {

// A client with minimal overhead, so that processors are available to the servers: it prepares its messages
// in advance and knows the length of the replies.
class MinimalClient {
 public:
  // The values are those of the benchmark argument `count`: 0 asks for a summary, 1 for the number
  // of rows.
  enum Query : std::int64_t { kSummary, kCount };

  // Goes through one real opening to learn the length of the welcome and the key, and sends no
  // query on that connection. Ask then only replays the prepared bytes.
  MinimalClient(const ServerAddress& address, std::int64_t query) : server(address) {
    const TextView clause = query == kCount ? U"a > b" : U"";
    QJPLIM_ACTION header = MakeHeader(query == kCount ? action::numRows : action::summary, "ROWS");
    // Counted in characters, not bytes. The clause itself follows the header in `opening`.
    header.whereLength = static_cast<std::int32_t>(clause.size());
    Add(opening, std::span(&header, 1));
    Add(opening, std::span(clause));
    Connection connection(server);
    connection.Write(opening);
    connection.Expect();
    const auto store = connection.Read<Text>(connection.Read<std::int32_t>());
    // One of the two integers is the length read just above. Later connections must send a store
    // of the same length, or Ask would split the stream in the wrong place.
    welcome = sizeof(ServerHello) + 2 * sizeof(std::int32_t) + store.size() * sizeof(QJChar);
    const std::uint64_t key = getKeyFromStore(store);
    Add(words, std::span(&key, 1));
    // A count sends nothing after the key and keeps the default answer length of 2 * 4 + 8 = 16
    // bytes.
    if (query == kCount) return;
    const QJPLIM_SUMMARY_PARMS parameters{};
    Add(words, std::span(&parameters, 1));
    answerLength = 3 * sizeof(std::int32_t) + kColumns * sizeof(QJPLIM_VARINFO);
  }

  // Many threads call this on one client at once, so it only reads the members and keeps its
  // buffer and socket to itself. Each query opens a connection, which is part of the measured
  // time.
  void Ask() const {
    // Has to hold the welcome and the answer, each read from its start.
    std::byte answer[4096];
    const auto socket = QJSocket::Connect(server.host, server.port);
    (void)socket->WriteAll(opening);
    (void)socket->ReadExactly(std::span(answer).first(welcome));
    (void)socket->WriteAll(words);
    // The only status that is checked: if an earlier step failed, the full answer does not arrive
    // either.
    const auto isAnswered = socket->ReadExactly(std::span(answer).first(answerLength)).status.Ok();
    if (!isAnswered) throw ConnectionLost("No answer.");
  }

 private:
  static constexpr std::size_t kColumns = 4;

  template <typename Records>
  static void Add(std::vector<std::byte>& bytes, Records records) {
    const auto more = std::as_bytes(records);
    bytes.insert(bytes.end(), more.begin(), more.end());
  }

  // Not a copy, so the address must outlive the client.
  const ServerAddress& server;
  std::vector<std::byte> opening, words;
  std::size_t welcome;
  std::size_t answerLength = 2 * sizeof(std::int32_t) + sizeof(std::int64_t);
};

// Starts clients that send large queries without pause.
std::vector<std::jthread> StartBusyClients(const ServerAddress& address, std::int64_t clients) {
  if (clients > 0) Upload(address, 2'000'000, "large");
  std::vector<std::jthread> busy;
  while (std::ssize(busy) < clients) {
    // The thread passes its stop token. Destroying the returned vector requests the stop and waits
    // for the query that is still running.
    busy.emplace_back([&address](const std::stop_token& end) {
      while (!end.stop_requested()) (void)AskSummary(address, {.table = "LARGE", .where = U"a > b * c - d"});
    });
  }
  return busy;
}

constexpr int kClients = 64;

// Returns when all clients are done, because the vector joins its threads on destruction. Time
// relies on that.
void AskTogether(const std::function<void()>& client) {
  std::vector<std::jthread> clients;
  while (std::ssize(clients) < kClients) clients.emplace_back(client);
}

void SmallQueries(benchmark::State& state) {
  constexpr int kQueries = 1000;  // per client; the first ones wait for threads to start
  for (auto _ : state) {
    WithServer(
        [&](const ServerAddress& address) {
          Upload(address, state.range(0));
          for (int i = 0; i < 2; ++i) (void)AskSummary(address, {"ROWS"});
          const MinimalClient client(address, state.range(4));
          // Declared inside the function given to WithServer, so these threads end before the
          // server does.
          const std::vector<std::jthread> busy = StartBusyClients(address, state.range(3));
          Time(state, [&] {
            AskTogether([&] {
              for (int i = 0; i < kQueries; ++i) client.Ask();
            });
          });
        },
        ThreadsEach(), static_cast<int>(state.range(1)), state.range(2));
  }
  state.SetItemsProcessed(state.iterations() * kClients * kQueries);
}
// With 32 bytes per row, 10,000 rows take 320,000 bytes and stay below the limit of 1 << 20, while
// 60,000 rows take 1,920,000 and exceed it. The fixed number of iterations keeps all processes in
// step.
BENCHMARK(SmallQueries)
    ->ArgNames({"rows", "copies", "small", "busy", "count"})
    ->Args({10'000, 0, 0, 0, 0})
    ->Args({10'000, 1, 0, 0, 0})
    ->Args({10'000, 4, 0, 0, 0})
    ->Args({10'000, 0, 0, 0, 1})
    ->Args({10'000, 4, 0, 0, 1})
    ->Args({10'000, 0, 1 << 20, 0, 0})
    ->Args({60'000, 0, 1 << 20, 0, 0})  // 2 MB
    ->Args({60'000, 4, 1 << 20, 0, 0})
    ->Args({60'000, 0, 1 << 20, 0, 1})
    ->Args({60'000, 4, 1 << 20, 0, 1})
    ->Args({300'000, 0, 1 << 20, 0, 0})
    ->Args({300'000, 4, 1 << 20, 0, 0})
    ->Args({60'000, 0, 1 << 20, 4, 0})
    ->Args({60'000, 4, 1 << 20, 4, 0})
    ->UseManualTime()
    ->Iterations(3);

// Everyday queries with the usual client functions.
void EverydayQueries(benchmark::State& state) {
  constexpr int kRounds = 60;
  const Selection all{.table = "ROWS"}, some{.table = "ROWS", .where = U"a > b"};
  Selection byGroup = all;
  byGroup.by.columns = {U"d"};
  for (auto _ : state) {
    WithServer(
        [&](const ServerAddress& address) {
          Upload(address, state.range(0));
          const auto ask = [&](int rounds) {
            for (int i = 0; i < rounds; ++i) {
              (void)AskNumRows(address, all);
              (void)AskNumRows(address, some);
              (void)AskSummary(address, all);
              (void)AskGroupSummary(address, byGroup);
              (void)AskPercentiles(address, all);
            }
          };
          // An untimed start with 6 rounds per client.
          AskTogether([&] { ask(kRounds / 10); });
          Time(state, [&] { AskTogether([&] { ask(kRounds); }); });
        },
        ThreadsEach(), static_cast<int>(state.range(1)));
  }
  // The 5 is the number of queries in a round and must follow changes of the loop above: 64 * 60 *
  // 5 = 19,200 queries per iteration.
  state.SetItemsProcessed(state.iterations() * kClients * kRounds * 5);
}
BENCHMARK(EverydayQueries)
    ->ArgNames({"rows", "copies"})
    ->Args({10'000, 0})
    ->Args({10'000, 4})
    ->UseManualTime()
    ->Iterations(1);

}  // namespace
}  // namespace zolt
