#include "engines/models/likelihood_models.h"

#include <algorithm>
#include <chrono>

#include "engines/models/group_search.h"
#include "engines/models/likelihood_of_groups.h"
#include "engines/models/models_by_group.h"
#include "engines/models/precise_models.h"
#include "engines/optimizer/shared_search.h"
#include "groups/scan_groups.h"
#include "groups/small_groups.h"
#include "scan/merge_objects.h"

namespace zolt {
namespace {

// Fits the models of all groups in passes over the rows that the searches share.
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
    RETURN_IF_FAILED(Fit(start));
    searches.clear(), rows.reset();
    const LikelihoodSearch search{likelihood, start};
    return RefitIllConditioned(ccx, design, options, &search, fitted);
  }

 private:
  using Clock = std::chrono::steady_clock;

  Status Fit(const SearchStart& start) {
    shifts.plain[0] = 0;  // the model doesn't explain the response itself
    bool areSmall;
    RETURN_IF_FAILED(AreSmallGroups(ccx, design.rows, design.groups, areSmall));
    if (!design.groups.keys.empty()) {  // each group finds its own
      shifts = {.plain = std::vector<double>(shifts.plain.size()), .hasOrigins = !areSmall};
    }
    const ModelSums fresh(design, fitted.columns, shifts, &start);
    if (areSmall) {
      return FitSmallGroups(ccx, design, {options, likelihood, fresh}, fitted);
    }
    Groups<ModelSums> sums;
    RETURN_IF_FAILED(ScanGroups(ccx, design.rows, design.groups, fresh, sums, GroupsAt::General));
    const auto begin = [&] { return Begin(sums, fresh); };  // takes long with many columns
    RETURN_IF_FAILED(Agreed(ccx, [&] { return IsCoordinator() ? Supervise(ccx, begin) : Status(); }));
    SharedGroups shared{groups, shiftsOfModels};
    RETURN_IF_FAILED(BroadcastObject(ccx.Grid(), shared));
    RETURN_IF_FAILED(Agreed(ccx, [&] {
      rows.emplace(ccx, design, fitted.columns, shiftsOfModels, likelihood.family, groups);
      return Status();
    }));
    return passes.Run([&] { return SearchAll(); });
  }

  bool HaveManyRows() const {
    constexpr std::int64_t kMany = 100'000;
    std::int64_t used = 0;
    for (const FittedModel& model : fitted.models) used += model.counts.used;
    return used > kMany && !searches.empty() &&
           std::ranges::all_of(searches, [](const auto& search) { return search->HasManyRows(); });
  }

  bool IsCoordinator() const { return ccx.instance.TalksToClients(); }

  Status Begin(const Groups<ModelSums>& sums, const ModelSums& fresh) {
    const std::vector<GroupPlace> order = OrderModels(ccx, design, sums.AllKeys(), fitted);
    const ModelSums::Group nothing;
    for (std::size_t i = 0; i < fitted.models.size(); ++i) {
      std::optional<ModelSums> moved;
      if (shifts.hasOrigins) moved = fresh.AboutMeans(sums[order[i]]);
      const ModelSums::Group its = moved ? (*moved)[0] : order.empty() ? nothing : sums[order[i]];
      constexpr double kNever = -1;  // invalid in all distributions with restrictions
      if (its.likelihood.impossible > 0) {
        return ccx.journal->Report(CheckResponseValue(likelihood.family.kind, kNever));
      }
      const Shifts taken = shifts.With(its.origin);
      shiftsOfModels.insert(shiftsOfModels.end(), taken.plain.begin(), taken.plain.end());
      DesignColumns columns(design, fitted.columns, taken, fitted.Cells(i));
      searches.push_back(
          std::make_unique<GroupSearch>(design, options, likelihood, std::move(columns), fitted.models[i]));
      searches.back()->Begin(its, fitted.columns);
    }
    groups = fitted.groups;
    return {};
  }

  Status SearchAll() {
    return RunSearches(
        HaveManyRows(), [this](std::size_t part) { return Search(part); },
        [this](auto visit) { return ForEachSearch([&](GroupSearch& each, std::size_t) { visit(each); }); });
  }

  template <typename Visit>
  Status ForEachSearch(Visit visit) {
    return RunJobs(ccx.Threads(), searches.size(), searches.size(),
                   [&](std::size_t i) { return visit(*searches[i], i), Status(); });
  }

  // Advances all models by one step per pass over the rows, of which one in `part` is used.
  Status Search(std::size_t part) {
    const Clock::time_point begin = Clock::now();
    const auto isRunning = [](const auto& search) { return search->IsRunning(); };
    while (std::ranges::any_of(searches, isRunning)) {
      std::vector<double> requested{static_cast<double>(part)};
      for (const auto& search : searches) search->Point().AppendTo(requested);
      RETURN_IF_FAILED(passes.Evaluate(requested));
      const std::chrono::duration<double> taken = Clock::now() - begin;
      const bool isLate = taken.count() > likelihood.mostSeconds;
      RETURN_IF_FAILED(ForEachSearch([&](GroupSearch& each, std::size_t i) {
        if (each.IsRunning()) each.ProcessSums(rows->Of(i), isLate);
      }));
    }
    return {};
  }

  // Evaluates a query of the searches: the sampling interval, then a point for each search.
  Status Find(std::span<const double> requested) {
    const auto part = static_cast<std::size_t>(requested.front());
    requested = requested.subspan(1);
    points.clear();
    while (!requested.empty()) points.push_back(LikelihoodPoint::TakeFrom(requested));
    return rows->Find(points, part);
  }

  RequestContext& ccx;
  ModelDesign& design;
  const FitOptions& options;
  const LikelihoodOptions& likelihood;
  FittedModels& fitted;
  Shifts shifts;
  std::vector<double> shiftsOfModels;
  GroupKeys groups;  // by model
  std::optional<LikelihoodRows> rows;
  std::vector<LikelihoodPoint> points;                 // by model
  std::vector<std::unique_ptr<GroupSearch>> searches;  // by model, on the coordinator
  SharedSearch passes{ccx, [this](std::span<const double> requested) { return Find(requested); }};
};

}  // namespace

Status FitByLikelihood(RequestContext& ccx, ModelDesign& design, const FitOptions& options,
                       const LikelihoodOptions& likelihood, FittedModels& fitted) {
  return LikelihoodFitter(ccx, design, options, likelihood, fitted).Run();
}

}  // namespace zolt
