// Smooth curves: how one column goes with another.
#include <cmath>

#include "actions/models/actions.h"
#include "actions/models/wire.h"
#include "engines/min_max.h"
#include "numeric/splines/smoother.h"
#include "request/parameters.h"
#include "request/reply.h"
#include "request/tables.h"
#include "scan/scan.h"

namespace zolt {
namespace {

struct CurveQuestion : QJPLIM_PSPLINE_PARMS {
  static constexpr std::int32_t kMostSplines = 5000, kMostPoints = 1'000'000;

  std::vector<const qjVar*> columns;
  std::vector<double> lowest, highest;  // places where the first curves begin and end

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_PSPLINE_PARMS>(*this);
    list.Check(boundCount <= kMostPoints && splines <= kMostSplines && points <= kMostPoints);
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
    const auto choose = [](double& value, double usual) {
      if (!(value > 0)) value = usual;
    };
    if (points < 2) points = 100;
    if (splines < 1) splines = 100;
    if (order < 1 || order > SplineBasis::kHighestDegree) order = 2;
    if (diffOrder < 1) diffOrder = order - 1;
    if (maxIterations < 1) maxIterations = 15;
    choose(tolerance, 0.01);
    choose(flatTolerance, 1e-6);
    choose(stepGrowth, 100);
    choose(initialLambda, 0.001);
    choose(initialStep, 0.1);
  }
};

struct CurvePair {
  std::size_t y, x;
  SplineBasis basis{};
  bool isExcluded = false;                 // x has no range
  double low = kMissing, high = kMissing;  // of the places that the client sees
  double rows = 0;
  SmoothCurve curve{};
};

struct CurveSums {
  std::span<const WhereColumn> columns;
  std::span<const CurvePair> pairs;
  std::vector<SplineSums> sums{};

  void Add(const SelectedRows& rows) {
    std::vector<double> values(columns.size() * SelectedRows::kMost);
    for (std::size_t i = 0; i < columns.size(); ++i)
      rows.Gather(columns[i], &values[i * SelectedRows::kMost]);
    for (std::size_t place = 0; place < pairs.size(); ++place) {
      const CurvePair& pair = pairs[place];
      if (pair.isExcluded) continue;
      const double* const y = &values[pair.y * SelectedRows::kMost];
      const double* const x = &values[pair.x * SelectedRows::kMost];
      for (std::size_t i = 0; i < rows.Size(); ++i) {
        if (!IsMissing(x[i]) && !IsMissing(y[i])) sums[place].Add(pair.basis, x[i], y[i]);
      }
    }
  }
  void Merge(CurveSums& other) {
    for (std::size_t i = 0; i < sums.size(); ++i) {
      std::ranges::transform(sums[i].Numbers(), other.sums[i].Numbers(), sums[i].Numbers().begin(),
                             std::plus());
    }
  }
  void MergeOver(Communicator& grid) {
    for (SplineSums& each : sums) AddOverGrid(grid, each.Numbers());
  }
};

// Of each column with all that follow it, or of the first one with the others.
std::vector<CurvePair> PairColumns(const RequestContext& ccx, std::size_t columns) {
  std::vector<CurvePair> pairs;
  const std::size_t most = ccx.header.flags & flag::firstWithOthers ? 1 : columns;
  for (std::size_t y = 0; y < std::min(most, columns); ++y) {
    for (std::size_t x = y + 1; x < columns; ++x) pairs.push_back({y, x});
  }
  return pairs;
}

void SetRange(const CurveQuestion& question, const SummaryStats& x, std::size_t place, CurvePair& pair) {
  const auto bound = [&](const std::vector<double>& given, double own) {
    return place < given.size() && !IsMissing(given[place]) ? given[place] : own;
  };
  pair.basis = {x.min, x.max, question.splines, question.order};
  const double range = x.max - x.min;
  pair.isExcluded = x.n < 2 || !(range > 0) || !std::isfinite(range);
  pair.low = x.n < 2 ? kMissing : bound(question.lowest, x.min);
  pair.high = x.n < 2 ? kMissing : bound(question.highest, x.max);
  pair.isExcluded |= !(std::abs(pair.high - pair.low) > 0);
}

Status Compute(RequestContext& ccx, Parameters<CurveQuestion>& question, std::vector<SummaryStats>& ranges,
               std::vector<CurvePair>& pairs) {
  RETURN_IF_FAILED(question.Read());
  pairs = PairColumns(ccx, question.columns.size());
  if (pairs.empty()) return {};
  question.Complete();
  if (question.diffOrder >= question.order) return ZOLT_E_82B;
  RETURN_IF_FAILED(GetMinMax(ccx, question.columns, RangeOf::AllRows, ranges));

  const std::vector<WhereColumn> columns = PlacesOf(question.columns);
  CurveSums sums{columns, pairs};
  const auto prepare = [&]() -> Status {
    const double numbers =
        static_cast<double>(pairs.size()) * (question.splines + question.order) * (question.order + 2);
    RETURN_IF_FAILED(TablesOf(ccx).Limit().CheckMemLimit(64 * numbers * sizeof(double)));
    for (std::size_t i = 0; i < pairs.size(); ++i) {
      SetRange(question, ranges[pairs[i].x], i, pairs[i]);
      const SummaryStats& y = ranges[pairs[i].y];
      sums.sums.emplace_back(pairs[i].basis, y.n > 0 ? y.sum / y.n : 0);
    }
    return {};
  };
  RETURN_IF_FAILED(Agreed(ccx, prepare));
  RETURN_IF_FAILED(RowScan(ccx, Cut{.mostPieces = 32}).Run(sums));
  const SmoothingRules rules{question.diffOrder,    question.initialLambda, question.initialStep,
                             question.stepGrowth,   question.tolerance,     question.flatTolerance,
                             question.maxIterations};
  return Agreed(ccx, [&] {
    if (!ccx.instance.TalksToClients()) return Status();
    return RunJobs(ccx.Workers(), pairs.size(), pairs.size(), [&](std::size_t i) {
      pairs[i].rows = sums.sums[i].Rows();
      pairs[i].isExcluded |= pairs[i].rows < 1;
      if (!pairs[i].isExcluded) pairs[i].curve = FindCurve(pairs[i].basis, sums.sums[i], rules);
      return Status();
    });
  });
}

void SendCurve(RequestContext& ccx, const CurveQuestion& question, std::span<const SummaryStats> ranges,
               const CurvePair& pair) {
  const SplineBasis& basis = pair.basis;
  const SmoothCurve& curve = pair.curve;
  const SummaryStats& y = ranges[pair.y];
  QJPLIM_PSPLINE record{};
  (void)FillField(record.yName, question.columns[pair.y]->name);
  (void)FillField(record.xName, question.columns[pair.x]->name);
  record.firstKnot = basis.FirstKnot();
  record.xMax = basis.high;
  record.spacing = basis.Spacing();
  record.criterion = curve.isSettled ? curve.criterion : kMissing;
  record.lambda = curve.price;
  record.rows = pair.isExcluded ? kMissing : pair.rows;
  record.meanSquare = curve.residual;
  record.freedom = curve.freedom;
  const double spread = y.sumSqDev - y.sumDev * y.sumDev / y.n;
  if (!pair.isExcluded && spread > 0) record.rSquare = 1 - curve.residual * y.n / spread;
  record.points = question.points;
  record.coefficients = basis.Size();
  record.order = question.order;
  record.isExcluded = pair.isExcluded;
  record.iterations = curve.steps;

  // Without a curve there is a line through the corners of the range.
  const auto count = static_cast<std::size_t>(question.points);
  std::vector<double> values(count, kMissing), places(count, kMissing);
  if (pair.isExcluded) {
    places[0] = pair.low, places[1] = pair.high;
    if (y.n > 0) values[0] = y.min, values[1] = y.max;
  }
  for (std::size_t i = 0; i < count && !pair.isExcluded; ++i) {
    places[i] = pair.low + static_cast<double>(i) * (pair.high - pair.low) / static_cast<double>(count - 1);
    values[i] = basis.Value(curve.coefficients, places[i]);
  }
  std::vector<double> coefficients = curve.coefficients;
  coefficients.resize(static_cast<std::size_t>(basis.Size()));
  ccx.client.Write(record);
  for (const std::vector<double>* const list : {&values, &places, &coefficients}) {
    ccx.client.Write(std::as_bytes(std::span(*list)));
  }
}

}  // namespace

Status ComputePSplineFit(RequestContext& ccx) {
  Parameters<CurveQuestion> question(ccx);
  std::vector<SummaryStats> ranges;
  std::vector<CurvePair> pairs;
  const Status status = Answer(ccx, Compute(ccx, question, ranges, pairs));
  if (status.Failed()) pairs.clear();
  ccx.client.Write(static_cast<std::int32_t>(pairs.size()));
  bool hasAll = true;
  for (const CurvePair& pair : pairs) {
    if (ccx.instance.TalksToClients()) SendCurve(ccx, question, ranges, pair);
    hasAll &= pair.curve.isSettled || !ccx.instance.TalksToClients();
  }
  // The client sees which curves are missing; the log tells that some are.
  return status.Failed() || hasAll ? status : ZOLT_E_82D;
}

}  // namespace zolt
