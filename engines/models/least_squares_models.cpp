#include "engines/models/least_squares_models.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <utility>

#include "engines/models/fit_design.h"
#include "engines/models/models_by_group.h"
#include "engines/models/precise_models.h"
#include "numeric/linear/constant_columns.h"

namespace zolt {
namespace {

// Fits the model of a group from its sums. Thread-safe.
class ModelFitter {
 public:
  ModelFitter(const ModelDesign& itsDesign, const FitOptions& itsOptions, const ClassColumns& itsClasses,
              const Shifts& itsShifts, std::size_t itsThreads)
      : design(itsDesign),
        options(itsOptions),
        classes(itsClasses),
        shifts(itsShifts),
        threads(static_cast<int>(itsThreads)) {}

  void Fit(const ModelSums::Group& sums, const std::vector<ClassColumns::Cells>* cells,
           FittedModel& model) const {
    model.counts = sums.counts;
    const Shifts its = shifts.With(sums.origin);
    DesignColumns columns(design, classes, its, cells);
    model.ranges = columns.ranges;
    model.isIn.assign(model.ranges.size(), true);
    const auto count = static_cast<std::int32_t>(columns.from.size());
    const PackedShape shape = ShapeOf(design, options, model.ranges);
    columns.from.push_back(0);
    LeastSquaresProblem problem{.columns = count,
                                .products = ProductsOf(sums, columns.from, shape),
                                .hasIntercept = design.hasIntercept,
                                .shifts = std::move(columns.shifts),
                                .responseShift = its.plain[0],
                                .threads = threads,
                                .shape = shape};
    ClearRoundingErrors(problem, problem.shifts);
    const double observations = model.counts.observationsUsed;
    if (options.stayLevel && observations > 0) {
      model.isIllConditioned =
          MayBeIllConditioned(classes, count) &&
          IsIllConditioned(design, classes, model, zolt::FitLeastSquares(problem, RangesOf(model)));
      model.isIn = SelectEffects(problem, SelectableEffects(design, model), observations, *options.stayLevel);
    }
    model.fit = zolt::FitLeastSquares(std::move(problem), RangesOf(model));
    if (!options.stayLevel) model.isIllConditioned = IsIllConditioned(design, classes, model, model.fit);
    model.isFound = model.counts.used > 0;
    if (options.testEffects) TestEffects(design, options, model);
    if (!options.findLeverages) model.fit.shifted = nullptr;
  }

 private:
  const ModelDesign& design;
  const FitOptions& options;
  const ClassColumns& classes;
  const Shifts& shifts;
  const int threads;
};

// Fits the groups of this process, in the order of their models.
Status FitGroups(RequestContext& ccx, const ModelDesign& design, const FitOptions& options,
                 const Shifts& shifts, const Groups<ModelSums>& sums, std::span<const GroupPlace> order,
                 FittedModels& fitted) {
  ThreadPool& pool = ccx.Threads();
  const std::size_t count = fitted.models.size(), jobs = std::clamp(count, std::size_t{1}, pool.Size());
  const ModelFitter fitter(design, options, fitted.columns, shifts, pool.Size() / jobs);
  const std::size_t inJob = std::clamp<std::size_t>(count / (64 * jobs), 1, 64);  // adjacent in memory
  return RunJobs(pool, (count + inJob - 1) / inJob, jobs, [&](std::size_t job) {
    for (std::size_t i = job * inJob; i < std::min((job + 1) * inJob, count); ++i) {
      fitter.Fit(order.empty() ? ModelSums::Group() : sums[order[i]], fitted.Cells(i), fitted.models[i]);
    }
    return Status();
  });
}

// Shifts are means of the first rows. If a later row outweighs all others by far, sums about these shifts
// lose the other rows, but reveal its position: the shifts are moved there, and the sums computed again.
// Collective.
bool MoveShifts(RequestContext& ccx, const ModelDesign& design, const ClassColumns& classes,
                const Groups<ModelSums>& sums, Shifts& shifts) {
  constexpr double kMuch = 1e6, kRounding = 1e-9;
  const std::vector<double> before = shifts.plain;
  const auto move = [&](const ModelSums::Group& its, std::size_t column) {
    constexpr std::size_t kIntercept = 1;
    const double sum = its.Product(column, kIntercept), squares = its.Product(column, column);
    const double mean = sum / its.Product(kIntercept, kIntercept);
    const bool isLost = squares - mean * sum < squares / kMuch;
    if (isLost && std::abs(mean) > kRounding * std::abs(before[column])) shifts.plain[column] += mean;
  };
  const std::vector<bool> mayShift = classes.MayShift(design);
  for (const GroupPlace group : OrderGroups(sums, design.groups.orders)) {
    for (std::size_t column = 0; column < mayShift.size(); ++column) {
      if (mayShift[column]) move(sums[group], column);
    }
  }
  ccx.Grid().Broadcast(std::as_writable_bytes(std::span(shifts.plain)), ccx.Grid().Size() - 1);
  return shifts.plain != before;
}

}  // namespace

Status FitLeastSquares(RequestContext& ccx, ModelDesign& design, const FitOptions& options,
                       FittedModels& fitted) {
  Shifts shifts;
  RETURN_IF_FAILED(PrepareFit(ccx, design, options, fitted, shifts));
  Groups<ModelSums> sums;
  const GroupsAt place = design.groups.keys.empty() ? GroupsAt::General : GroupsAt::Owners;
  if (place != GroupsAt::General)
    shifts = {.plain = std::vector<double>(shifts.plain.size()), .hasOrigins = true};
  const auto addUp = [&] {
    sums = {};
    const ModelSums fresh(design, fitted.columns, shifts);
    return ScanGroups(ccx, design.rows, design.groups, fresh, sums, place);
  };
  RETURN_IF_FAILED(addUp());
  if (place == GroupsAt::General && MoveShifts(ccx, design, fitted.columns, sums, shifts))
    RETURN_IF_FAILED(addUp());
  std::vector<GroupPlace> order;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    order = OrderModels(ccx, design, sums.AllKeys(), fitted);
    return FitGroups(ccx, design, options, shifts, sums, order, fitted);
  }));
  sums = {};
  RETURN_IF_FAILED(GatherModels(ccx, design, options, order, fitted));
  return RefitIllConditioned(ccx, design, options, nullptr, fitted);
}

}  // namespace zolt
