// Penalized splines: smooth curves through the points of two columns.
#include <algorithm>
#include <cmath>
#include <utility>

#include "actions/models/wire.h"
#include "engines/values/curves.h"
#include "engines/values/min_max.h"
#include "numeric/linear/constant_columns.h"
#include "numeric/splines/penalized_spline.h"
#include "request/flags_of.h"
#include "request/parameters.h"
#include "request/reply.h"
#include "scan/scan.h"

namespace zolt {
namespace {

struct CurveRequest : QJPLIM_PSPLINE_PARMS {
  static constexpr std::int32_t kMostSplines = 10'000, kMostPoints = 1'000'000, kMostSteps = 1000;

  std::vector<const qjVar*> columns;
  std::vector<double> lowest, highest;  // ranges of the first curves

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_PSPLINE_PARMS>(*this);
    list.Check(boundCount <= kMostPoints && points <= kMostPoints && splines <= kMostSplines);
    list.NumericColumns(columns, varNameChars, varNameCount);
    list.Item("DiffOrder=", diffOrder);
    list.Item("Order=", order);
    list.Item("Points=", points);
    list.Item("Splines=", splines);
    if (boundCount <= 0) return;
    list.Elements("Xmin=", lowest, boundCount);
    list.Elements("Xmax=", highest, boundCount);
  }
  void Complete() {
    const auto choose = [](double& value, double defaultValue) {
      if (!(value > 0 && std::isfinite(value))) value = defaultValue;
    };
    if (points < 2) points = 100;
    if (splines < 1) splines = 100;
    if (order < 1 || order > SplineBasis::kHighestDegree) order = 2;
    if (diffOrder < 1) diffOrder = order - 1;
    if (maxIterations < 1) maxIterations = 15;
    maxIterations = std::min(maxIterations, kMostSteps);  // clients may send the highest number for no limit
    choose(tolerance, 0.01);
    choose(flatTolerance, 1e-6);
    choose(stepGrowth, 100);
    choose(initialLambda, 0.001);
    choose(initialStep, 0.1);
  }
};

// The columns of a curve, and its state during the search.
struct CurvePair : ColumnPair {
  SplineBasis basis{};
  bool isExcluded = false;                 // x has no range, or y has no mean
  double low = kMissing, high = kMissing;  // range of the curve that is sent
  std::vector<double> first{};  // coefficients of a curve near the points, which are subtracted for
                                // precision; empty: the sums of this pair are complete
  double rows = 0;
  SmoothCurve curve{};
  bool isSent = false;

  void Exclude() {
    isExcluded = true;
    curve = {};
  }
};

// Scan accumulator: sums for the curves that need another pass over the rows.
struct CurveSums {
  std::span<const ValueLocation> columns;
  std::span<const CurvePair> pairs;
  std::vector<SplineSums> sums{};

  void Add(const SelectedRows& rows) {
    std::vector<double> values(columns.size() * SelectedRows::kMost);
    for (std::size_t i = 0; i < columns.size(); ++i)
      rows.Gather(columns[i], &values[i * SelectedRows::kMost]);
    for (std::size_t i = 0; i < pairs.size(); ++i) {
      if (pairs[i].first.empty()) continue;
      const auto column = [&](std::size_t place) { return &values[place * SelectedRows::kMost]; };
      sums[i].Add(column(pairs[i].x), column(pairs[i].y), rows.Size());
    }
  }
  void Merge(CurveSums& other) {
    for (std::size_t i = 0; i < sums.size(); ++i) {
      std::ranges::transform(sums[i].Numbers(), other.sums[i].Numbers(), sums[i].Numbers().begin(),
                             std::plus());
    }
  }
  Status MergeOver(Communicator& grid, Status mine) {
    RETURN_IF_FAILED(ReconcileStatus(grid, mine));
    for (SplineSums& each : sums) AddOverGrid(grid, each.Numbers());
    return {};
  }
};

void SetRange(const CurveRequest& query, std::span<const SummaryStats> ranges, std::size_t place,
              CurvePair& pair) {
  const SummaryStats &x = ranges[pair.x], &y = ranges[pair.y];
  const auto bound = [&](const std::vector<double>& given, double own) {
    return place < given.size() && !IsMissing(given[place]) ? given[place] : own;
  };
  pair.basis = {x.min, x.max, query.splines, query.order};
  const double range = x.max - x.min, largest = std::max(std::abs(x.min), std::abs(x.max));
  pair.low = bound(query.lowest, x.min);
  pair.high = bound(query.highest, x.max);
  const double mean = y.sum / y.n;
  pair.isExcluded =
      !(std::isfinite(range) && !IsRoundingError(range, largest) && std::abs(pair.high - pair.low) > 0) ||
      !std::isfinite(mean);
  if (!pair.isExcluded) pair.first.assign(static_cast<std::size_t>(pair.basis.Size()), mean);
}

Status FindPairs(RequestContext& ccx, const CurveRequest& query, std::span<const SummaryStats> ranges,
                 std::vector<CurvePair>& pairs) {
  const double numbers = 64.0 * (query.splines + query.order) * (query.order + 3);
  std::vector<ColumnPair> columns;
  RETURN_IF_FAILED(PairsOfColumns(ccx, ranges.size(), Flags(ccx) & flag::firstWithOthers,
                                  numbers * sizeof(double) + sizeof(CurvePair), columns));
  for (const ColumnPair& pair : columns) {
    pairs.push_back({pair});
    SetRange(query, ranges, pairs.size() - 1, pairs.back());
  }
  return {};
}

void SendCurve(RequestContext& ccx, const CurveRequest& query, std::span<const SummaryStats> ranges,
               CurvePair& pair) {
  if (std::exchange(pair.isSent, true) || !ccx.instance.TalksToClients()) return;
  const SplineBasis& basis = pair.basis;
  const SmoothCurve& curve = pair.curve;
  const SummaryStats& y = ranges[pair.y];
  QJPLIM_PSPLINE record{};
  (void)FillField(record.yName, query.columns[pair.y]->name);
  (void)FillField(record.xName, query.columns[pair.x]->name);
  record.firstKnot = basis.FirstKnot();
  record.xMax = basis.high;
  record.spacing = basis.Spacing();
  record.criterion = curve.isSettled ? curve.criterion : kMissing;
  record.lambda = curve.penalty;
  record.rows = pair.isExcluded ? kMissing : pair.rows;
  record.meanSquare = curve.residual;
  record.freedom = curve.df;
  const double totalSquares = y.sumSqDev - y.sumDev * y.sumDev / y.n;
  if (!pair.isExcluded && totalSquares > 0) record.rSquare = 1 - curve.residual * y.n / totalSquares;
  record.points = query.points;
  record.coefficients = basis.Size();
  record.order = query.order;
  record.isExcluded = pair.isExcluded;
  record.iterations = curve.steps;

  // Without a curve, the client gets a line between two corners of the range.
  const auto count = static_cast<std::size_t>(query.points);
  // Between distant points, a curve may leave the range of the response.
  const double beyond = IsOurClient(ccx) ? (y.max - y.min) / 10 : HUGE_VAL;
  const double lowest = y.min - beyond, highest = y.max + beyond;
  std::vector<double> values(count, kMissing), positions(count, kMissing);
  if (pair.isExcluded) {
    positions[0] = pair.low, positions[1] = pair.high;
    values[0] = y.min, values[1] = y.max;
  }
  for (std::size_t i = 0; i < count && !pair.isExcluded; ++i) {
    positions[i] =
        pair.low + static_cast<double>(i) * (pair.high - pair.low) / static_cast<double>(count - 1);
    values[i] = std::clamp(basis.Value(curve.coefficients, positions[i]), lowest, highest);
  }
  std::vector<double> coefficients = curve.coefficients;
  coefficients.resize(static_cast<std::size_t>(basis.Size()));
  ccx.client.Write(record);
  for (const std::vector<double>* const list : {&values, &positions, &coefficients}) {
    ccx.client.Write(std::as_bytes(std::span(*list)));
  }
}

// Returns whether the residuals are so small that the sums have lost most of their digits.
bool IsClose(const CurvePair& pair, const SplineSums& sums) {
  constexpr double kRelativeResidual = 1e-6;
  return !pair.first.empty() && pair.curve.residual * pair.rows < kRelativeResidual * sums.Squares();
}

// Broadcasts these curves to all processes, so that the points can be summed again relative to them.
void ShareCloseCurves(RequestContext& ccx, const CurveSums& sums, std::span<CurvePair> pairs) {
  std::vector<std::size_t> close;
  for (std::size_t i = 0; i < pairs.size(); ++i) {
    if (IsClose(pairs[i], sums.sums[i])) close.push_back(i);
    pairs[i].first.clear();
  }
  const int general = ccx.Grid().Size() - 1;
  BroadcastWhole(ccx.Grid(), general, close);
  for (const std::size_t i : close) {
    pairs[i].first = pairs[i].curve.coefficients;
    BroadcastWhole(ccx.Grid(), general, pairs[i].first);
  }
}

// If the client requests early results, curves are sent in batches.
Status FindCurves(RequestContext& ccx, const CurveRequest& query, std::span<const SummaryStats> ranges,
                  std::span<CurvePair> pairs) {
  const bool isEarly = Flags(ccx) & flag::asFound;
  const SmoothingRules rules{
      query.diffOrder, query.initialLambda, query.initialStep,   query.stepGrowth,
      query.tolerance, query.flatTolerance, query.maxIterations, IsOurClient(ccx) ? 1e-4 : 0,
      IsOurClient(ccx)};
  const std::vector<ValueLocation> columns = PlacesOf(query.columns);
  RowScan scan(ccx, ChunkSizes{.maxChunks = 32});
  for (int pass = 0; pass < 2; ++pass) {
    CurveSums sums{columns, pairs};
    for (const CurvePair& pair : pairs) sums.sums.emplace_back(pair.basis, pair.first);
    RETURN_IF_FAILED(scan.Run(sums));
    if (isEarly && pass == 0) {
      SendRCAndMessages(ccx, {});
      ccx.client.Write(static_cast<std::int32_t>(pairs.size()));
    }
    const auto find = [&](std::size_t i) {
      CurvePair& pair = pairs[i];
      if (pair.first.empty()) return Status();
      pair.rows = sums.sums[i].Rows();
      if (pair.rows >= 1) pair.curve = FindCurve(sums.sums[i], rules);
      if (!std::isfinite(pair.curve.residual)) pair.Exclude();  // squares overflow, or there are no rows
      return Status();
    };
    const std::size_t all = ccx.instance.TalksToClients() ? pairs.size() : 0;
    const std::size_t few = isEarly ? ccx.Threads().Size() : all;
    const auto findAll = [&]() -> Status {
      for (std::size_t first = 0; first < all; first += few) {
        const std::size_t count = std::min(few, all - first);
        RETURN_IF_FAILED(
            RunJobs(ccx.Threads(), count, count, [&](std::size_t i) { return find(first + i); }));
        for (std::size_t i = first; i < first + count && isEarly; ++i) {
          if (!IsClose(pairs[i], sums.sums[i])) SendCurve(ccx, query, ranges, pairs[i]);
        }
        if (isEarly) (void)ccx.client.Flush();
      }
      return {};
    };
    RETURN_IF_FAILED(Agreed(ccx, findAll));
    ShareCloseCurves(ccx, sums, pairs);
    if (std::ranges::all_of(pairs, [](const CurvePair& pair) { return pair.first.empty(); })) break;
  }
  return {};
}

Status Compute(RequestContext& ccx, Parameters<CurveRequest>& query, std::vector<SummaryStats>& ranges,
               std::vector<CurvePair>& pairs) {
  RETURN_IF_FAILED(query.Read());
  RETURN_IF_FAILED(RefuseGroups(ccx));
  if (query.columns.size() < 2) return {};
  query.Complete();
  if (query.diffOrder >= query.order) return ZOLT_E_SPLINE_ORDER;
  RETURN_IF_FAILED(GetMinMax(ccx, ccx.visible, query.columns, ranges));
  for (SummaryStats& range : ranges) {
    if (range.n < 2) range.min = range.max = kMissing;
  }
  RETURN_IF_FAILED(Agreed(ccx, [&] { return FindPairs(ccx, query, ranges, pairs); }));
  return FindCurves(ccx, query, ranges, pairs);
}

}  // namespace

Status ComputePSplineFit(RequestContext& ccx) {
  Parameters<CurveRequest> query(ccx);
  std::vector<SummaryStats> ranges;
  std::vector<CurvePair> pairs;
  Status status = Compute(ccx, query, ranges, pairs);
  if (!ccx.answered) status = SendStatus(ccx, status, pairs);
  bool hasAll = true;
  for (CurvePair& pair : pairs) {
    if (status.Failed() && !pair.isSent) pair.Exclude();
    SendCurve(ccx, query, ranges, pair);
    hasAll &= pair.curve.isSettled || !ccx.instance.TalksToClients();
  }
  // The client sees which curves are missing; this status is for the log.
  return status.Failed() || hasAll ? status : ZOLT_E_SMOOTHING_UNSETTLED;
}

}  // namespace zolt
