#include "engines/transform/count_bins.h"

#include <algorithm>
#include <numeric>

#include "groups/keys.h"
#include "request/columns.h"
#include "request/tables.h"
#include "scan/scan.h"

namespace zolt {
namespace {

// A target in the rows.
struct Target {
  std::size_t variable;
  ValueLocation place;
  bool isNumeric;
  double mean;  // sums of squares are relative to it
};

// A column whose bins are counted.
struct CountedColumn {
  TransformedColumn* column;
  ValueLocation place;
  std::size_t target;  // or kNone
  std::size_t classes;
  std::size_t firstBin, firstCount;  // offsets of this column in the arrays for all columns
  double imputed = kMissing;         // counted instead of missing values
};

// The bins to be counted, and the targets whose classes are counted in them.
struct CountPlan {
  std::vector<CountedColumn> columns;  // columns of the same variable are adjacent
  std::vector<Target> targets;
  std::vector<GroupKeys> classes;  // of the targets; without columns for targets that need no classes
  std::optional<ValueLocation> weight;
  std::size_t bins = 0, counts = 0;
};

// The values of all targets in a batch of rows.
struct TargetValues {
  explicit TargetValues(const CountPlan& plan) : keys(plan.classes), targets(plan.targets) {
    levels.resize(targets.size() * SelectedRows::kMost);
    numbers.resize(levels.size());
  }

  void Read(const SelectedRows& rows) {
    for (std::size_t i = 0; i < targets.size(); ++i) {
      const std::size_t first = i * SelectedRows::kMost;
      if (keys[i].ColumnCount() > 0) keys[i].Find(rows, &levels[first]);
      GatherValues(rows, targets[i].place, &numbers[first]);
    }
  }

  std::vector<GroupKeys> keys;  // copies for each thread, because they cache levels
  const std::vector<Target>& targets;
  std::vector<std::uint32_t> levels;
  std::vector<double> numbers;  // for text targets 0, or missing
};

// Totals and class counts of the bins of all columns.
struct BinCounts {
  const CountPlan& plan;
  PerThread<TargetValues>& ofThreads;
  std::vector<BinTotals> totals;
  std::vector<double> withoutBin;  // by column
  std::vector<double> counts{};    // empty before the first rows, or complete
  TargetValues* targets = nullptr;

  void Begin(PoolThread& thread) {
    targets = &ofThreads.Of(thread, plan);
    counts.resize(plan.counts);
  }

  void Add(const SelectedRows& rows) {
    double weights[SelectedRows::kMost], stored[SelectedRows::kMost], values[SelectedRows::kMost];
    std::uint32_t bins[SelectedRows::kMost];
    const std::size_t size = rows.Size();
    plan.weight ? rows.Gather(*plan.weight, weights) : void(std::fill_n(weights, size, 1.0));
    targets->Read(rows);
    std::size_t known = TransformedColumn::kNone;
    for (std::size_t i = 0; i < plan.columns.size(); ++i) {
      const CountedColumn& column = plan.columns[i];
      if (column.column->variable != known) rows.Gather(column.place, stored);
      known = column.column->variable;
      std::copy_n(stored, size, values);
      if (!IsMissing(column.imputed)) ValueStep{ValueStep::Impute, column.imputed}.Apply({values, size});
      ApplySteps(column.column->steps, {values, size});
      column.column->bins.Find({values, size}, bins);
      AddValues(i, {values, size}, weights, bins);
      if (column.target != TransformedColumn::kNone) AddTargets(column, size, weights, bins);
    }
  }
  void Merge(BinCounts& other) {
    for (std::size_t i = 0; i < totals.size(); ++i) totals[i].Merge(other.totals[i]);
    if (counts.empty()) {
      counts.swap(other.counts);
    } else {
      std::ranges::transform(counts, other.counts, counts.begin(), std::plus());
    }
    std::ranges::transform(withoutBin, other.withoutBin, withoutBin.begin(), std::plus());
  }
  Status MergeOver(Communicator& grid, Status mine) {
    RETURN_IF_FAILED(MergeOverGrid(grid, mine, std::span(totals)));
    AddOverGrid(grid, counts);
    AddOverGrid(grid, withoutBin);
    return {};
  }

 private:
  void AddValues(std::size_t i, std::span<const double> values, const double* weights,
                 const std::uint32_t* bins) {
    BinTotals* const mine = &totals[plan.columns[i].firstBin];
    for (std::size_t row = 0; row < values.size(); ++row) {
      if (bins[row] == ValueBins::kNone) {
        withoutBin[i] += weights[row];
        continue;
      }
      BinTotals& bin = mine[bins[row]];
      bin.rows += weights[row];
      bin.min = std::min(bin.min, values[row]);
      bin.max = std::max(bin.max, values[row]);
      bin.sum += weights[row] * values[row];
    }
  }

  void AddTargets(const CountedColumn& column, std::size_t size, const double* weights,
                  const std::uint32_t* bins) {
    const std::size_t first = column.target * SelectedRows::kMost;
    const Target& target = plan.targets[column.target];
    const double* const numbers = &targets->numbers[first];
    const std::uint32_t* const levels = &targets->levels[first];
    for (std::size_t row = 0; row < size; ++row) {
      if (bins[row] == ValueBins::kNone) continue;
      BinTotals& bin = totals[column.firstBin + bins[row]];
      if (IsMissing(numbers[row])) {
        bin.withoutTarget += weights[row];
        continue;
      }
      const double distance = numbers[row] - target.mean;
      bin.targetSum += weights[row] * distance;
      bin.targetSumSquares += weights[row] * distance * distance;
      if (column.classes > 0 && levels[row] < column.classes) {
        counts[column.firstCount + bins[row] * column.classes + levels[row]] += weights[row];
      }
    }
  }
};

bool IsCounted(const TransformPlan& plan, const Transformation& t) {
  return t.HasBins() && (t.NeedsTarget() || plan.needsTotals);
}

Status Prepare(RequestContext& ccx, const WeightedRows& rows, TransformPlan& plan, CountPlan& wanted) {
  if (rows.weight) wanted.weight = PlaceOf(*rows.weight);
  std::vector<std::size_t> targetOf(plan.variables.size(), TransformedColumn::kNone);
  for (TransformedColumn& column : plan.columns) {
    const Transformation& t = *column.transformation;
    if (!IsCounted(plan, t)) continue;
    CountedColumn& counted = wanted.columns.emplace_back(CountedColumn{
        &column, PlaceOf(*plan.VariableOf(column).column), column.target, 0, wanted.bins, wanted.counts});
    if (plan.countsImputed) counted.imputed = column.imputed;
    wanted.bins += column.bins.count;
    if (column.target == column.kNone) continue;
    const TransformVariable& variable = plan.variables[column.target];
    if (t.NeedsClasses()) counted.classes = variable.levelCount;
    wanted.counts += counted.classes * column.bins.count;
    std::size_t& target = targetOf[column.target];
    if (target == column.kNone) {
      target = wanted.targets.size();
      const double mean = variable.IsNumeric() && !IsMissing(variable.mean) ? variable.mean : 0;
      wanted.targets.push_back({column.target, PlaceOf(*variable.column), variable.IsNumeric(), mean});
      wanted.classes.push_back(variable.levels ? *variable.levels : GroupKeys({}));
    }
    counted.target = target;
  }
  std::ranges::stable_sort(wanted.columns, {}, [](const CountedColumn& c) { return c.column->variable; });
  const double bytes = static_cast<double>(wanted.bins) * sizeof(BinTotals) +
                       static_cast<double>(wanted.counts) * sizeof(double);
  return TablesOf(ccx).Limit().CheckTemporaryMemory(bytes * static_cast<double>(ccx.Threads().Size() + 1));
}

}  // namespace

Status CountBins(RequestContext& ccx, const WeightedRows& rows, TransformPlan& plan) {
  CountPlan wanted;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return Prepare(ccx, rows, plan, wanted); }));
  if (wanted.columns.empty()) return {};
  PerThread<TargetValues> ofThreads(ccx.Threads());
  BinCounts found{wanted, ofThreads, {}, {}};
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    found.totals.resize(wanted.bins);
    if (ccx.Grid().Size() > 1) found.counts.resize(wanted.counts);  // some processes have no rows
    found.withoutBin.resize(wanted.columns.size());
    return Status();
  }));
  // Merging many bins takes longer than reading a few rows for each.
  constexpr std::size_t kMany = 100'000, kWorthMerging = 4, kMostChunks = 16;
  const std::size_t all = wanted.bins + wanted.counts;
  const auto rowCount = static_cast<std::size_t>(rows.visible.file->LocalRows());
  ChunkSizes cut;
  if (all > kMany) cut.maxChunks = std::clamp(kWorthMerging * rowCount / all, std::size_t{1}, kMostChunks);
  RETURN_IF_FAILED(RowScan(ccx, rows.visible, cut).Run(found));
  return Agreed(ccx, [&] {
    for (std::size_t i = 0; i < wanted.columns.size(); ++i) {
      const CountedColumn& counted = wanted.columns[i];
      TransformedColumn& column = *counted.column;
      const auto totals = found.totals.begin() + static_cast<std::ptrdiff_t>(counted.firstBin);
      const auto counts = found.counts.begin() + static_cast<std::ptrdiff_t>(counted.firstCount);
      column.totals.assign(totals, totals + column.bins.count);
      if (wanted.columns.size() == 1) {
        column.classCounts = std::move(found.counts);
      } else {
        column.classCounts.assign(counts,
                                  counts + static_cast<std::ptrdiff_t>(column.bins.count * counted.classes));
      }
      column.withoutBin = found.withoutBin[i];
    }
    return Status();
  });
}

}  // namespace zolt
