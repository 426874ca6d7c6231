// Changes of a table with 10 million rows of 40 bytes, from connect to reply, and throughput of appended
// rows.
#include <benchmark/benchmark.h>

#include <numeric>

#include "bench/own_server.h"
#include "client/changes.h"
#include "client/columns.h"
#include "client/tables.h"
#include "tables/columns/row_layout.h"

namespace zolt {
namespace {

constexpr std::int64_t kRows = 10'000'000;

enum Kind { Plain, WithFormula, Sorted };  // Sorted: in a hundred partitions

class ChangingTable : public OwnServer {
 public:
  explicit ChangingTable(std::int64_t rows = kRows, std::int64_t kind = Plain)
      : OwnServer({.memoryPercent = 100}) {
    layout.AddNumVar(U"id");
    layout.AddNumVar(U"x");
    layout.AddChrVar(U"kind", 24);
    UploadOptions options{.recordLength = Length()};
    if (kind == Sorted) options.partitionBy = Text(U"x\0", 2), options.orderBy = Text(U"id\0", 3);
    TableUpload upload(address, "T", *layout.Columns(), options);
    for (std::int64_t row = 0; row < rows; row += 100'000) upload.Send(Rows(row, 100'000));
    upload.Finish();
    if (kind == WithFormula) AskAddColumn(address, "T", U"double", U"double = 2 * x");
  }

  std::vector<std::byte> Rows(std::int64_t first, std::int64_t count) const {
    RowWriter rows(layout);
    for (std::int64_t id = first; id < first + count; ++id) {
      rows.Add(static_cast<double>(id)).Add(static_cast<double>(id % 100)).Add("some kind");
    }
    return rows.Take();
  }
  std::int32_t Length() const { return static_cast<std::int32_t>(layout.RowLength()); }

 private:
  RowLayout layout;
};

Text One(std::int64_t id) { return U"id = " + FromAscii(std::to_string(id * 7919 % kRows)); }

// Appends rows in blocks of the given size, with a commit every second.
void Stream(benchmark::State& state, const std::vector<Text>& columns,
            const std::vector<std::int32_t>& offsets) {
  const ChangingTable table(0);
  const std::int64_t chunk = state.range();
  const std::vector<std::byte> rows = table.Rows(0, chunk);
  const std::int64_t chunks = std::min(kRows / chunk, std::int64_t{100'000});
  const auto send = [&] {
    TableAppend target(table.address, "T", {table.Length(), columns, offsets}, -1);
    for (std::int64_t i = 0; i < chunks; ++i) target.Send(rows);
    target.Finish();
  };
  send();  // warm-up: a virtual machine may be slow to provide memory that it has never used
  for (auto _ : state) {
    state.PauseTiming();
    AskDeleteRows(table.address, {"T", U"id >= 0"}, DeleteMode::Purge);
    state.ResumeTiming();
    send();
  }
  state.SetItemsProcessed(state.iterations() * chunks * chunk);
  state.SetBytesProcessed(state.iterations() * chunks * chunk * table.Length());
}
void append_rows(benchmark::State& state) { Stream(state, {}, {}); }
void append_some_columns(benchmark::State& state) { Stream(state, {U"kind", U"id"}, {16, 0}); }
BENCHMARK(append_rows)
    ->Arg(10)
    ->Arg(1000)
    ->Arg(100'000)
    ->Iterations(3)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(append_some_columns)->Arg(100'000)->Iterations(3)->Unit(benchmark::kMillisecond)->UseRealTime();

template <typename Change>
void ChangeTable(benchmark::State& state, Change change) {
  const ChangingTable table(kRows, state.range());
  change(table, 0);
  std::int64_t turn = 0;
  for (auto _ : state) change(table, ++turn);
}

#define CHANGE(name, change)                                                                            \
  void name(benchmark::State& state) {                                                                  \
    ChangeTable(state, [](const ChangingTable& table, [[maybe_unused]] std::int64_t turn) { change; }); \
  }                                                                                                     \
  BENCHMARK(name)->ArgName("kind")->DenseRange(Plain, Sorted)->Unit(benchmark::kMillisecond)->UseRealTime()

CHANGE(append_10_rows, {
  TableAppend target(table.address, "T", {table.Length()});
  target.Send(table.Rows(kRows + turn * 10, 10));
  target.Finish();
});
CHANGE(find_1_row, AskNumRows(table.address, {"T", One(turn)}));
CHANGE(delete_1_row, AskDeleteRows(table.address, {"T", One(turn)}));
CHANGE(update_1_row, AskUpdate(table.address, {"T", One(turn)}, U"kind = 'new'"));
CHANGE(update_a_hundredth, AskUpdate(table.address, {"T", U"x = 50"}, U"kind = 'new'"));
CHANGE(update_half, AskUpdate(table.address, {"T", U"x < 50"}, U"kind = 'new'"));
CHANGE(delete_and_restore_half, {
  AskDeleteRows(table.address, {"T", U"x < 50"});
  AskDeleteRows(table.address, {"T"}, DeleteMode::Restore);
});

// Purges rows and frees their memory. Reports the bytes per second that are scanned and rewritten.
void Purge(benchmark::State& state) {
  const Text clause = U"x < " + FromAscii(std::to_string(state.range()));
  for (auto _ : state) {
    state.PauseTiming();
    auto table = std::make_unique<ChangingTable>();
    state.ResumeTiming();
    AskDeleteRows(table->address, {"T", clause}, DeleteMode::Purge);
    state.PauseTiming();
    table.reset();
    state.ResumeTiming();
  }
  state.SetBytesProcessed(state.iterations() * kRows * 40);
}
BENCHMARK(Purge)->Arg(1)->Arg(50)->Iterations(3)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace zolt
