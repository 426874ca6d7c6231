// The Newton search for the maximum likelihood parameters of one group's model.
#pragma once

#include <atomic>
#include <limits>
#include <optional>
#include <set>
#include <vector>

#include "engines/models/fit_design.h"
#include "engines/models/likelihood_models.h"
#include "engines/models/likelihood_rows.h"

namespace zolt {

// One search, whose caller evaluates the likelihood at each point.
class GroupSearch {
 public:
  // All references must outlive this object.
  GroupSearch(const ModelDesign& itsDesign, const FitOptions& itsOptions,
              const LikelihoodOptions& itsLikelihood, DesignColumns itsColumns, FittedModel& itsModel)
      : design(itsDesign),
        options(itsOptions),
        likelihood(itsLikelihood),
        columns(std::move(itsColumns)),
        model(itsModel) {}

  // Starts from the sums of the working response.
  void Begin(const ModelSums::Group& sums, const ClassColumns& classes);
  // Restarts the search in terms of orthogonal columns, which change when effects are removed. `problem` must
  // outlive the search.
  void Restart(const PreciseProblem& problem);
  const PreciseFit& Basis() const { return *basis; }

  // With many rows, a sample of one row in kPart leads near the optimum, so that few steps need all rows.
  static constexpr std::size_t kPart = 16;
  bool HasManyRows() const;
  // Continues with all rows after a search with a sample.
  void Continue();

  bool IsRunning() const { return search && search->IsRunning(); }
  // The point to evaluate next; empty if the search has ended. Valid until the next call.
  LikelihoodPoint Point();
  // Processes the sums for that point. After `isLate` the search stops.
  void ProcessSums(const LikelihoodSums& sums, bool isLate);

  // Removes effects that aren't significant, or tentatively those that can't be tested otherwise. Returns
  // true if others may follow when the model is fitted again.
  bool Revise();
  void Finish();

 private:
  void Stop(NewtonSearch::End why) {
    if (IsRunning()) search->Stop(why);
  }
  void UpdateSearch(const LikelihoodSums& sums);
  void StoreResult();
  void ToDesign(LinearFit& fit) const;
  void OmitDiverging();
  std::vector<std::int32_t> CertainLevels() const;
  std::vector<double> InformationOn(const std::vector<double>& hessian) const;
  std::vector<double> Variances(const std::vector<double>& hessian) const;
  std::vector<char> Select(std::size_t most) const;
  bool RemoveFrom(std::size_t effect);
  bool TestRemoved();
  bool IsCertain() const;
  bool IsSeparated() const;
  void FindStart();
  void StartAt(std::vector<double> point);
  double FindScale() const;
  bool HasNoMaximum() const;
  // Further attempts to find a maximum. None is repeated, so each search ends.
  enum class Attempt { FromMean, FromBest, LimitOfScale, WithinLimits };
  // Returns false if the attempt was already made, or if the point is empty.
  bool Try(Attempt attempt, std::vector<double> from);
  // Decides after each evaluation whether another attempt follows.
  void TryNext();
  void TryLimitOfScale();
  void TryWithinLimits();
  std::vector<double> PointOfMean(std::vector<double> point,
                                  double least = std::numeric_limits<double>::lowest()) const;
  bool IsRobustT() const { return likelihood.isRobust && likelihood.family.kind == Family::kT; }
  bool IsPreliminary() const {
    return (IsRobustT() || tried.contains(Attempt::WithinLimits)) && !tried.contains(Attempt::FromBest);
  }
  bool IsClose() const;
  LeastSquaresProblem Information() const;
  void ExtractScale();

  // Visits the packed second derivatives of a parameter: by itself and by the ones before it.
  template <typename Visit>
  void ForPartners(std::size_t parameter, Visit visit) const {
    const bool isApart = shape.apart.Has(static_cast<std::int64_t>(parameter));
    for (std::size_t i = isApart ? parameter : 0; i <= parameter; ++i) visit(i);
  }

  bool HasScale() const { return likelihood.family.HasScale(); }
  double LimitOfScale() const {
    return (likelihood.family.HasPrecision() ? startLimits.upper : startLimits.lower).back();
  }
  std::int32_t Count() const { return static_cast<std::int32_t>(columns.from.size()); }
  // The column of a parameter. Sums of the start have the response before the columns.
  std::size_t PlaceInPoint(std::size_t parameter) const { return columns.from[used[parameter]] - 1; }
  double Rows() const { return likelihood.isTotal ? 1 : std::max(model.counts.observationsUsed, 1.0); }

  const ModelDesign& design;
  const FitOptions& options;
  const LikelihoodOptions& likelihood;
  const DesignColumns columns;
  FittedModel& model;
  LeastSquaresProblem start;
  const PreciseProblem* preciseStart = nullptr;  // replaces `start` if set
  std::optional<PreciseFit> basis;               // orthogonal columns of `preciseStart`
  LinearFit startFit;                            // of shifted columns
  std::vector<std::size_t> used;                 // columns with a parameter, in this order
  PackedShape shape;                             // of the second derivatives
  std::optional<NewtonSearch> search;
  NewtonSearch::Limits startLimits;
  std::vector<double> firstPoint;  // where FindStart starts
  std::vector<double> requested;   // parameters at the current point, by column
  std::set<Attempt> tried;
  double part = 0;  // of an event that each row has in preliminary searches (see LikelihoodOf)
  std::optional<NewtonSearch> beforeLimit;  // set once the limit of the scale has been tried
  std::optional<FittedModel> whole;         // while effects are removed tentatively
  std::size_t removed = 0;                  // one of these effects
  std::vector<char> selected;               // effects that would remain without testing these
  bool keepsDiverging = false;              // whether these were all significant
};

// Runs the searches of one or several groups. `run(part)` advances them until none is running, using one row
// in `part`; `forEach(visit)` calls visit(search) for each.
template <typename Run, typename ForEach>
Status RunSearches(bool haveManyRows, Run run, ForEach forEach) {
  if (haveManyRows) {
    RETURN_IF_FAILED(run(GroupSearch::kPart));
    RETURN_IF_FAILED(forEach([](GroupSearch& each) { each.Continue(); }));
  }
  RETURN_IF_FAILED(run(1));
  for (std::atomic<bool> hasLess = true; hasLess;) {
    hasLess = false;
    RETURN_IF_FAILED(forEach([&](GroupSearch& each) {
      if (each.Revise()) hasLess = true;
    }));
    RETURN_IF_FAILED(run(1));
  }
  return forEach([](GroupSearch& each) { each.Finish(); });
}

}  // namespace zolt
