// The search for the likeliest parameters of one group's model.
#pragma once

#include <atomic>
#include <limits>
#include <optional>
#include <vector>

#include "engines/models/fit_design.h"
#include "engines/models/likelihood_models.h"
#include "engines/models/likelihood_rows.h"

namespace zolt {

class GroupSearch {
 public:
  // All references are the caller's.
  GroupSearch(const ModelDesign& itsDesign, const FitOptions& itsOptions,
              const LikelihoodOptions& itsLikelihood, DesignColumns itsColumns, FittedModel& itsModel)
      : design(itsDesign),
        options(itsOptions),
        likelihood(itsLikelihood),
        columns(std::move(itsColumns)),
        model(itsModel) {}

  // From the sums of the start.
  void Begin(const ModelSums::Group& sums, const ClassColumns& classes);
  // For a model that has been searched before: now in terms of orthogonal columns, which change when effects
  // go. The problem of the start stays the caller's.
  void BeginAgain(const PreciseProblem& problem);
  const PreciseFit& Basis() const { return *basis; }

  // So that a part of them leads near the best parameters: most steps need no others.
  static constexpr std::size_t kPart = 16;
  bool HasManyRows() const;
  // With all rows, after a search that had some of them.
  void Continue();

  bool IsRunning() const { return search && search->IsRunning(); }
  // Behind those of other groups: the number of its parameters, their values by the columns, and the scale.
  void AddPoint(std::vector<double>& points) const;
  // What rows say of that point. Who is late gets no further one.
  void Hear(const LikelihoodSums& sums, bool isLate);

  // Whether the model has lost effects, at most so many, and has to be fitted anew.
  bool Select(std::size_t most);
  void Finish();

 private:
  void Stop(NewtonSearch::End why) {
    if (IsRunning()) search->Stop(why);
  }
  void Tell(const LikelihoodSums& sums);
  void TakeBest();
  void FindStart();
  void StartFromMean();
  void TryLargestScale();
  LeastSquaresProblem Information() const;
  void TakeScale();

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

  const ModelDesign& design;
  const FitOptions& options;
  const LikelihoodOptions& likelihood;
  const DesignColumns columns;
  FittedModel& model;
  LeastSquaresProblem start;
  const PreciseProblem* preciseStart = nullptr;  // in its place
  std::optional<PreciseFit> basis;               // of that
  LinearFit startFit;                            // of shifted columns
  std::vector<std::size_t> used;                 // columns that have a parameter, in the order of these
  PackedShape shape;                             // of second derivatives by parameters
  std::optional<NewtonSearch> search;
  NewtonSearch::Limits startLimits;
  bool isFromMean = false;
  std::optional<NewtonSearch> beforeLargestScale;  // once that was tried
};

// Brings the searches of one or of many groups to their end. `run(part)` lets them go on until none is
// running, with one row in `part`; `forEach(work)` calls work(search) for each.
template <typename Run, typename ForEach>
Status RunSearches(const ModelDesign& design, const FitOptions& options, bool haveManyRows, Run run,
                   ForEach forEach) {
  if (haveManyRows) {
    RETURN_IF_FAILED(run(GroupSearch::kPart));
    RETURN_IF_FAILED(forEach([](GroupSearch& each) { each.Continue(); }));
  }
  RETURN_IF_FAILED(run(1));
  // From the fit of a logistic model follows well enough what one effect less does to the others. Other
  // models are fitted anew after each.
  const bool atOnce = design.kind == ModelKind::Logistic;
  const std::size_t most = atOnce ? std::numeric_limits<std::size_t>::max() : 1;
  for (std::atomic<bool> hasLess = options.stayLevel.has_value(); hasLess;) {
    hasLess = false;
    RETURN_IF_FAILED(forEach([&](GroupSearch& each) {
      if (each.Select(most) && !atOnce) hasLess = true;
    }));
    RETURN_IF_FAILED(run(1));
  }
  return forEach([](GroupSearch& each) { each.Finish(); });
}

}  // namespace zolt
