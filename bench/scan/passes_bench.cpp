// A thousand scans of a million rows, as in a model fit: over columns that the first scan caches, with a
// clause and a computed column, and over plain arrays as a baseline. Ten scans of the stored rows show how
// much caching saves.
#include <benchmark/benchmark.h>

#include <cstring>

#include "scan/dense_scan.h"

namespace zolt {
namespace {

// Fits a line by repeated passes, where each pass needs the slope that the one before it produced.
// Fit drives the passes, Passes supplies threads and a fresh scan per iteration, and Line
// accumulates the sums, one copy per thread in the array version. Rows prepares the same selection
// twice, as stored rows with a clause and a computed column and as plain arrays, so the three
// benchmarks do the same arithmetic on the same values.
constexpr std::size_t kRows = 1'000'000;
constexpr std::size_t kRowLength = 61;

// The numbers follow 13 bytes of blanks, so column 4 starts at byte 45.
constexpr ValueLocation Column(std::size_t i) {
  return {.isText = false, .offset = static_cast<std::int64_t>(13 + 8 * i)};
}
// The offset counts within the computed values, not within the stored row, and matches the binding
// of ratio in Rows.
constexpr ValueLocation kRatio{.isText = false, .isComputed = true, .offset = 0};

// Sum of squares and gradient of a regression line through the origin, a typical accumulator of models.
struct Line {
  double slope;
  double squares = 0, gradient = 0;

  void Add(const double* x, const double* y, std::size_t count) {
    for (std::size_t i = 0; i < count; ++i) {
      const double residual = y[i] - slope * x[i];
      squares += residual * residual;
      gradient += residual * x[i];
    }
  }
  // Columns 0 and 1 are positions in the list given to DenseScan, which must name the ratio first
  // and column 4 second.
  void Add(const DenseRows& rows) { Add(rows.Column(0), rows.Column(1), rows.Size()); }
  void Add(const SelectedRows& rows) {
    double x[SelectedRows::kMost], y[SelectedRows::kMost];
    rows.Gather(kRatio, x);
    rows.Gather(Column(4), y);
    Add(x, y, rows.Size());
  }
  // Adds up the sums but not the slope, which must be the same in both parts.
  void Merge(const Line& other) {
    squares += other.squares;
    gradient += other.gradient;
  }
};

// Rows of six numbers, with a clause on the first one and the quotient of two others as a computed column.
class Rows {
 public:
  Rows() : file(kRowLength, {0, 0}) {
    std::uint64_t state = 1;
    RowMemory rows(kRows * kRowLength);
    std::memset(rows.data(), ' ', rows.size());
    for (std::size_t at = 0; at < rows.size(); at += kRowLength) {
      double values[6];
      for (double& value : values) {
        state = state * 6364136223846793005 + 1442695040888963407;
        // Adding 1 moves the values to [1, 2), so the quotient never divides by zero, and the
        // clause keeps about 80 percent of the rows.
        value = static_cast<double>(state >> 40) / (1 << 24) + 1;
      }
      std::memcpy(rows.data() + at + 13, values, sizeof values);
      // Repeats the clause v1 > 1.2 and the program ratio = v4 / v3 in C++. A change to either has
      // to be made in both places, or the baseline would fit other data.
      if (values[0] <= 1.2) continue;
      x.push_back(values[3] / values[2]);
      y.push_back(values[4]);
    }
    if (file.AddBlockToFile(std::move(rows), kRows * kRowLength).Failed()) std::abort();

    auto compiler = CreateCompiler({.encoding = CreateTranscoder(kUtf8)});
    const std::size_t row = compiler->DeclareArray(), values = compiler->DeclareArray();
    compiler->BindNumeric(row, U"v3", Column(2).offset);
    compiler->BindNumeric(row, U"v4", Column(3).offset);
    compiler->AddSource(U"ratio = v4 / v3;");
    if (compiler->ParseProgram().Failed()) std::abort();
    compiler->BindNumeric(values, U"ratio", kRatio.offset);
    if (compiler->GenerateCode().Failed()) std::abort();
    computed.program = std::move(compiler);
    // Room for one computed number, the ratio at offset 0.
    computed.start.resize(sizeof(double));

    // The clause refers to v1 alone, so every name can resolve to the first column.
    const auto resolve = [](TextView) { return Column(0); };
    if (CompileWhere({{U"v1 > 1.2", resolve}}, {.encoding = CreateTranscoder(kUtf8)}, where).Failed())
      std::abort();
  }

  // The source points into this object, which therefore has to outlive each scan; TheRows holds it
  // in a static.
  RowSource Source() const { return {.file = &file, .where = where.get(), .fresh = &computed}; }

  TableFile file;
  ComputedColumns computed;
  std::shared_ptr<const WhereClause> where;
  std::vector<double> x, y;  // columns of the selected rows
};

const Rows& TheRows() {
  static const Rows rows;
  return rows;
}

template <typename Pass>
void Fit(benchmark::State& state, std::int64_t passes, Pass pass) {
  double slope = 0;
  for (std::int64_t i = 0; i < passes; ++i) {
    Line line{slope};
    if (pass(line).Failed()) return state.SkipWithError("a pass has failed");
    // Steps along the gradient. Dividing by the number of stored rows keeps the step independent
    // of the table's size.
    slope += line.gradient / kRows;
  }
  benchmark::DoNotOptimize(slope);
}

template <typename Scan>
void Passes(benchmark::State& state, std::int64_t passes, Scan makeScan) {
  const auto host = CreateHostHandle();
  ThreadCache cache(*host);
  ThreadPool pool(cache, static_cast<std::size_t>(state.range(0)));
  for (auto _ : state) {
    // The scan is made inside the timed loop, so an iteration pays for filling its cache once and
    // spreads that over its passes.
    auto scan = makeScan(pool);
    Fit(state, passes, [&](Line& line) { return scan.Run(line); });
  }
}

// Distributes the arrays over the threads.
class ArrayScan {
 public:
  explicit ArrayScan(ThreadPool& itsPool) : pool(itsPool), lines(pool.Size()) {}

  Status Run(Line& total) {
    const std::vector<double>&x = TheRows().x, &y = TheRows().y;
    const Status status = pool.Run([&](PoolThread& thread) {
      // Multiplying before dividing leaves neither gaps nor overlaps when the size is no multiple
      // of the thread count: 10 values on 8 threads give thread 3 the values 3 and 4.
      const std::size_t begin = x.size() * thread.Index() / thread.Count(),
                        end = x.size() * (thread.Index() + 1) / thread.Count();
      Line line{total.slope};
      line.Add(x.data() + begin, y.data() + begin, end - begin);
      lines[thread.Index()].line = line;
      return Status();
    });
    // Merging happens after the pool has finished, on the calling thread, so the slots need no
    // lock.
    for (const Slot& slot : lines) total.Merge(slot.line);
    return status;
  }

 private:
  // The alignment puts each thread's result on its own 64-byte cache line, so writes by one thread
  // do not slow down the others.
  struct alignas(64) Slot {
    Line line;
  };
  ThreadPool& pool;
  std::vector<Slot> lines;
};

void ThousandOverArrays(benchmark::State& state) {
  Passes(state, 1000, [](ThreadPool& pool) { return ArrayScan(pool); });
}
void ThousandOverColumns(benchmark::State& state) {
  Passes(state, 1000, [](ThreadPool& pool) {
    return DenseScan({{kRatio, Column(4)}}, pool, TheRows().Source());
  });
}
void TenOverRows(benchmark::State& state) {
  Passes(state, 10, [](ThreadPool& pool) { return RowScan(pool, TheRows().Source()); });
}

#define BY_WORKERS Arg(1)->Arg(8)->Unit(benchmark::kMillisecond)->UseRealTime()
BENCHMARK(ThousandOverArrays)->BY_WORKERS;
BENCHMARK(ThousandOverColumns)->BY_WORKERS;
BENCHMARK(TenOverRows)->BY_WORKERS;

}  // namespace
}  // namespace zolt
