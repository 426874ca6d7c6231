#include "engines/models/least_squares_models.h"

#include <algorithm>

#include "engines/models/fit_design.h"
#include "groups/scan_groups.h"

namespace zolt {
namespace {

class ModelFitter {
 public:
  ModelFitter(const ModelDesign& itsDesign, const FitOptions& itsOptions, const Shifts& itsShifts,
              std::size_t itsThreads)
      : design(itsDesign), options(itsOptions), shifts(itsShifts), threads(static_cast<int>(itsThreads)) {}

  void Fit(const ModelSums::Group& sums, const std::vector<ClassColumns::Cells>* cells,
           FittedModel& model) const {
    model.counts = sums.counts;
    DesignColumns columns(design, shifts, cells);
    model.ranges = columns.ranges;
    model.isIn.assign(model.ranges.size(), true);
    const auto count = static_cast<std::int32_t>(columns.from.size());
    columns.from.push_back(0);
    const LeastSquaresProblem problem{.columns = count,
                                      .products = ProductsOf(sums, columns.from),
                                      .hasIntercept = design.hasIntercept,
                                      .shifts = std::move(columns.shifts),
                                      .responseShift = shifts.plain[0],
                                      .threads = threads};
    const double observations = model.counts.observationsUsed;
    if (options.stayLevel && observations > 0) {
      model.isIn = SelectEffects(problem, SelectableEffects(design, model), observations, *options.stayLevel);
    }
    model.fit = zolt::FitLeastSquares(problem, RangesOf(model));
    model.isFound = model.counts.used > 0;
    if (options.testEffects) TestEffects(design, options, model);
  }

 private:
  const ModelDesign& design;
  const FitOptions& options;
  const Shifts& shifts;
  const int threads;
};

Status FitGroups(RequestContext& ccx, const ModelDesign& design, const FitOptions& options,
                 const Shifts& shifts, const Groups<ModelSums>& sums, FittedModels& fitted) {
  const std::vector<GroupPlace> order = OrderModels(design, sums, fitted);
  const ModelSums::Group nothing;
  WorkerPool& pool = ccx.Workers();
  const std::size_t workers = std::clamp(fitted.models.size(), std::size_t{1}, pool.Size());
  const ModelFitter fitter(design, options, shifts, pool.Size() / workers);
  return RunJobs(pool, fitted.models.size(), workers, [&](std::size_t i) {
    fitter.Fit(order.empty() ? nothing : sums[order[i]], fitted.Cells(i), fitted.models[i]);
    return Status();
  });
}

}  // namespace

Status FitLeastSquares(RequestContext& ccx, ModelDesign& design, const FitOptions& options,
                       FittedModels& fitted) {
  Shifts shifts;
  RETURN_IF_FAILED(PrepareFit(ccx, design, options, fitted, shifts));
  Groups<ModelSums> sums;
  const ModelSums fresh(design, fitted.columns, shifts);
  RETURN_IF_FAILED(ScanGroups(ccx, design.rows, design.groups, fresh, sums, GroupsAt::General));
  return Agreed(ccx, [&] {
    return ccx.instance.TalksToClients() ? FitGroups(ccx, design, options, shifts, sums, fitted) : Status();
  });
}

}  // namespace zolt
