#include "engines/values/curves.h"

#include <algorithm>
#include <cmath>

#include "numeric/linear/constant_columns.h"
#include "numeric/statistics/summary_stats.h"
#include "request/columns.h"
#include "request/tables.h"
#include "scan/column_wise.h"
#include "scan/scan.h"

namespace zolt {
namespace {

// Replaces values outside the range with missing ones.
void LeaveOut(const CurveRows::Range& range, std::span<double> values) {
  for (double& value : values) {
    if (value < range.lowest || value > range.highest) value = kMissing;
  }
}

// A pass that computes the sums for the fits of all pairs.
struct PairPass {
  std::span<const ValueLocation> columns;  // owned by the caller, like the next two
  std::span<const ValueScale> scales;
  std::span<const ColumnPair> pairs;
  const CurveRows* wanted;
  std::vector<PolynomialSums> results;

  void Add(const SelectedRows& rows) {
    std::vector<double> values(columns.size() * SelectedRows::kMost);
    const auto of = [&](std::size_t column) {
      return std::span(values).subspan(column * SelectedRows::kMost, rows.Size());
    };
    for (std::size_t i = 0; i < columns.size(); ++i) {
      rows.Gather(columns[i], of(i).data());
      if (!wanted->ranges.empty()) LeaveOut(wanted->ranges[i], of(i));
      for (double& value : of(i)) value = scales[i](value);
    }
    if (wanted->weight) {
      double weights[SelectedRows::kMost];
      rows.Gather(PlaceOf(*wanted->weight), weights);
      for (std::size_t row = 0; row < rows.Size(); ++row) {
        for (std::size_t i = 0; IsMissing(weights[row]) && i < columns.size(); ++i) of(i)[row] = kMissing;
      }
    }
    for (std::size_t i = 0; i < pairs.size(); ++i) results[i].Add(of(pairs[i].x), of(pairs[i].y));
  }
  void Merge(const PairPass& other) {
    for (std::size_t i = 0; i < results.size(); ++i) results[i].Merge(other.results[i]);
  }
  Status MergeOver(Communicator& grid, Status mine) { return MergeOverGrid(grid, mine, std::span(results)); }
};

// Scales values to a range around 0, for numerically stable fits. Values that only differ by rounding errors
// remain close together.
ValueScale ScaleOf(const SummaryStats& column, const CurveRows::Range& range) {
  constexpr double kMuch = 1e3;
  const double low = std::max(column.min, range.lowest), high = std::min(column.max, range.highest);
  if (column.n == 0 || low > high) return {};
  double middle = column.sum / column.n, scale = std::max(column.max - middle, middle - column.min);
  if (scale > kMuch * (high - low)) {  // a giant outside the range would cost the others their digits
    middle = low + (high - low) / 2;
    scale = high - middle;
  }
  return {middle, IsRoundingError(scale, std::max(std::abs(low), std::abs(high))) ? 1 : scale};
}

}  // namespace

Status PairsOfColumns(RequestContext& ccx, std::size_t columns, bool onlyFirst, double bytesOfPair,
                      std::vector<ColumnPair>& pairs) {
  const std::size_t responses = onlyFirst ? std::min<std::size_t>(columns, 1) : columns;
  const double most = static_cast<double>(responses) * static_cast<double>(columns);
  RETURN_IF_FAILED(TablesOf(ccx).Limit().CheckTemporaryMemory(most * (sizeof(ColumnPair) + bytesOfPair)));
  for (std::size_t y = 0; y < responses; ++y) {
    for (std::size_t x = y + 1; x < columns; ++x) pairs.push_back({y, x});
  }
  return {};
}

Status FitCurves(RequestContext& ccx, const VisibleTable& visible, const std::vector<const qjVar*>& columns,
                 const std::vector<ColumnPair>& pairs, int order, const OrderSelection* selection,
                 std::vector<PolynomialFit>& fits, const CurveRows& rows) {
  RETURN_IF_FAILED(Agreed(
      ccx, [&] { return CheckForResults(ccx, static_cast<double>(pairs.size() * sizeof(PolynomialSums))); }));
  const std::vector<ValueLocation> places = PlacesOf(columns);
  ColumnWise<SummaryStats> stats{places, std::vector<SummaryStats>(places.size())};
  RETURN_IF_FAILED(RowScan(ccx, visible).Run(stats));
  std::vector<ValueScale> scales;
  constexpr CurveRows::Range kAll{-kLargest, kLargest};
  for (std::size_t i = 0; i < places.size(); ++i)
    scales.push_back(ScaleOf(stats.results[i], rows.ranges.empty() ? kAll : rows.ranges[i]));

  PairPass pass{places, scales, pairs, &rows, std::vector(pairs.size(), PolynomialSums(order))};
  RETURN_IF_FAILED(RowScan(ccx, visible).Run(pass));
  for (std::size_t i = 0; i < pairs.size(); ++i) {
    fits.push_back(FitPolynomial(pass.results[i], scales[pairs[i].x], scales[pairs[i].y], selection));
  }
  return {};
}

}  // namespace zolt
