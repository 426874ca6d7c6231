#include <algorithm>
#include <cmath>

#include "engines/recommender/held_out.h"
#include "engines/recommender/method.h"
#include "host/api/formats.h"
#include "host/api/interruption.h"
#include "numeric/linear/sums.h"
#include "numeric/optimize/constrained.h"

namespace zolt {
namespace {

class Ensemble final : public RecommenderMethod {
 public:
  Ensemble(SharedRatings all, std::span<const SharedMethod> itsMembers, std::vector<double> itsWeights,
           bool itsAreShares)
      : RecommenderMethod(std::move(all)),
        members(itsMembers.begin(), itsMembers.end()),
        weights(std::move(itsWeights)),
        areShares(itsAreShares) {}

  // Who can't tell something has no say in it.
  void Predict(const Profile& user, std::span<const std::uint32_t> items,
               std::span<double> predicted) const override {
    std::vector<double> its(items.size()), used(items.size());
    std::ranges::fill(predicted, 0.0);
    for (std::size_t member = 0; member < members.size(); ++member) {
      members[member]->Predict(user, items, its);
      for (std::size_t i = 0; i < its.size(); ++i) {
        if (std::isnan(its[i])) continue;
        predicted[i] += weights[member] * its[i];
        used[i] += weights[member];
      }
    }
    if (!areShares) return;
    for (std::size_t i = 0; i < its.size(); ++i) predicted[i] /= used[i];
  }
  std::size_t FewestRatings() const override { return 1; }

  bool HasGlance() const override { return std::ranges::any_of(members, &RecommenderMethod::HasGlance); }
  Status LookAt(WorkerPool& pool, std::span<const Profile> users, Glance& seen) const override {
    const std::size_t items = ratings->ItemCount();
    CheckInterruption(2 * users.size() * items * sizeof(float));
    Glance its(users.size(), items);
    std::vector<float> used(areShares ? users.size() * items : 0);
    for (std::size_t member = 0; member < members.size(); ++member) {
      RETURN_IF_FAILED(members[member]->LookAt(pool, users, its));
      const auto weight = static_cast<float>(weights[member]);
      RETURN_IF_FAILED(RunJobs(pool, users.size(), users.size(), [&](std::size_t user) {
        const auto first = seen.ratings.begin() + static_cast<std::ptrdiff_t>(user * items);
        if (member == 0) std::fill_n(first, items, 0.0f);
        double& error = seen.errors[user] = member == 0 ? 0 : seen.errors[user];
        double largest = 0;
        for (std::size_t i = user * items; i < (user + 1) * items; ++i) {
          if (its.ratings[i] == Glance::kNothing) continue;
          seen.ratings[i] += weight * its.ratings[i];
          if (areShares) used[i] += weight;
          largest = std::max(largest, std::abs(double{its.ratings[i]}));
        }
        const double own = its.errors[user] + static_cast<double>(members.size()) * 0x1p-21 * largest;
        error = areShares ? std::max(error, own) : error + std::abs(weights[member]) * own;
        return Status();
      }));
    }
    if (!areShares) return {};
    std::ranges::transform(seen.ratings, used, seen.ratings.begin(), std::divides());
    return {};
  }

  void Describe(const Tell& tell) const override {
    tell(ZOLT_T_RECOMINFO_94D, FromAscii(std::to_string(members.size())));
  }

 private:
  const std::vector<SharedMethod> members;
  const std::vector<double> weights;
  const bool areShares;
};

// What all members say of ratings, each from the others of its user.
struct Opinions {
  const SparseMatrix<double>& ratings;
  std::vector<float> all{};  // rating by rating

  float* Of(const double& rating) {
    const std::size_t members = all.size() / ratings.Entries();
    return &all[static_cast<std::size_t>(&rating - ratings[0].values.data()) * members];
  }

  Status Hear(WorkerPool& pool, const SparseMatrix<double>& known, std::span<const SharedMethod> members) {
    if (ratings.Entries() == 0) return {};
    CheckInterruption(ratings.Entries() * members.size() * sizeof(float));
    all.resize(ratings.Entries() * members.size());
    PerWorker<Profile> profiles(pool);
    Hearing hearing{*this, known, members, profiles};
    return ratings.Run(pool, hearing);
  }

 private:
  struct Hearing {
    Opinions& opinions;
    const SparseMatrix<double>& known;
    std::span<const SharedMethod> members;
    PerWorker<Profile>& profiles;
    Profile* profile = nullptr;

    void Begin(Worker& worker) { profile = &profiles.Of(worker, *members.front()->ratings, Profile::kNone); }
    void Add(std::uint32_t user, const SparseRow<double>& row) {
      if (row.columns.empty()) return;
      profile->Show(user, known);
      std::vector<double> its(row.columns.size());
      float* const to = opinions.Of(row.values.front());
      for (std::size_t member = 0; member < members.size(); ++member) {
        members[member]->Predict(*profile, row.columns, its);
        for (std::size_t i = 0; i < its.size(); ++i) {
          to[i * members.size() + member] = static_cast<float>(its[i]);
        }
      }
    }
    void Merge(const Hearing&) {}
  };
};

// How far members are from their shares of the ratings: each should tell an equal part with its weight.
struct ShareErrors {
  Opinions& opinions;
  const Ratings& all;
  const std::vector<double>& weights;
  double liked;
  double count = 0, squares = 0, absolutes = 0;
  std::array<double, 4> counts{};
  // By member: what makes the squares a function of its weight.
  std::vector<double> ofSquares = std::vector<double>(weights.size()), ofProducts = ofSquares;

  void Add(std::uint32_t user, const SparseRow<double>& row) {
    const double lowest = std::isnan(liked) ? all.ofUsers[user].mean : liked;
    for (const double& rating : row.values) {
      if (std::isnan(rating)) continue;
      ++count;
      const float* const its = opinions.Of(rating);
      const double share = rating / static_cast<double>(weights.size());
      double sum = 0;
      for (std::size_t member = 0; member < weights.size(); ++member) {
        const double told = its[member];
        if (std::isnan(told)) continue;
        const double error = weights[member] * told - share;
        sum += weights[member] * told;
        squares += error * error;
        absolutes += std::abs(error);
        ofSquares[member] += told * told;
        ofProducts[member] += told * share;
      }
      ++counts[(sum >= lowest ? 0 : 2) + (rating >= lowest ? 0 : 1)];
    }
  }
  void Merge(const ShareErrors& other) {
    const auto add = [](auto& sums, const auto& others) {
      std::ranges::transform(sums, others, sums.begin(), std::plus());
    };
    count += other.count;
    squares += other.squares;
    absolutes += other.absolutes;
    add(counts, other.counts);
    add(ofSquares, other.ofSquares);
    add(ofProducts, other.ofProducts);
  }
  FitHistory::Errors Means() const { return {std::sqrt(squares / count), std::sqrt(absolutes / count)}; }
};

// Looks at the weights, and goes to the best ones in a single step: the squares are a quadratic function.
class WeightFit {
 public:
  WeightFit(WorkerPool& itsPool, const Ratings& itsRatings, const RatingRows& rows,
            const EnsembleRules& itsRules, FitHistory& itsHistory)
      : pool(itsPool),
        all(itsRatings),
        rules(itsRules),
        history(itsHistory),
        known{rows.byUser},
        heldOut{rows.heldOut} {}

  Status Run(std::span<const SharedMethod> members, std::vector<double>& weights) {
    RETURN_IF_FAILED(known.Hear(pool, known.ratings, members));
    RETURN_IF_FAILED(heldOut.Hear(pool, known.ratings, members));
    std::vector<double> slopes, curves;
    RETURN_IF_FAILED(Evaluate(weights, slopes, curves));
    const std::vector<double> step = MinimizeQuadratic(slopes, curves, Constraints(weights.size()), weights);
    std::ranges::transform(weights, step, weights.begin(), std::plus());
    RETURN_IF_FAILED(Evaluate(weights, slopes, curves));
    history.end = history.kGradientConverged;
    return {};
  }

 private:
  Status Evaluate(const std::vector<double>& weights, std::vector<double>& slopes,
                  std::vector<double>& curves) {
    const std::size_t members = weights.size();
    ShareErrors errors{known, all, weights, rules.liked}, ofHeldOut{heldOut, all, weights, rules.liked};
    RETURN_IF_FAILED(known.ratings.Run(pool, errors));
    FitHistory::Evaluation found{errors.squares, errors.Means()};
    if (heldOut.ratings.Entries() > 0) {
      RETURN_IF_FAILED(heldOut.ratings.Run(pool, ofHeldOut));
      found.ofHeldOut = ofHeldOut.Means();
      found.rates = RatesOf(ofHeldOut.counts);
    }
    slopes.assign(members, 0);
    curves.assign(PackedPlace(members, 0), 0);
    double largest = 0;
    for (std::size_t i = 0; i < members; ++i) {
      slopes[i] = 2 * (weights[i] * errors.ofSquares[i] - errors.ofProducts[i]);
      // One that never tells anything stays where it is.
      curves[PackedPlace(i, i)] = errors.ofSquares[i] > 0 ? 2 * errors.ofSquares[i] : 1;
      largest = std::max(largest, std::abs(slopes[i]));
    }
    const auto number = static_cast<double>(history.steps.size());
    const double change = history.steps.empty() ? kMissing : history.steps.back().objective - errors.squares;
    history.evaluations.push_back(found);
    history.steps.push_back({.number = number,
                             .evaluations = number + 1,
                             .objective = errors.squares,
                             .change = change,
                             .activeBounds = 0,
                             .size = 1,
                             .gradient = largest});
    return {};
  }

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

  WorkerPool& pool;
  const Ratings& all;
  const EnsembleRules& rules;
  FitHistory& history;
  Opinions known, heldOut;
};

}  // namespace

Status BuildEnsemble(WorkerPool& pool, SharedRatings ratings, const RatingRows& known,
                     std::span<const SharedMethod> members, const EnsembleRules& rules,
                     std::vector<double>& weights, FitHistory& history, SharedMethod& built) {
  RETURN_IF_FAILED(WeightFit(pool, *ratings, known, rules, history).Run(members, weights));
  built = std::make_shared<Ensemble>(std::move(ratings), members, weights, rules.areShares);
  return {};
}

}  // namespace zolt
