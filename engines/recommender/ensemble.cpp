/*
 * Blends the predictions of several methods that are already built, and finds the weights for
 * that. BuildEnsemble lists the known ratings, asks the members to predict them and lets WeightFit
 * solve for the weights, which need just three sums per member from all processes. If some process
 * has held-out ratings, the members are also rebuilt without these. The held-out ratings change
 * the reported errors but not the weights. NaN marks a missing rating or prediction, and the
 * members, their weights and their predictions correspond by position.
 */
#include <algorithm>
#include <cmath>

#include "engines/recommender/held_out.h"
#include "engines/recommender/recommender_method.h"
#include "host/api/formats.h"
#include "host/api/interruption.h"
#include "numeric/linear/sums.h"
#include "numeric/optimize/constrained.h"
#include "runtime/process/memory_cache.h"

namespace zolt {
namespace {

// The weighted sum or mean of the predictions of other methods.
class Ensemble final : public RecommenderMethod {
 public:
  Ensemble(SharedRatings all, std::span<const SharedMethod> itsMembers, std::vector<double> itsWeights,
           bool itsAreShares)
      : RecommenderMethod(std::move(all)),
        members(itsMembers.begin(), itsMembers.end()),
        weights(std::move(itsWeights)),
        areShares(itsAreShares) {}

  // Members without a prediction are ignored.
  void Predict(const Profile& user, std::span<const std::uint32_t> items,
               std::span<double> predicted) const override {
    std::vector<double> its(items.size()), used(items.size());
    std::ranges::fill(predicted, 0.0);
    for (std::size_t member = 0; member < members.size(); ++member) {
      members[member]->Predict(user, items, its);
      for (std::size_t i = 0; i < its.size(); ++i) {
        // A NaN here would turn the whole sum into NaN. With shares 0.5, 0.3 and 0.2 and
        // predictions 4, NaN and 3, the sum is 2.6 and the used weight 0.7, so the mean becomes
        // 3.71.
        if (std::isnan(its[i])) continue;
        predicted[i] += weights[member] * its[i];
        used[i] += weights[member];
      }
    }
    if (!areShares) return;
    // If no member has a prediction, this is 0 / 0 and gives NaN, which means missing again.
    for (std::size_t i = 0; i < its.size(); ++i) predicted[i] /= used[i];
  }
  std::size_t FewestRatings() const override { return 1; }

  // One such member is enough, though PredictApproximately calls the others as well.
  bool HasApproximation() const override {
    return std::ranges::any_of(members, &RecommenderMethod::HasApproximation);
  }
  Status PredictApproximately(ThreadPool& pool, std::span<const Profile> users, const LocalItems& mine,
                              ApproximateRatings& approximate) const override {
    const std::size_t items = mine.Size();
    // Two floats for each user and item, for `its` and `used`: 1000 users and 5000 items make
    // 40,000,000 bytes.
    CheckInterruption(2 * users.size() * items * sizeof(float));
    ApproximateRatings its(users.size(), items);
    std::vector<float> used(areShares ? users.size() * items : 0);
    for (std::size_t member = 0; member < members.size(); ++member) {
      RETURN_IF_FAILED(members[member]->PredictApproximately(pool, users, mine, its));
      const auto weight = static_cast<float>(weights[member]);
      // The members take turns, but the users of one member run in parallel. A job writes only the
      // ratings, used weights and error of its own user, so no lock is needed.
      RETURN_IF_FAILED(RunJobs(pool, users.size(), users.size(), [&](std::size_t user) {
        const auto first = approximate.ratings.begin() + static_cast<std::ptrdiff_t>(user * items);
        // The first member clears what the caller left in the array; later ones add to it.
        if (member == 0) std::fill_n(first, items, 0.0f);
        double& error = approximate.errors[user] = member == 0 ? 0 : approximate.errors[user];
        double largest = 0;
        for (std::size_t i = user * items; i < (user + 1) * items; ++i) {
          // The marker isn't a rating and must not get into the sum or into `largest`.
          if (its.ratings[i] == ApproximateRatings::kNothing) continue;
          approximate.ratings[i] += weight * its.ratings[i];
          if (areShares) used[i] += weight;
          largest = std::max(largest, std::abs(double{its.ratings[i]}));
        }
        // Besides the member's own error there is rounding in float, which grows with the size of
        // the ratings and the number of additions. With 3 members and a largest rating of 5 this
        // adds 3 * 5 / 2^21, about 7.2e-6.
        const double own = its.errors[user] + static_cast<double>(members.size()) * 0x1p-21 * largest;
        // A mean with nonnegative weights can't be further off than its worst member, but in a sum
        // the errors add up. Errors 0.01 and 0.02 give 0.02 for a mean, and 0.005 + 0.004 = 0.009
        // for a sum with weights 0.5 and -0.2.
        error = areShares ? std::max(error, own) : error + std::abs(weights[member]) * own;
        return Status();
      }));
    }
    if (!areShares) return {};
    // This has to wait for the last member, because `used` grows until then.
    std::ranges::transform(approximate.ratings, used, approximate.ratings.begin(), std::divides());
    return {};
  }

  void AddFactors(std::vector<const UserFactors*>& all) const override {
    for (const SharedMethod& member : members) member->AddFactors(all);
  }
  Status FindSimilar(const TaskGroup& taskGroup, std::span<const std::uint32_t> users,
                     std::vector<SimilarUsers>& found) const override {
    for (const SharedMethod& member : members) RETURN_IF_FAILED(member->FindSimilar(taskGroup, users, found));
    return {};
  }
  // The smallest limit counts, so that no member gets more than it accepts. There must be at least
  // one member, or the end iterator would be dereferenced.
  std::size_t MostAtOnce() const override {
    return (*std::ranges::min_element(members, {}, &RecommenderMethod::MostAtOnce))->MostAtOnce();
  }
  bool KnowsAllItems() const override {
    return std::ranges::all_of(members, &RecommenderMethod::KnowsAllItems);
  }
  void Describe(const ReportProperty& report) const override {
    report(ZOLT_T_RECOMINFO_94D, FromAscii(std::to_string(members.size())));
  }

 private:
  const std::vector<SharedMethod> members;
  const std::vector<double> weights;
  // Whether the weights are relative, so that a sum is divided by the weights that took part in
  // it.
  const bool areShares;
};

// Predictions of all members for some ratings of this process's users.
struct Predictions {
  std::vector<Rating> ratings{};
  // The outer index is the member, the inner one the place in `ratings`.
  std::vector<std::vector<double>> ofMembers{};  // missing if a member has no prediction

  bool IsMissing(std::size_t i) const {
    return std::isnan(ratings[i].value) ||
           std::ranges::all_of(ofMembers, [=](const auto& its) { return std::isnan(its[i]); });
  }
};

// Rebuilds the members without the held-out ratings and predicts these.
Status PredictHeldOut(const TaskGroup& taskGroup, const Ratings& ratings,
                      std::span<const EnsembleMember> members, Fallback fallback, Predictions& heldOut,
                      std::vector<SharedMethod>& built) {
  constexpr std::size_t kMany = std::size_t{1} << 20;
  // This comes before the rebuilding, which needs memory of its own.
  if (ratings.rows.byUser.Entries() >= kMany) ReleaseCachedMemory();  // the memory used to build the members
  RatingRows left;
  RETURN_IF_FAILED(ratings.rows.Without(taskGroup.Threads(), heldOut.ratings, left));
  const auto rest = std::make_shared<Ratings>();
  RETURN_IF_FAILED(ratings.Choose(taskGroup, std::move(left), *rest));
  for (const auto& [method, known] : members) {
    RatingRows its;
    // A member with its own selection of ratings must lose the held-out ones too. Otherwise it
    // would be rebuilt from the very ratings that it's about to predict.
    if (known) RETURN_IF_FAILED(known->Without(taskGroup.Threads(), heldOut.ratings, its));
    RETURN_IF_FAILED(method->Rebuild(taskGroup, rest, known ? its : rest->rows, built.emplace_back()));
    // The new element gets the same index as the rebuilt method in `built`, which Combine relies
    // on.
    RETURN_IF_FAILED(PredictRatings(taskGroup, *built.back(), heldOut.ratings, rest->rows,
                                    heldOut.ofMembers.emplace_back(), fallback));
  }
  return {};
}

// Fits the weights by least squares. The objective is the sum of (weight * prediction - rating / members)^2
// over all ratings and members. This quadratic function has no products of different weights, so a single
// step leads to its minimum. All processes add their ratings.
class WeightFit {
 public:
  WeightFit(const TaskGroup& itsTaskGroup, const Ratings& itsRatings, const EnsembleRules& itsRules,
            FitHistory& itsHistory)
      : taskGroup(itsTaskGroup), all(itsRatings), rules(itsRules), history(itsHistory) {}

  // The caller fills these before Run. `known` needs predictions of as many members as there are
  // weights.
  Predictions known, heldOut;

  // Takes the initial weights and replaces them by the best ones. One member that predicts 4 and 2
  // for ratings 5 and 3 has squares 20 and products 26. From weight 1 the slope is -12 and the
  // curvature 40, so the step is 0.3 and the weight 1.3 = 26 / 20.
  Status Run(std::vector<double>& weights) {
    RETURN_IF_FAILED(ComputeSums());
    RETURN_IF_FAILED(Evaluate(weights));
    const std::vector<double> step =
        MinimizeQuadratic(SlopesAt(weights), Curvatures(), Constraints(weights.size()), weights);
    std::ranges::transform(weights, step, weights.begin(), std::plus());
    RETURN_IF_FAILED(Evaluate(weights));
    history.end = history.kGradientConverged;
    return {};
  }

 private:
  // Sums over the ratings that a member predicts.
  struct Sums {
    // Of squared predictions, of their products with shares of ratings, and of squared shares.
    CompensatedSum squares, products, shares;

    void Merge(const Sums& other) {
      squares.Merge(other.squares);
      products.Merge(other.products);
      shares.Merge(other.shares);
    }
  };

  Status ComputeSums() {
    ofMembers.resize(known.ofMembers.size());
    const auto members = static_cast<double>(ofMembers.size());
    for (std::size_t member = 0; member < ofMembers.size(); ++member) {
      for (std::size_t i = 0; i < known.ratings.size(); ++i) {
        // Each member aims at an equal part of the rating: with two members and a rating of 4,
        // both aim at 2.
        const double predicted = known.ofMembers[member][i], share = known.ratings[i].value / members;
        // Skipping the squared share too keeps the three sums over the same ratings, as
        // ObjectiveAt needs.
        if (std::isnan(predicted) || std::isnan(share)) continue;
        ofMembers[member].squares.Add(predicted * predicted);
        ofMembers[member].products.Add(predicted * share);
        ofMembers[member].shares.Add(share * share);
      }
    }
    RETURN_IF_FAILED(taskGroup.Agree());
    // From here on the processes have the same sums, so they compute the same weights without
    // further exchange.
    taskGroup.Merge(std::span(ofMembers));
    return {};
  }
  double ObjectiveAt(const std::vector<double>& weights) const {
    double sum = 0;
    for (std::size_t i = 0; i < weights.size(); ++i) {
      const auto& [squares, products, shares] = ofMembers[i];
      // This is the expanded square, so the ratings aren't read again. Squares 20, products 26 and
      // shares 34 give 20 - 52 + 34 = 2 at weight 1, and 0.2 at weight 1.3.
      sum += weights[i] * (weights[i] * squares.Total() - 2 * products.Total()) + shares.Total();
    }
    return sum;
  }
  std::vector<double> SlopesAt(const std::vector<double>& weights) const {
    std::vector<double> slopes;
    for (std::size_t i = 0; i < weights.size(); ++i) {
      slopes.push_back(2 * (weights[i] * ofMembers[i].squares.Total() - ofMembers[i].products.Total()));
    }
    return slopes;
  }
  // The packed Hessian. Members without predictions get a tiny element, so that the minimum is unique.
  std::vector<double> Curvatures() const {
    constexpr double kTiny = 1e-9;
    const std::size_t members = ofMembers.size();
    double largest = 0;
    for (const Sums& its : ofMembers) largest = std::max(largest, 2 * its.squares.Total());
    std::vector<double> packed(PackedPlace(members, 0));
    for (std::size_t i = 0; i < members; ++i) {
      // Elements off the diagonal stay 0. If the largest element is 40, a member without
      // predictions gets 4e-8. Its slope is 0, so without constraints its weight stays as it was.
      packed[PackedPlace(i, i)] =
          largest > 0 ? std::max(2 * ofMembers[i].squares.Total(), kTiny * largest) : 1;
    }
    return packed;
  }

  // Combines predictions like the ensemble does.
  double Combine(const Predictions& some, std::size_t i, const std::vector<double>& weights) const {
    double sum = 0, used = 0;
    for (std::size_t member = 0; member < weights.size(); ++member) {
      const double predicted = some.ofMembers[member][i];
      if (std::isnan(predicted)) continue;
      sum += weights[member] * predicted;
      used += weights[member];
    }
    return rules.areShares ? sum / used : sum;
  }
  Status AddErrors(const Predictions& some, const std::vector<double>& weights, RatingErrors& errors) const {
    for (std::size_t i = 0; i < some.ratings.size(); ++i) {
      // This must come before Combine, whose mean would be 0 / 0 for such a rating.
      if (some.IsMissing(i)) continue;
      const auto& [user, item, rating] = some.ratings[i];
      // Without a fixed limit for liked items, the mean rating of the user takes its place.
      errors.Add(rating, Combine(some, i, weights), std::isnan(rules.liked) ? all.MeanOf(user) : rules.liked);
    }
    RETURN_IF_FAILED(taskGroup.Agree());
    taskGroup.Merge(std::span(&errors, 1));
    return {};
  }

  // Records the objective and the errors of the weighted sum.
  Status Evaluate(const std::vector<double>& weights) {
    RatingErrors errors, ofHeldOut;
    RETURN_IF_FAILED(AddErrors(known, weights, errors));
    RETURN_IF_FAILED(AddErrors(heldOut, weights, ofHeldOut));
    const double objective = ObjectiveAt(weights);
    const auto number = static_cast<double>(history.steps.size());
    // Positive if the objective fell. The first evaluation has nothing to compare with.
    const double change = history.steps.empty() ? kMissing : history.steps.back().objective - objective;
    double largest = 0;
    // With shares this needn't be near 0 at the end, since the constraints can hold the weights
    // away from the free minimum.
    for (const double slope : SlopesAt(weights)) largest = std::max(largest, std::abs(slope));
    history.evaluations.push_back({objective, errors.Means(), ofHeldOut.Means(), RatesOf(ofHeldOut.counts)});
    history.steps.push_back({.number = number,
                             .evaluations = number + 1,
                             .objective = objective,
                             .change = change,
                             .activeBounds = 0,
                             .size = 1,
                             .gradient = largest});
    return {};
  }

  // Shares must add up to 1 and not be negative. For two members the rows are (1, 1) with 1, then
  // (1, 0) and (0, 1) with 0; the equality comes first. PredictApproximately relies on the signs
  // for its error of a mean.
  LinearConstraints Constraints(std::size_t members) const {
    LinearConstraints constraints;
    if (!rules.areShares) return constraints;
    constraints.equalities = 1;
    constraints.rows.push_back({std::vector<double>(members, 1), 1});
    for (std::size_t i = 0; i < members; ++i) {
      constraints.rows.push_back({std::vector<double>(members), 0});
      constraints.rows.back().a[i] = 1;
    }
    return constraints;
  }

  // These are references, so the arguments of the constructor must outlive the fit.
  const TaskGroup& taskGroup;
  const Ratings& all;
  const EnsembleRules& rules;
  FitHistory& history;
  std::vector<Sums> ofMembers;
};

}  // namespace

// `weights` holds the initial weights on entry and the fitted ones on return. `assessed` is set
// only if there are held-out ratings; it has the same weights, but members that haven't seen these
// ratings.
Status BuildEnsemble(const TaskGroup& taskGroup, SharedRatings ratings, const RatingRows& known,
                     std::span<const EnsembleMember> members, const EnsembleRules& rules,
                     std::vector<double>& weights, FitHistory& history, SharedMethod& built,
                     SharedMethod& assessed) {
  WeightFit fit(taskGroup, *ratings, rules, history);
  fit.known.ratings = ListRatings(known.byUser, known.first);
  for (const EnsembleMember& each : members) {
    // The predictions must be in the order of ListRatings, because the fit pairs them by index.
    RETURN_IF_FAILED(each.method->PredictKnown(taskGroup, known, fit.known.ofMembers.emplace_back()));
  }
  std::vector<SharedMethod> others, own;
  fit.heldOut.ratings = ListRatings(known.heldOut, known.first);
  RETURN_IF_FAILED(taskGroup.Agree());
  // The total over the processes decides, so that they all take the same branch and its collective
  // steps match. With 0, 3 and 0 held-out ratings the last element is 3, and the first process
  // takes part too.
  const bool isAnyHeldOut = taskGroup.BeginsOf(fit.heldOut.ratings.size()).back() > 0;
  if (isAnyHeldOut)
    RETURN_IF_FAILED(PredictHeldOut(taskGroup, *ratings, members, rules.fallback, fit.heldOut, others));
  RETURN_IF_FAILED(fit.Run(weights));
  if (isAnyHeldOut) {
    // The rebuilt members share the reduced ratings, so this ensemble gets those instead of the
    // full ones.
    assessed = std::make_shared<Ensemble>(others.front()->ratings, others, weights, rules.areShares);
  }
  std::ranges::transform(members, std::back_inserter(own), &EnsembleMember::method);
  built = std::make_shared<Ensemble>(std::move(ratings), own, weights, rules.areShares);
  return {};
}

}  // namespace zolt
