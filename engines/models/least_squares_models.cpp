#include "engines/models/least_squares_models.h"

#include <algorithm>
#include <atomic>
#include <utility>

#include "groups/scan_groups.h"
#include "numeric/linear/selection.h"
#include "request/tables.h"

namespace zolt {
namespace {

// Brings the sums of one group into the order of its design.
class ModelFitter {
 public:
  ModelFitter(const ModelDesign& itsDesign, const FitOptions& itsOptions, const Shifts& itsShifts,
              std::size_t itsThreads)
      : design(itsDesign), options(itsOptions), shifts(itsShifts), threads(static_cast<int>(itsThreads)) {}

  void Fit(const ModelSums::Group& sums, const std::vector<ClassColumns::Cells>* cells,
           FittedModel& model) const {
    model.counts = sums.counts;
    const LeastSquaresProblem problem = Arrange(sums, cells, model.ranges);
    model.isIn.assign(model.ranges.size(), true);
    if (options.stayLevel && sums.counts.observationsUsed > 0) Select(problem, model);
    std::vector<ColumnRange> wanted;
    for (std::size_t i = 0; i < model.ranges.size(); ++i) {
      if (model.isIn[i]) wanted.push_back(model.ranges[i]);
    }
    model.fit = zolt::FitLeastSquares(problem, wanted);
    if (options.testEffects) Test(model);
  }

 private:
  LeastSquaresProblem Arrange(const ModelSums::Group& sums, const std::vector<ClassColumns::Cells>* cells,
                              std::vector<ColumnRange>& ranges) const {
    std::vector<std::size_t> from;  // where the sums have each column
    LeastSquaresProblem problem{
        .columns = 0, .products = {}, .hasIntercept = design.hasIntercept, .threads = threads};
    std::size_t nextPlain = 1, nextClass = 0;
    const std::size_t plain = shifts.plain.size();
    const auto& effects = design.effects.Effects();
    for (std::size_t effect = 0; effect < effects.size(); ++effect) {
      ColumnRange range{static_cast<std::int32_t>(from.size()), 1};
      double shift;
      if (effects[effect]->classVars.empty()) {
        shift = shifts.plain[nextPlain];
        from.push_back(nextPlain++);
      } else {
        const ColumnRange its = cells ? (*cells)[nextClass].columns : ColumnRange();
        shift = shifts.classes[nextClass++];
        range.count = its.count;
        for (std::int32_t i = its.first; i < its.End(); ++i)
          from.push_back(plain + static_cast<std::size_t>(i));
      }
      const std::int32_t base = design.BaseOf(effect);
      for (std::int32_t i = 0; i < range.count && shift != 0; ++i) {
        problem.shifts.push_back({range.first + i, ranges[static_cast<std::size_t>(base)].first + i, shift});
      }
      ranges.push_back(range);
    }
    problem.columns = static_cast<std::int32_t>(from.size());
    problem.responseShift = shifts.plain[0];
    from.push_back(0);
    problem.products.reserve(static_cast<std::size_t>(PackedRow(std::ssize(from))));
    for (std::size_t i = 0; i < from.size(); ++i) {
      for (std::size_t j = 0; j <= i; ++j) {
        const std::size_t place =
            static_cast<std::size_t>(PackedRow(static_cast<std::int64_t>(std::max(from[i], from[j])))) +
            std::min(from[i], from[j]);
        problem.products.push_back(sums.Product(place));
      }
    }
    return problem;
  }

  bool IsIntercept(std::size_t effect) const { return design.hasIntercept && effect == 0; }

  void Select(const LeastSquaresProblem& problem, FittedModel& model) const {
    std::vector<SelectableEffect> effects;
    for (std::size_t i = 0; i < model.ranges.size(); ++i)
      effects.push_back({model.ranges[i], !IsIntercept(i)});
    const auto observations = static_cast<double>(model.counts.observationsUsed);
    model.isIn = SelectEffects(problem, effects, observations, *options.stayLevel);
  }

  void Test(FittedModel& model) const {
    const auto& effects = design.effects.Effects();
    for (std::size_t i = 0; i < effects.size(); ++i) {
      HypothesisTest& test = model.tests.emplace_back(HypothesisTest{0, kMissing});
      if (!model.isIn[i]) continue;
      if (model.ranges[i].count > options.testColumnLimit) test.df = kMissing;
      const bool isWanted = !IsIntercept(i) || options.testIntercept;
      if (IsMissing(test.df) || !isWanted) continue;
      std::vector<TestedEffect> standings;
      for (std::size_t k = 0; k < effects.size(); ++k) {
        if (!model.isIn[k]) continue;
        const bool contains = EffectContainment(*effects[k], *effects[i]) == Containment::Contains;
        standings.push_back({model.ranges[k], k == i     ? Standing::Tested
                                              : contains ? Standing::Contains
                                                         : Standing::Other});
      }
      test = TestHypothesis(model.fit, TypeIIIHypothesis(model.fit, standings));
    }
  }

  const ModelDesign& design;
  const FitOptions& options;
  const Shifts& shifts;
  const int threads;
};

Status FitGroups(RequestContext& ccx, const ModelDesign& design, const FitOptions& options,
                 const Shifts& shifts, const Groups<ModelSums>& sums, FittedModels& fitted) {
  const std::vector<GroupPlace> order = OrderGroups(sums, design.groups.orders);
  for (const GroupPlace group : order) (void)fitted.groups.Take(sums.Keys(group), group.number);
  // Without rows there is still one model when there are no groups.
  fitted.models.resize(design.groups.keys.empty() ? 1 : order.size());
  const ModelSums::Group nothing;
  WorkerPool& pool = ccx.Workers();
  const std::size_t workers = std::clamp(fitted.models.size(), std::size_t{1}, pool.Size());
  const ModelFitter fitter(design, options, shifts, pool.Size() / workers);
  std::atomic<std::size_t> next = 0;
  return pool.Run(workers, [&](Worker& worker) -> Status {
    for (std::size_t i; (i = next++) < fitted.models.size() && !worker.MustStop();) {
      const ModelSums::Group its = order.empty() ? nothing : sums[order[i]];
      fitter.Fit(its, fitted.Cells(i), fitted.models[i]);
    }
    return {};
  });
}

// Before matrices of that size are made: each thread has one of its own.
Status CheckSize(RequestContext& ccx, const ModelDesign& design, const FitOptions& options,
                 const ClassColumns& columns) {
  const std::size_t plain = design.effects.Effects().size() - columns.Effects().size();
  const std::int64_t size = static_cast<std::int64_t>(plain) + columns.MostColumns();
  if (size > options.parameterLimit) {
    return ccx.journal->Report(ZOLT_E_MODEL_9D8, {std::int64_t{options.parameterLimit}});
  }
  const double bytes = static_cast<double>(PackedRow(size + 1)) * sizeof(double);
  return Agreed(ccx, [&] {
    return TablesOf(ccx).Limit().CheckMemLimit(bytes * static_cast<double>(ccx.Workers().Size() + 1));
  });
}

}  // namespace

Status FitLeastSquares(RequestContext& ccx, ModelDesign& design, const FitOptions& options,
                       FittedModels& fitted) {
  RETURN_IF_FAILED(fitted.columns.Find(ccx, design));
  RETURN_IF_FAILED(CheckSize(ccx, design, options, fitted.columns));
  if (design.usesMissing) RETURN_IF_FAILED(FindMeans(ccx, design, fitted.columns));
  Shifts shifts;
  RETURN_IF_FAILED(FindShifts(ccx, design, fitted.columns, shifts));
  // Selection may take away what makes up for them.
  if (options.stayLevel) std::ranges::fill(shifts.classes, 0);
  Groups<ModelSums> sums;
  const ModelSums fresh(design, fitted.columns, shifts, ccx.Grid().Rank());
  RETURN_IF_FAILED(ScanGroups(ccx, design.groups, fresh, sums));
  return Agreed(ccx, [&] {
    return ccx.instance.TalksToClients() ? FitGroups(ccx, design, options, shifts, sums, fitted) : Status();
  });
}

}  // namespace zolt
