#include "engines/models/likelihood_models.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <utility>

#include "engines/models/fit_design.h"
#include "engines/models/likelihood_rows.h"
#include "engines/search/shared_search.h"
#include "groups/bytes.h"
#include "groups/scan_groups.h"
#include "host/api/missing.h"
#include "numeric/linear/selection.h"
#include "scan/merge_objects.h"

namespace zolt {
namespace {

// The search for the parameters of one group.
class GroupSearch {
 public:
  GroupSearch(const ModelDesign& itsDesign, const FitOptions& itsOptions,
              const LikelihoodOptions& itsLikelihood, const Shifts& itsShifts,
              const std::vector<ClassColumns::Cells>* cells, FittedModel& itsModel)
      : design(itsDesign),
        options(itsOptions),
        likelihood(itsLikelihood),
        columns(design, itsShifts, cells),
        model(itsModel) {}

  // From the sums of the start.
  void Begin(const ModelSums::Group& sums) {
    model.counts = sums.counts;
    model.ranges = columns.ranges;
    model.isIn.assign(model.ranges.size(), true);
    model.likelihood.totals = sums.likelihood;
    std::vector<std::size_t> from = columns.from;
    from.push_back(0);  // the response
    const PackedShape ofColumns = ShapeOf(design, options, model.ranges);
    start = {.columns = Count(),
             .products = ProductsOf(sums, from, ofColumns),
             .hasIntercept = design.hasIntercept,
             .shape = ofColumns};
    FindStart();
  }

  double RowsPerParameter() const {
    return static_cast<double>(model.counts.used) /
           static_cast<double>(std::max<std::size_t>(used.size(), 1));
  }
  // With all rows, after a search that had some of them.
  void Continue() {
    if (!search) return;
    if (!search->HasConverged()) return FindStart();
    std::vector<double> parameters = search->Best();
    search.emplace(std::move(parameters), startLimits, shape);
  }

  bool IsRunning() const { return search && search->IsRunning(); }
  void Stop(NewtonSearch::End why) {
    if (IsRunning()) search->Stop(why);
  }

  // Behind those of other groups: the number of its parameters, their values by the columns, and the scale.
  void AddPoint(std::vector<double>& points) const {
    points.push_back(IsRunning() ? Count() : 0);
    if (!IsRunning()) return;
    const std::size_t first = points.size();
    points.resize(first + columns.from.size());
    const std::vector<double>& parameters = search->Point();
    for (std::size_t i = 0; i < used.size(); ++i) points[first + PlaceInPoint(i)] = parameters[i];
    points.push_back(HasScale() ? parameters.back() : 1);
  }

  void Tell(const LikelihoodSums& sums) {
    const double factor = -1 / Rows();  // the search looks for a smallest value
    std::vector<double> slopes, curvatures;
    for (std::size_t i = 0; i < used.size(); ++i) {
      const std::size_t column = PlaceInPoint(i);
      slopes.push_back(factor * sums.slopes[column]);
      ForPartners(i, [&](std::size_t j) {
        const std::size_t other = PlaceInPoint(j);
        curvatures.push_back(factor *
                             sums.curvatures[sums.shape.Place(std::int64_t(column), std::int64_t(other))]);
      });
    }
    if (HasScale()) {
      slopes.push_back(factor * sums.scaleSlope);
      for (std::size_t i = 0; i < used.size(); ++i) {
        curvatures.push_back(factor * sums.mixed[PlaceInPoint(i)]);
      }
      curvatures.push_back(factor * sums.scaleCurvature);
    }
    const double value = factor * (sums.value + model.likelihood.totals.constant);
    search->Tell(std::isfinite(value) ? value : kMissing, slopes, curvatures);
    if (search->HowItEnded() == NewtonSearch::kNoValue) StartFromMean();
  }

  // Whether the model has lost effects, at most so many, and has to be fitted anew.
  bool Select(std::size_t most) {
    if (!search || !search->HasConverged()) return false;
    const std::vector<char> isIn =
        SelectEffects(Information(), SelectableEffects(design, model), model.counts.observationsUsed,
                      *options.stayLevel, LogPOfChiSquare, most);
    if (isIn == model.isIn) return false;
    model.isIn = isIn;
    FindStart();
    return true;
  }

  void Finish() {
    if (search) {
      TakeBest();
    } else {
      model.fit = std::move(startFit);
    }
    if (options.testEffects) TestEffects(design, options, model);
  }

 private:
  void TakeBest() {
    LikelihoodFit& found = model.likelihood;
    found.end = search->HowItEnded();
    found.steps = search->Steps();
    found.isSeparated = found.end == NewtonSearch::kNoBottom && likelihood.family.HasChances();
    model.isFound = found.HasConverged() || found.isSeparated;
    if (model.isFound) found.logarithm = -search->Value() * Rows();
    if (model.HasErrors()) {
      LeastSquaresProblem problem = Information();
      problem.hasIntercept = design.hasIntercept;
      std::vector<ColumnRange> ranges = RangesOf(model);
      if (HasScale()) ranges.push_back({Count(), 1});
      model.fit = FitLeastSquares(std::move(problem), ranges);
    } else {
      model.fit = startFit;
    }
    if (HasScale()) TakeScale();
    double* const estimates = &model.fit.Element(Count(), 0);
    std::fill_n(estimates, Count(), 0.0);
    for (std::size_t i = 0; i < used.size(); ++i) {
      const auto column = static_cast<std::int64_t>(used[i]);
      estimates[column] = search->Best()[i];
      // What the likelihood can't tell has an estimate all the same, but no error.
      const bool hasError = model.HasErrors() && model.fit.isEstimated[used[i]] == '1';
      if (!hasError) model.fit.Element(column, column) = kMissing;
    }
    model.fit.isEstimated = startFit.isEstimated;
    model.fit.explained = startFit.explained;
    model.fit.rank = startFit.rank;
    Unshift(model.fit, columns.shifts);
  }

  // Of the second derivatives by a parameter those by itself and by the ones before it.
  template <typename Visit>
  void ForPartners(std::size_t parameter, Visit visit) const {
    const bool isApart = shape.apart.Has(static_cast<std::int64_t>(parameter));
    for (std::size_t i = isApart ? parameter : 0; i <= parameter; ++i) visit(i);
  }

  bool HasScale() const { return likelihood.family.HasScale(); }
  std::int32_t Count() const { return static_cast<std::int32_t>(columns.from.size()); }
  // Of a parameter. Sums of the start have the response before the columns.
  std::size_t PlaceInPoint(std::size_t parameter) const { return columns.from[used[parameter]] - 1; }
  double Rows() const { return likelihood.isTotal ? 1 : std::max(model.counts.observationsUsed, 1.0); }

  void FindStart() {
    isFromMean = false;
    startFit = FitLeastSquares(start, RangesOf(model));
    used.clear();
    std::vector<double> parameters;
    for (std::size_t i = 0; i < startFit.isEstimated.size(); ++i) {
      if (startFit.isEstimated[i] == '1') used.push_back(i);
    }
    if (used.empty()) return;
    // Levels of a class have no second derivatives by each other: as the first ones they take little work.
    const ColumnRange* const levels = LargestClass(design, model.ranges);
    const auto isLevel = [&](std::size_t column) { return levels && levels->Has(std::int64_t(column)); };
    const auto others = std::stable_partition(used.begin(), used.end(), isLevel);
    shape.apart.count = static_cast<std::int32_t>(others - used.begin());
    for (const std::size_t column : used) parameters.push_back(startFit.Estimates()[column]);
    NewtonSearch::Limits limits = likelihood.limits;
    if (HasScale()) {
      const LikelihoodTotals& totals = model.likelihood.totals;
      parameters.push_back(DetermineScale(likelihood.family, startFit.errorSS, totals.weights,
                                          totals.responses / totals.weights));
      constexpr double kLargestShape = 1e8, kInfinite = std::numeric_limits<double>::infinity();
      const double unit = likelihood.family.HasScaleInUnits() ? std::min(parameters.back(), 1.0) : 1;
      const double smallest = 1e-8 * unit;
      limits.lower.assign(parameters.size(), -kInfinite);
      limits.upper.assign(parameters.size(), kInfinite);
      limits.lower.back() = smallest;
      if (likelihood.family.kind == Family::kGamma) limits.upper.back() = kLargestShape;
      parameters.back() = std::clamp(parameters.back(), 2 * smallest, limits.upper.back());
    }
    startLimits = limits;
    search.emplace(std::move(parameters), std::move(limits), shape);
  }

  // No effect has a say there, so that all rows have a mean that is possible.
  void StartFromMean() {
    const LikelihoodTotals& totals = model.likelihood.totals;
    const double all = design.trials ? totals.weightedTrials : totals.weights;
    const double predictor = LinpFromInverseLink(likelihood.family.link, totals.responses / all);
    if (isFromMean || !design.hasIntercept || IsMissing(predictor)) return;
    isFromMean = true;
    std::vector<double> parameters = search->Point();
    std::fill_n(parameters.begin(), used.size(), 0.0);
    parameters[static_cast<std::size_t>(std::ranges::find(used, 0u) - used.begin())] = predictor;
    search.emplace(std::move(parameters), startLimits, shape);
  }

  // Least squares that have the estimates as their solution and the errors of these as theirs. The scale is
  // the last column.
  LeastSquaresProblem Information() const {
    const std::vector<double>& hessian = search->Hessian();
    const std::vector<double>& best = search->Best();
    std::vector<std::size_t> places = used;
    if (HasScale()) places.push_back(columns.from.size());
    LeastSquaresProblem problem{
        .columns = Count() + (HasScale() ? 1 : 0), .products = {}, .shape = start.shape};
    const auto response = static_cast<std::size_t>(problem.columns);
    problem.products.resize(problem.shape.Place(problem.columns + 1, 0));
    const auto at = [&](std::size_t i, std::size_t j) -> double& {
      return problem.products[problem.shape.Place(std::int64_t(i), std::int64_t(j))];
    };
    for (std::size_t i = 0; i < places.size() && !hessian.empty(); ++i) {
      ForPartners(i, [&](std::size_t j) {
        const double product = Rows() * hessian[shape.Place(std::int64_t(i), std::int64_t(j))];
        at(places[i], places[j]) = product;
        at(response, places[i]) += product * best[j];
        if (j < i) at(response, places[j]) += product * best[i];
      });
    }
    for (std::size_t i = 0; i < places.size(); ++i)
      at(response, response) += at(response, places[i]) * best[i];
    return problem;
  }

  void TakeScale() {
    model.likelihood.scale = search->Best().back();
    if (!model.HasErrors()) return;
    LinearFit& fit = model.fit;
    const std::int32_t place = Count();
    const double variance = fit.Variance(place);
    model.likelihood.scaleError = variance > 0 ? std::sqrt(variance) : kMissing;
    const auto row = fit.matrix.begin() + fit.shape.Row(place);
    fit.matrix.erase(fit.matrix.begin() + fit.shape.Row(place + 1) + place);
    fit.matrix.erase(row, row + place + 1);
    fit.isEstimated.pop_back();
    fit.variation.pop_back();
    fit.columns = place;
  }

  const ModelDesign& design;
  const FitOptions& options;
  const LikelihoodOptions& likelihood;
  const DesignColumns columns;
  FittedModel& model;
  LeastSquaresProblem start;
  LinearFit startFit;             // of shifted columns
  std::vector<std::size_t> used;  // columns that have a parameter, in the order of these
  PackedShape shape;              // of second derivatives by parameters
  std::optional<NewtonSearch> search;
  NewtonSearch::Limits startLimits;
  bool isFromMean = false;
};

// What the processes that have rows must know of the models.
struct SharedGroups {
  GroupKeys& groups;

  // Their number comes first: without keys a group is nothing but a number.
  void Save(std::vector<std::byte>& bytes) const {
    Append(bytes, std::uint64_t{groups.Size()});
    for (std::uint32_t group = 0; group < groups.Size(); ++group) groups.Save(group, bytes);
  }
  Status Merge(std::span<const std::byte> bytes) {
    std::uint64_t count;
    if (!TakeValue(bytes, count)) return ZOLT_E_INVALID_OPTION;
    for (; count > 0; --count) {
      if (groups.Load(bytes) == kNoGroup) return ZOLT_E_INVALID_OPTION;
    }
    return {};
  }
};

class LikelihoodFitter {
 public:
  LikelihoodFitter(RequestContext& request, ModelDesign& itsDesign, const FitOptions& itsOptions,
                   const LikelihoodOptions& itsLikelihood, FittedModels& itsModels)
      : ccx(request),
        design(itsDesign),
        options(itsOptions),
        likelihood(itsLikelihood),
        fitted(itsModels),
        groups(design.groups.keys) {
    fitted.family = likelihood.family;
  }

  Status Run() {
    SearchStart start{likelihood.family};
    RETURN_IF_FAILED(PrepareFit(ccx, design, options, fitted, shifts, &start));
    shifts.plain[0] = 0;  // it isn't the response that is explained
    Groups<ModelSums> sums;
    const ModelSums fresh(design, fitted.columns, shifts, &start);
    RETURN_IF_FAILED(ScanGroups(ccx, design.rows, design.groups, fresh, sums, GroupsAt::General));
    RETURN_IF_FAILED(Agreed(ccx, [&] { return IsRoot() ? Begin(sums) : Status(); }));
    SharedGroups shared{groups};
    RETURN_IF_FAILED(ShareObject(ccx.Grid(), shared));
    RETURN_IF_FAILED(Agreed(ccx, [&] {
      rows.emplace(ccx, design, fitted.columns, shifts, likelihood.family, groups);
      return Status();
    }));
    return passes.Run([&] { return SearchAll(); });
  }

 private:
  using Clock = std::chrono::steady_clock;
  static constexpr std::size_t kPart = 16;

  // So that a part of them leads near the best parameters: most steps need no others.
  bool HasManyRows() const {
    constexpr std::int64_t kMany = 100'000;
    const auto hasMany = [](const auto& search) { return search->RowsPerParameter() > 100 * kPart; };
    std::int64_t used = 0;
    for (const FittedModel& model : fitted.models) used += model.counts.used;
    return used > kMany && !searches.empty() && std::ranges::all_of(searches, hasMany);
  }

  bool IsRoot() const { return ccx.instance.TalksToClients(); }

  Status Begin(const Groups<ModelSums>& sums) {
    const std::vector<GroupPlace> order = OrderModels(design, sums, fitted);
    const ModelSums::Group nothing;
    for (std::size_t i = 0; i < fitted.models.size(); ++i) {
      const ModelSums::Group its = order.empty() ? nothing : sums[order[i]];
      constexpr double kNever = -1;  // is a response of no distribution that has limits
      if (its.likelihood.impossible > 0) {
        return ccx.journal->Report(CheckResponseValue(likelihood.family.kind, kNever));
      }
      searches.push_back(std::make_unique<GroupSearch>(design, options, likelihood, shifts, fitted.Cells(i),
                                                       fitted.models[i]));
      searches.back()->Begin(its);
    }
    groups = fitted.groups;
    return {};
  }

  Status SearchAll() {
    if (HasManyRows()) {
      RETURN_IF_FAILED(Search(kPart));
      RETURN_IF_FAILED(ForEachSearch([](GroupSearch& each, std::size_t) { each.Continue(); }));
    }
    RETURN_IF_FAILED(Search(1));
    if (options.stayLevel) RETURN_IF_FAILED(Select());
    return ForEachSearch([](GroupSearch& each, std::size_t) { each.Finish(); });
  }

  // From the fit of a logistic model follows well enough what one effect less does to the others. Other
  // models are fitted anew after each.
  Status Select() {
    const bool atOnce = design.kind == ModelKind::Logistic;
    const std::size_t most = atOnce ? std::numeric_limits<std::size_t>::max() : 1;
    for (std::atomic<bool> hasLess = true; hasLess;) {
      hasLess = false;
      RETURN_IF_FAILED(ForEachSearch([&](GroupSearch& each, std::size_t) {
        if (each.Select(most) && !atOnce) hasLess = true;
      }));
      RETURN_IF_FAILED(Search(1));
    }
    return {};
  }

  template <typename Work>
  Status ForEachSearch(Work work) {
    return RunJobs(ccx.Workers(), searches.size(), searches.size(),
                   [&](std::size_t i) { return work(*searches[i], i), Status(); });
  }

  // All models take a step with each pass over the rows, of which one in `part` counts.
  Status Search(std::size_t part) {
    const Clock::time_point begin = Clock::now();
    const auto isRunning = [](const auto& search) { return search->IsRunning(); };
    while (std::ranges::any_of(searches, isRunning)) {
      std::vector<double> asked{static_cast<double>(part)};
      for (const auto& search : searches) search->AddPoint(asked);
      RETURN_IF_FAILED(passes.Ask(asked));
      const std::chrono::duration<double> taken = Clock::now() - begin;
      const bool isLate = taken.count() > likelihood.mostSeconds;
      RETURN_IF_FAILED(ForEachSearch([&](GroupSearch& each, std::size_t i) {
        if (!each.IsRunning()) return;
        const LikelihoodSums found = rows->Of(i);
        if (isLate) each.Stop(NewtonSearch::kTooLate);
        if (found.rows == 0) each.Stop(NewtonSearch::kNoValue);  // the part has none of the model's
        if (each.IsRunning()) each.Tell(found);
      }));
    }
    return {};
  }

  // What the searches ask for: the part of the rows that counts, and their points.
  Status Find(std::span<const double> asked) {
    const auto part = static_cast<std::size_t>(asked.front());
    asked = asked.subspan(1);
    points.clear();
    while (!asked.empty()) {
      const auto count = static_cast<std::size_t>(asked.front());
      points.push_back(count > 0 ? LikelihoodPoint{asked.subspan(1, count), asked[1 + count]}
                                 : LikelihoodPoint());
      asked = asked.subspan(count > 0 ? count + 2 : 1);
    }
    return rows->Find(points, part);
  }

  RequestContext& ccx;
  ModelDesign& design;
  const FitOptions& options;
  const LikelihoodOptions& likelihood;
  FittedModels& fitted;
  Shifts shifts;
  GroupKeys groups;  // by their models
  std::optional<LikelihoodRows> rows;
  std::vector<LikelihoodPoint> points;                 // by their models
  std::vector<std::unique_ptr<GroupSearch>> searches;  // the same, where the client is talked to
  SharedSearch passes{ccx, [this](std::span<const double> asked) { return Find(asked); }};
};

}  // namespace

Status FitByLikelihood(RequestContext& ccx, ModelDesign& design, const FitOptions& options,
                       const LikelihoodOptions& likelihood, FittedModels& fitted) {
  return LikelihoodFitter(ccx, design, options, likelihood, fitted).Run();
}

}  // namespace zolt
