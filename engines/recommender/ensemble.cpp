#include <algorithm>
#include <cmath>

#include "engines/recommender/held_out.h"
#include "engines/recommender/method.h"
#include "host/api/formats.h"
#include "host/api/interruption.h"
#include "numeric/linear/sums.h"
#include "numeric/optimize/constrained.h"
#include "runtime/process/heap.h"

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
  bool TellsRatings() const override {
    return std::ranges::all_of(members, &RecommenderMethod::TellsRatings);
  }

  bool HasGlance() const override { return std::ranges::any_of(members, &RecommenderMethod::HasGlance); }
  Status LookAt(WorkerPool& pool, std::span<const Profile> users, const OwnItems& mine,
                Glance& seen) const override {
    const std::size_t items = mine.Size();
    CheckInterruption(2 * users.size() * items * sizeof(float));
    Glance its(users.size(), items);
    std::vector<float> used(areShares ? users.size() * items : 0);
    for (std::size_t member = 0; member < members.size(); ++member) {
      RETURN_IF_FAILED(members[member]->LookAt(pool, users, mine, its));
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

  void AddFactors(std::vector<const UserFactors*>& all) const override {
    for (const SharedMethod& member : members) member->AddFactors(all);
  }
  Status FindSimilar(const Team& team, std::span<const std::uint32_t> users,
                     std::vector<SimilarUsers>& found) const override {
    for (const SharedMethod& member : members) RETURN_IF_FAILED(member->FindSimilar(team, users, found));
    return {};
  }
  std::size_t MostAtOnce() const override {
    return (*std::ranges::min_element(members, {}, &RecommenderMethod::MostAtOnce))->MostAtOnce();
  }
  bool KnowsAllItems() const override {
    return std::ranges::all_of(members, &RecommenderMethod::KnowsAllItems);
  }
  void Describe(const Tell& tell) const override {
    tell(ZOLT_T_RECOMINFO_94D, FromAscii(std::to_string(members.size())));
  }

 private:
  const std::vector<SharedMethod> members;
  const std::vector<double> weights;
  const bool areShares;
};

// Some of a process's ratings, by user and item, and how many there are in all processes.
template <typename IsWanted>
Status Choose(const Team& team, const SparseMatrix<double>& byUser, std::uint32_t first, IsWanted isWanted,
              std::vector<Rating>& some, std::size_t& ofAll) {
  for (std::uint32_t row = 0; row < byUser.Rows(); ++row) {
    const auto [items, values] = byUser[row];
    for (std::size_t i = 0; i < items.size(); ++i) {
      if (isWanted(first + row, items[i])) some.push_back({first + row, items[i], values[i]});
    }
  }
  RETURN_IF_FAILED(team.Agree());
  ofAll = team.BeginsOf(some.size()).back();
  return {};
}

// What members say of ratings that they haven't seen, those of this process's users.
struct Opinions {
  std::vector<Rating> ratings{};
  std::vector<std::vector<double>> told{};  // by member; missing where it can't tell

  bool IsMissing(std::size_t i) const {
    return std::isnan(ratings[i].value) ||
           std::ranges::all_of(told, [=](const auto& its) { return std::isnan(its[i]); });
  }
};

// The members of an ensemble, as they would be had they learned less.
class Members {
 public:
  Members(const Team& itsTeam, const Ratings& itsRatings, std::span<const EnsembleMember> itsMembers)
      : team(itsTeam), all(itsRatings), members(itsMembers) {}

  // What they say of some of the hidden ratings. Both are in the order of users and items. Unless they are to
  // be kept, one is forgotten before the next one learns.
  Status Hear(std::span<const Rating> hidden, std::span<const Rating> some, Opinions& heard,
              std::vector<SharedMethod>* kept = nullptr) const {
    constexpr std::size_t kMany = std::size_t{1} << 20;
    if (all.rows.byUser.Entries() >= kMany) GiveBackMemory();  // of what it took to build the members
    RatingRows left;
    RETURN_IF_FAILED(all.rows.Without(team.Workers(), hidden, left));
    const auto rest = std::make_shared<Ratings>();
    RETURN_IF_FAILED(all.Choose(team, std::move(left), *rest));
    heard.told.resize(members.size());
    for (std::size_t i = 0; i < members.size(); ++i) {
      const auto& [method, known] = members[i];
      RatingRows its;
      SharedMethod made;
      std::vector<double> told;
      if (known) RETURN_IF_FAILED(known->Without(team.Workers(), hidden, its));
      RETURN_IF_FAILED(method->LearnAnew(team, rest, known ? its : rest->rows, made));
      RETURN_IF_FAILED(zolt::Hear(team, *made, some, rest->rows, told));
      heard.told[i].insert(heard.told[i].end(), told.begin(), told.end());
      if (kept) kept->push_back(made);
    }
    heard.ratings.insert(heard.ratings.end(), some.begin(), some.end());
    return {};
  }

 private:
  const Team& team;
  const Ratings& all;
  const std::span<const EnsembleMember> members;
};

// Looks at the weights, and goes to the best ones in a single step: the squares are a quadratic function. All
// processes add up what they know.
class WeightFit {
 public:
  WeightFit(const Team& itsTeam, const Ratings& itsRatings, const EnsembleRules& itsRules,
            FitHistory& itsHistory)
      : team(itsTeam), all(itsRatings), rules(itsRules), history(itsHistory) {}

  Opinions known, heldOut;

  Status Run(std::vector<double>& weights, bool areAny) {
    std::vector<double> products, slopes;
    RETURN_IF_FAILED(AddUp(weights, products, slopes));
    RETURN_IF_FAILED(Evaluate(weights, slopes));
    if (!areAny) return {};
    const std::vector<double> step =
        MinimizeQuadratic(slopes, products, Constraints(weights.size()), weights);
    std::ranges::transform(weights, step, weights.begin(), std::plus());
    RETURN_IF_FAILED(AddUp(weights, products, slopes));
    RETURN_IF_FAILED(Evaluate(weights, slopes));
    history.end = history.kGradientConverged;
    return {};
  }

 private:
  // What makes the squares a function of the weights, and its slopes. It begins as if one more rating said
  // that these are right: few ratings don't tell much of them, and members may be alike.
  Status AddUp(const std::vector<double>& weights, std::vector<double>& products,
               std::vector<double>& slopes) const {
    const std::size_t members = weights.size();
    std::vector<RatingSum> sums(PackedPlace(members, 0) + members + 1);  // of products, slopes and squares
    RatingSum* const slopeSums = &sums[PackedPlace(members, 0)];
    std::vector<double> told(members);
    for (std::size_t i = 0; i < known.ratings.size(); ++i) {
      if (known.IsMissing(i)) continue;
      const double unknown = rules.areShares ? Combine(known, i, weights) : 0;
      double error = -known.ratings[i].value;
      for (std::size_t member = 0; member < members; ++member) {
        const double its = known.told[member][i];
        told[member] = std::isnan(its) ? unknown : its;
        error += weights[member] * told[member];
        sums.back().Add(told[member] * told[member]);
        ++sums.back().count;
      }
      for (std::size_t a = 0; a < members; ++a) {
        slopeSums[a].Add(2 * error * told[a]);
        for (std::size_t b = 0; b <= a; ++b) sums[PackedPlace(a, b)].Add(2 * told[a] * told[b]);
      }
    }
    RETURN_IF_FAILED(team.Agree());
    team.Merge(std::span(sums));
    products.clear();
    slopes.clear();
    for (const RatingSum& sum : sums) (&sum < slopeSums ? products : slopes).push_back(sum.Total());
    slopes.pop_back();
    const double squares = sums.back().Total(), count = sums.back().count;
    for (std::size_t a = 0; a < members; ++a)
      products[PackedPlace(a, a)] += count > 0 ? 2 * squares / count : 1;
    return {};
  }

  // As the ensemble itself does.
  double Combine(const Opinions& heard, std::size_t i, const std::vector<double>& weights) const {
    double sum = 0, used = 0;
    for (std::size_t member = 0; member < weights.size(); ++member) {
      const double told = heard.told[member][i];
      if (std::isnan(told)) continue;
      sum += weights[member] * told;
      used += weights[member];
    }
    return rules.areShares ? sum / used : sum;
  }

  Status Judge(const Opinions& heard, const std::vector<double>& weights, RatingErrors& errors) const {
    for (std::size_t i = 0; i < heard.ratings.size(); ++i) {
      if (heard.IsMissing(i)) continue;
      const auto& [user, item, rating] = heard.ratings[i];
      errors.Add(rating, Combine(heard, i, weights),
                 std::isnan(rules.liked) ? all.MeanOf(user) : rules.liked);
    }
    RETURN_IF_FAILED(team.Agree());
    team.Merge(std::span(&errors, 1));
    return {};
  }

  Status Evaluate(const std::vector<double>& weights, const std::vector<double>& slopes) {
    RatingErrors errors, ofHeldOut;
    RETURN_IF_FAILED(Judge(known, weights, errors));
    RETURN_IF_FAILED(Judge(heldOut, weights, ofHeldOut));
    const double squares = errors.squares.Total();
    const auto number = static_cast<double>(history.steps.size());
    const double change = history.steps.empty() ? kMissing : history.steps.back().objective - squares;
    double largest = 0;
    for (const double slope : slopes) largest = std::max(largest, std::abs(slope));
    history.evaluations.push_back({squares, errors.Means(), ofHeldOut.Means(), RatesOf(ofHeldOut.counts)});
    history.steps.push_back({.number = number,
                             .evaluations = number + 1,
                             .objective = squares,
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

  const Team& team;
  const Ratings& all;
  const EnsembleRules& rules;
  FitHistory& history;
};

}  // namespace

Status BuildEnsemble(const Team& team, SharedRatings ratings, const RatingRows& known,
                     std::span<const EnsembleMember> members, const EnsembleRules& rules,
                     std::vector<double>& weights, FitHistory& history, SharedMethod& built,
                     SharedMethod& judged) {
  constexpr std::uint64_t kParts = 10, kMixed = 0x9E3779B97F4A7C15;  // the same in all processes
  constexpr std::size_t kEnough = 10'000;                            // ratings, to find some weights
  const Members all(team, *ratings, members);
  WeightFit fit(team, *ratings, rules, history);
  const auto isAny = [](std::uint32_t, std::uint32_t) { return true; };
  std::vector<Rating> heldOut;
  std::size_t heldOutCount, count = 0, more;
  RETURN_IF_FAILED(Choose(team, known.heldOut, known.first, isAny, heldOut, heldOutCount));
  // One part of the ratings after the other is hidden from the members, until enough have been heard.
  for (std::uint64_t part = 0; part < kParts && count < kEnough; ++part) {
    const auto isOfPart = [=](std::uint64_t user, std::uint32_t item) {
      return Numbering::Mix(user << 32 | item, kMixed) % kParts == part;
    };
    std::vector<Rating> some;
    RETURN_IF_FAILED(Choose(team, known.byUser, known.first, isOfPart, some, more));
    if (more == 0) continue;
    count += more;
    std::vector<Rating> both;
    if (!heldOut.empty()) {
      AskForRoom(both, some.size() + heldOut.size());
      both.reserve(some.size() + heldOut.size());
      std::ranges::merge(some, heldOut, std::back_inserter(both), {}, CellOf, CellOf);
    }
    RETURN_IF_FAILED(all.Hear(heldOut.empty() ? some : both, some, fit.known));
  }
  std::vector<SharedMethod> others, own;
  if (heldOutCount > 0) RETURN_IF_FAILED(all.Hear(heldOut, heldOut, fit.heldOut, &others));
  RETURN_IF_FAILED(fit.Run(weights, count > 0));
  if (!others.empty()) {
    judged = std::make_shared<Ensemble>(others.front()->ratings, others, weights, rules.areShares);
  }
  std::ranges::transform(members, std::back_inserter(own), &EnsembleMember::method);
  built = std::make_shared<Ensemble>(std::move(ratings), own, weights, rules.areShares);
  return {};
}

}  // namespace zolt
