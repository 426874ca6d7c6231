#include "engines/models/precise_models.h"

#include <algorithm>
#include <chrono>
#include <deque>
#include <numeric>

#include "engines/models/double_double_sums.h"
#include "engines/models/group_search.h"
#include "engines/models/models_by_group.h"
#include "engines/optimizer/shared_search.h"
#include "scan/merge_objects.h"

namespace zolt {
namespace {

// A model that is being refitted.
struct IllConditionedModel {
  FittedModel& model;
  DesignColumns columns;
  std::vector<std::size_t> from{};  // position of each column in the sums
  PreciseProblem problem{};         // start of its search
  std::optional<GroupSearch> search{};

  bool IsRunning() const { return search && search->IsRunning(); }
};

// Refits the ill-conditioned models of the coordinator, in passes that they share.
class PreciseFitter {
 public:
  PreciseFitter(RequestContext& request, const ModelDesign& itsDesign, const FitOptions& itsOptions,
                const LikelihoodSearch* itsSearch, FittedModels& itsModels)
      : ccx(request),
        design(itsDesign),
        options(itsOptions),
        likelihood(itsSearch),
        fitted(itsModels),
        groups(design.groups.keys),
        rows(ccx, design, fitted.columns, groups, likelihood ? &likelihood->start : nullptr) {}

  Status Run() {
    RETURN_IF_FAILED(Agreed(ccx, [&] { return ChooseModels(); }));
    std::vector<double> noShifts;
    SharedGroups shared{groups, noShifts};
    RETURN_IF_FAILED(BroadcastObject(ccx.Grid(), shared));
    RETURN_IF_FAILED(rows.Find({}));
    RETURN_IF_FAILED(Agreed(ccx, [&] {
      std::vector<const PreciseSums*> sums;
      for (std::uint32_t i = 0; i < models.size(); ++i) sums.push_back(&rows.Of(i));
      return ForEachModel([&](std::size_t i) { Begin(models[i], *sums[i]); });
    }));
    if (!likelihood) return {};
    return passes.Run([&] {
      const auto forEach = [this](auto visit) {
        return ForEachModel([&](std::size_t i) { models[i].search ? visit(*models[i].search) : void(); });
      };
      return RunSearches(
          false, [this](std::size_t) { return Search(); }, forEach);
    });
  }

 private:
  template <typename Visit>
  Status ForEachModel(Visit visit) {
    return RunJobs(ccx.Threads(), models.size(), models.size(),
                   [&](std::size_t i) { return visit(i), Status(); });
  }

  Status ChooseModels() {
    const Shifts none{std::vector<double>(fitted.columns.MayShift(design).size())};
    for (std::uint32_t i = 0; i < fitted.models.size(); ++i) {
      if (!fitted.models[i].isIllConditioned) continue;
      (void)groups.Take(fitted.groups, i);
      DesignColumns columns(design, fitted.columns, none, fitted.Cells(i));
      // The search uses orthogonal columns only, in the order of the design.
      std::vector<std::size_t> from = columns.from;
      std::iota(columns.from.begin(), columns.from.end(), 1);
      columns.shifts.clear();
      models.push_back({fitted.models[i], std::move(columns), std::move(from)});
    }
    return {};
  }

  PreciseProblem ProblemOf(const IllConditionedModel& its, const PreciseSums& sums) const {
    PreciseProblem problem{.columns = static_cast<std::int32_t>(its.from.size()),
                           .products = sums.Curvatures(its.from),
                           .hasIntercept = design.hasIntercept,
                           .weight = sums.Of(sums.kRows).high};
    std::ranges::copy(sums.Slopes(its.from), std::back_inserter(problem.products));
    problem.products.push_back(sums.Of(sums.kValue));
    for (std::size_t i = 0; i < its.columns.ranges.size(); ++i) {
      const ModelEffect& effect = *design.effects.Effects()[i];
      const PreciseProblem::Kind kind = effect.classVars.empty()  ? problem.Number
                                        : effect.contVars.empty() ? problem.Level
                                                                  : problem.Slope;
      problem.kinds.resize(static_cast<std::size_t>(its.columns.ranges[i].End()), kind);
    }
    problem.kinds.push_back(problem.Number);
    return problem;
  }

  // Replaces the previous fit only if the additional precision is needed, which is the case for tests before
  // it is for estimates. A fit of another rank took rounding errors for a column, or a column for rounding
  // errors.
  void Begin(IllConditionedModel& its, const PreciseSums& sums) const {
    FittedModel& model = its.model;
    PreciseProblem problem = ProblemOf(its, sums);
    const PreciseFit ofAll(problem, model.ranges);
    const auto hasOtherRank = [&](const PreciseFit& fit) {
      return fit.HasAllColumns() && fit.Rank() != model.fit.rank;
    };
    const bool isFittedAgain =
        ofAll.NeedsPrecision() || (!likelihood && ofAll.IsNearlyPerfect()) ||
        (options.stayLevel ? hasOtherRank(PreciseFit(problem, RangesOf(model))) : hasOtherRank(ofAll));
    if (isFittedAgain) model.tests.clear();
    if (likelihood) {
      if (!isFittedAgain) return;
      its.problem = std::move(problem);
      its.search.emplace(design, options, likelihood->options, its.columns, model);
      return its.search->Restart(its.problem);
    }
    if (isFittedAgain && options.stayLevel) {
      model.isIn = SelectEffects(problem, SelectableEffects(design, model), model.counts.observationsUsed,
                                 *options.stayLevel);
    }
    if (isFittedAgain) {
      model.fit = options.stayLevel ? PreciseFit(problem, RangesOf(model)).Fit() : ofAll.Fit();
    }
    if (options.testEffects) TestEffects(design, options, model, &problem);
    if (!options.findLeverages) model.fit.shifted = nullptr;
  }

  // Advances all models by one step per pass over the rows.
  Status Search() {
    const auto begin = std::chrono::steady_clock::now();
    while (std::ranges::any_of(models, &IllConditionedModel::IsRunning)) {
      std::vector<double> requested;
      for (IllConditionedModel& its : models) AddPoint(its, requested);
      RETURN_IF_FAILED(passes.Evaluate(requested));
      const std::chrono::duration<double> taken = std::chrono::steady_clock::now() - begin;
      for (std::uint32_t i = 0; i < models.size(); ++i) {
        if (models[i].IsRunning())
          UpdateSearch(models[i], rows.Of(i), taken.count() > likelihood->options.mostSeconds);
      }
    }
    return {};
  }

  static void AddPoint(IllConditionedModel& its, std::vector<double>& requested) {
    if (!its.IsRunning()) return LikelihoodPoint().AppendTo(requested);
    const LikelihoodPoint point = its.search->Point();
    PrecisePasses::AddPoint(point, its.search->Basis().DesignParameters(point.parameters), its.from,
                            requested);
  }

  static void UpdateSearch(IllConditionedModel& its, const PreciseSums& sums, bool isLate) {
    const PreciseFit& basis = its.search->Basis();
    const std::vector<double> slopes = basis.OrthogonalSlopes(sums.Slopes(its.from)),
                              mixed = basis.OrthogonalSlopes(sums.Mixed(its.from)),
                              curvatures = basis.OrthogonalCurvatures(sums.Curvatures(its.from));
    its.search->ProcessSums(
        {sums.Of(sums.kRows).high, sums.Of(sums.kValue).high, sums.Of(sums.kScaleSlope).high,
         sums.Of(sums.kScaleCurvature).high, slopes, mixed, curvatures},
        isLate);
  }

  RequestContext& ccx;
  const ModelDesign& design;
  const FitOptions& options;
  const LikelihoodSearch* const likelihood;
  FittedModels& fitted;
  GroupKeys groups;  // by model
  PrecisePasses rows;
  std::deque<IllConditionedModel> models;  // on the coordinator
  SharedSearch passes{ccx, [this](std::span<const double> requested) { return rows.Find(requested); }};
};

}  // namespace

bool MayBeIllConditioned(const ClassColumns& classes, std::int32_t columns) {
  constexpr std::int32_t kMost = 1000;  // takes seconds; twice as many columns take eight times as long
  return !classes.Effects().empty() && columns <= kMost;
}

// Levels can explain each other exactly, and variables their slopes. But if levels seem to explain a variable
// or vice versa, a small remainder may have been lost.
bool IsIllConditioned(const ModelDesign& design, const ClassColumns& classes, const FittedModel& model,
                      const LinearFit& fit) {
  if (!MayBeIllConditioned(classes, fit.columns) || model.counts.used <= fit.rank) return false;
  if (fit.leastLeft < kLittleLeft) return true;
  std::vector<bool> areLevels;
  for (std::size_t i = 0; i < model.ranges.size(); ++i) {
    const bool isFixed = design.effects.Effects()[i]->contVars.empty() || classes.IsFixedByLevels(i);
    areLevels.resize(static_cast<std::size_t>(model.ranges[i].End()), isFixed);
  }
  return std::ranges::any_of(fit.dependentColumns, [&](const DependentColumn& each) {
    for (std::size_t i = 0; i < each.coefficients.size(); ++i) {
      if (each.coefficients[i] != 0 && areLevels[i] != areLevels[static_cast<std::size_t>(each.column)])
        return true;
    }
    return false;
  });
}

bool HaveIllConditioned(RequestContext& ccx, const FittedModels& fitted) {
  if (fitted.columns.Effects().empty()) return false;
  return ccx.Grid().Sum(std::int64_t{std::ranges::any_of(fitted.models, &FittedModel::isIllConditioned)}) > 0;
}

Status RefitIllConditioned(RequestContext& ccx, const ModelDesign& design, const FitOptions& options,
                           const LikelihoodSearch* search, FittedModels& fitted) {
  return HaveIllConditioned(ccx, fitted) ? PreciseFitter(ccx, design, options, search, fitted).Run()
                                         : Status();
}

}  // namespace zolt
