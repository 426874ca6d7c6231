// Kernel density estimation for a column.
#include <algorithm>
#include <bit>
#include <cmath>

#include "actions/distributions/wire.h"
#include "engines/values/percentiles.h"
#include "numeric/distributions/kernel_density.h"
#include "numeric/precision.h"
#include "request/parameters.h"
#include "request/reply.h"
#include "scan/scan.h"

namespace zolt {
namespace {

struct DensityQuery : QJPLIM_KDE_PARMS {
  void Describe(ParameterList& list) {
    list.Record<QJPLIM_KDE_PARMS>(*this);
    list.PositiveItem("BandWidth=", bandWidth);
    list.Item("KernelType=", kernelType);
    list.Item("Lowerbound=", lowerBound);
    list.Item("Npoints=", points);
    list.PositiveItem("Scale=", scale);
    list.Item("Upperbound=", upperBound);
    list.Item("Var=", var);
    list.PositiveItem("Varid=", varId);
  }
};

// Constants of a kernel function.
struct Kernel {
  std::int32_t code;  // for zkerfit
  double bandWidth;   // optimal for normal data
  double reach;       // in bandwidths; the density beyond is negligible
  double width;       // padding in bandwidths that prevents wrap-around in the periodic grid
  double variance, roughness;
};
constexpr Kernel kKernels[] = {
    {1, 0.78520352, 2.5, 3, 1, 0.28209479177387814},
    {2, 1.9096135, 1, 1, 1.0 / 6, 2.0 / 3},
    {3, 1.738287, 1, 1, 0.2, 0.6},
};

// The grid for the estimate. It is periodic: the last point is followed by the first one.
struct DensityGrid {
  double low, high;
  std::int64_t points;
  double bandWidth;
  double outputLow, outputHigh;

  double Step() const { return (high - low) / static_cast<double>(points); }
  double At(std::size_t i) const { return low + static_cast<double>(i) * Step(); }
};

// The estimated density for the client.
struct Curve {
  QJPLIM_KDE record{};
  std::vector<double> x, y;
};

// Linear binning: distributes each value over its two neighbours on the grid.
struct GridMasses {
  ValueLocation column;
  DensityGrid grid;
  std::vector<double> masses;

  void Add(const SelectedRows& rows) {
    double values[SelectedRows::kMost];
    rows.Gather(column, values);
    const double step = grid.Step();
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      const double position = (values[i] - grid.low) / step;
      if (!(position >= 0 && position < static_cast<double>(grid.points - 1))) continue;
      const auto left = static_cast<std::size_t>(position);
      const double fraction = position - static_cast<double>(left);
      masses[left] += 1 - fraction;
      masses[left + 1] += fraction;
    }
  }
  void Merge(const GridMasses& other) {
    std::ranges::transform(masses, other.masses, masses.begin(), std::plus());
  }
  Status MergeOver(Communicator& communicator, Status ownStatus) {
    return AddOverGrid(communicator, ownStatus, masses);
  }
};

std::int32_t PointsFor(std::int32_t wanted) {
  constexpr std::uint32_t kLeast = 8, kMost = 512;
  const auto points = static_cast<std::uint32_t>(wanted);
  return wanted == 0 ? kMost : static_cast<std::int32_t>(std::bit_floor(std::clamp(points, kLeast, kMost)));
}

// If half of the values are equal, the interquartile range can be 0. It is 1.349 standard deviations for
// normal data. Other clients expect the whole range then, which is far too wide.
double ScaleOf(const RequestContext& ccx, const SummaryStats& stats, double interquartileRange) {
  return interquartileRange > 0 || !IsOurClient(ccx) ? interquartileRange
                                                     : 1.349 * FinishSimpleStats(stats).std;
}

DensityGrid ChooseGrid(const DensityQuery& query, const Kernel& kernel, const SummaryStats& stats,
                       double scale) {
  double range = stats.max - stats.min, pad = range / 2;
  if (!(scale > 0)) scale = range;
  if (!(range > 0)) range = pad = scale = std::max(std::abs(stats.min), 1.0);
  std::int64_t points = std::clamp(query.points / 2, 8, 256), most = points / 4;
  DensityGrid grid{.low = stats.min - pad,
                   .high = stats.max + pad,
                   .points = points,
                   .bandWidth = query.bandWidth * scale / std::pow(stats.n, 0.2),
                   .outputLow = 0,
                   .outputHigh = 0};
  if (kernel.width * grid.bandWidth > pad) {
    grid.low -= range;
    grid.high += range;
    if (points <= query.points / 2) {
      most = points * 3 / 4;
      grid.points *= 2;
    }
  }
  const double beyond =
      std::min(std::ceil(kernel.reach * grid.bandWidth / grid.Step()), static_cast<double>(most - 1));
  grid.outputLow = std::min(query.lowerBound, stats.min - beyond * grid.Step());
  grid.outputHigh = std::max(query.upperBound, stats.max + beyond * grid.Step());
  return grid;
}

Status EstimateDensity(RequestContext& ccx, const Kernel& kernel, const qjVar& column,
                       const DensityGrid& grid, std::vector<double>& density) {
  const auto size = static_cast<std::size_t>(grid.points);
  GridMasses found{PlaceOf(column), grid, std::vector<double>(size)};
  RETURN_IF_FAILED(ScanRows(ccx, found));
  std::vector<double> positions, transform(size);
  for (std::size_t i = 0; i < size; ++i) positions.push_back(grid.At(i));
  density.resize(size);
  const bool isDone = zkerset(positions.data(), nullptr, found.masses.data(), grid.points, nullptr,
                              transform.data(), grid.low, grid.high, grid.points) == 0 &&
                      zkerfit(kernel.code, 0, transform.data(), density.data(), grid.points, grid.bandWidth,
                              grid.low, grid.high) == 0;
  return isDone ? Status() : QJ_E_SERVICE_REFUSED;
}

// Restricts the curve to the requested range, and interpolates points at both ends.
void CutCurve(const DensityGrid& grid, const std::vector<double>& density, Curve& curve) {
  const double low = std::max(grid.outputLow, grid.low), high = std::min(grid.outputHigh, grid.high);
  const double slack = grid.Step() * kRootOfRounding;  // for ends that are grid points
  const auto addBetween = [&](double x, std::size_t right) {
    const double fraction = (x - grid.At(right - 1)) / grid.Step();
    curve.x.push_back(x);
    curve.y.push_back(density[right - 1] + fraction * (density[right] - density[right - 1]));
  };
  std::size_t i = 0;
  while (i < density.size() && grid.At(i) <= low + slack) ++i;
  if (i > 0 && i < density.size()) addBetween(low, i);
  for (; i < density.size() && grid.At(i) < high - slack; ++i) {
    curve.x.push_back(grid.At(i));
    curve.y.push_back(density[i]);
  }
  if (i > 0 && i < density.size()) addBetween(high, i);
}

double ErrorOf(const Kernel& kernel, double bandWidth, double n, double scale, double range) {
  if (!(scale > 0)) scale = range > 0 ? range : 1 / std::pow(n, 0.2);
  return (kernel.roughness / bandWidth + std::pow(bandWidth * bandWidth * kernel.variance, 2) * 0.236278331) /
         (std::pow(n, 0.8) * scale);
}

Status Compute(RequestContext& ccx, Parameters<DensityQuery>& query, Curve& curve) {
  RETURN_IF_FAILED(query.Read());
  if (query.points < 0) {
    return ccx.journal->Report(ZOLT_E_BAD_PARM_VALUE, {std::int64_t{query.points}, TextView(U"nPoints")});
  }
  std::vector<const qjVar*> columns(1);
  RETURN_IF_FAILED(Agreed(ccx, [&] { return FindColumn(ccx, FieldText(query.var), columns[0]); }));
  const qjVar& column = *columns[0];
  if (column.type == qjVar::kCharacter) return ccx.journal->Report(ZOLT_E_INVALID_OPTION);
  const bool isKnown = query.kernelType >= 0 && query.kernelType < std::ssize(kKernels);
  const Kernel& kernel = kKernels[isKnown ? query.kernelType : 0];
  query.points = PointsFor(query.points);
  if (!(query.bandWidth > 0)) query.bandWidth = kernel.bandWidth;
  if (!(query.countWidth > 0)) query.countWidth = 1;

  constexpr double kQuartiles[] = {25, 75};
  GroupBy all;
  Percentiles found;
  RETURN_IF_FAILED(FindPercentiles(ccx, ccx.visible, all, columns, {kQuartiles}, found));
  const SummaryStats& stats = found.stats[0];
  QJPLIM_KDE& record = curve.record;
  FillField(record.name, column.name);
  record.columnId = column.tag;
  record.n = static_cast<std::int64_t>(stats.n);
  record.scale = record.error = kMissing;
  if (stats.n == 0) return {};
  record.scale = found.values[1] - found.values[0];
  if (IsMissing(query.lowerBound)) query.lowerBound = stats.min;
  if (IsMissing(query.upperBound)) query.upperBound = stats.max;
  query.upperBound = std::max(query.upperBound, query.lowerBound);

  const DensityGrid grid = ChooseGrid(query, kernel, stats, ScaleOf(ccx, stats, record.scale));
  std::vector<double> density;
  RETURN_IF_FAILED(EstimateDensity(ccx, kernel, column, grid, density));
  record.error = ErrorOf(kernel, query.bandWidth, stats.n, record.scale, stats.max - stats.min);
  CutCurve(grid, density, curve);
  if (curve.x.empty()) return ZOLT_E_INVALID_ARGUMENT;
  const double unit = query.scale == query.kCounts ? stats.n : query.scale == query.kPercent ? 100 : 1;
  for (double& y : curve.y) y *= unit * query.countWidth;
  record.points = static_cast<std::int32_t>(curve.x.size());
  const auto lastBelow = std::ranges::upper_bound(curve.x, stats.min);
  record.minIndex = static_cast<std::int32_t>(std::max<std::ptrdiff_t>(lastBelow - curve.x.begin() - 1, 0));
  const auto firstAbove = std::ranges::lower_bound(curve.x, stats.max);
  record.maxIndex = firstAbove == curve.x.end() ? 0 : static_cast<std::int32_t>(firstAbove - curve.x.begin());
  return {};
}

}  // namespace

Status KernelDensityEstimation(RequestContext& ccx) {
  Parameters<DensityQuery> query(ccx);
  Curve curve;
  const Status status = SendStatus(ccx, Compute(ccx, query, curve));
  ccx.client.Write(std::int32_t{status.Ok()});
  if (status.Failed()) return status;
  ccx.client.Write(curve.record);
  ccx.client.Write(std::as_bytes(std::span(curve.x)));
  ccx.client.Write(std::as_bytes(std::span(curve.y)));
  return status;
}

}  // namespace zolt
