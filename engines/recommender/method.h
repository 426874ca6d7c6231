// A way to tell what users would say of items that they don't know yet. It is built from ratings and keeps
// what it has learned; the ratings live as long as it does.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <limits>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "engines/recommender/ratings.h"
#include "engines/rules/itemsets.h"
#include "host/api/missing.h"
#include "numeric/statistics/distances.h"
#include "scan/team.h"

namespace zolt {

// What a method has found for each user, with the process that has his ratings.
struct UserFactors {
  std::size_t width = 0;
  std::vector<double> all;  // user after user
};

class RecommenderMethod;

// Who is like each of some users, the most similar one first, as a method has found them on a grid.
struct SimilarUsers {
  struct One {
    double similarity;
    std::uint32_t member;
  };
  using List = AreaVector<One>;
  const RecommenderMethod* method;
  std::vector<List> ofEach;
};

// A user as methods see him. Serves one thread, one user after the other.
class Profile {
 public:
  explicit Profile(const Ratings& all) : ratings(all) {}

  // With his ratings, which stay where they are. TextKeys::kNone stands for one whom nobody knows, and a
  // missing mean for that of all.
  void Show(std::uint32_t number, const SparseRow<double>& itsRow, double itsMean);
  void ShowFactors(const UserFactors& of, const double* his) { factors.emplace_back(&of, his); }
  // Null where there are none for him.
  const double* FactorsIn(const UserFactors& of) const {
    const auto found = std::ranges::find(factors, &of, &std::pair<const UserFactors*, const double*>::first);
    return found == factors.end() ? nullptr : found->second;
  }
  // Null where that method hasn't looked for them.
  const SimilarUsers::List* SimilarBy(const RecommenderMethod& method) const {
    const auto found = std::ranges::find(similar, &method, &SimilarUsers::method);
    return found == similar.end() ? nullptr : &found->ofEach[place];
  }
  // Whether one of his ratings is of the same item as the one before, which counts then.
  bool IsAgain(std::size_t i) const { return i > 0 && items[i] == items[i - 1]; }
  // Where nothing better is known, means do, unless the caller wants to know what the method itself says.
  double Guess(std::uint32_t item) const {
    return guesses ? (ratings.ofItems[item].mean + mean) / 2 : kMissing;
  }

  const Ratings& ratings;
  bool guesses = true;
  std::uint32_t user = TextKeys::kNone;
  SparseRow<double> row;             // all that he knows
  double mean = kMissing;            // of his ratings, or of all
  std::vector<std::uint32_t> items;  // that he has rated, ascending
  std::vector<double> values;        // none is missing
  std::span<const SimilarUsers> similar;
  std::size_t place = 0;  // among these

 private:
  std::vector<std::pair<const UserFactors*, const double*>> factors;
};

// What a method says of a process's items to some users, near enough to leave most of them out.
struct Glance {
  static constexpr float kNothing = -std::numeric_limits<float>::infinity();

  Glance(std::size_t users, std::size_t items) : ratings(users * items), errors(users) {}

  std::vector<float> ratings;  // user after user; missing where only a closer look can tell
  std::vector<double> errors;  // how far those of each user are off at most
};

using SharedMethod = std::shared_ptr<const RecommenderMethod>;
using SharedRatings = std::shared_ptr<const Ratings>;

class RecommenderMethod {
 public:
  struct Label {  // from the catalogue, or as it is
    Label(Status known) : code(known) {}
    Label(TextView own) : text(own) {}
    Status code{};
    TextView text{};
  };
  using Tell = std::function<void(const Label& label, const Text& value)>;

  explicit RecommenderMethod(SharedRatings itsRatings) : ratings(std::move(itsRatings)) {}
  virtual ~RecommenderMethod() = default;

  // Of some of the process's items; missing where that can't be told. What the user has said of an item
  // doesn't count for it.
  virtual void Predict(const Profile& user, std::span<const std::uint32_t> items,
                       std::span<double> predicted) const = 0;
  // Of all of them for each of some users, one after the other. What it says to new users doesn't matter.
  virtual void PredictAll(std::span<const Profile> users, const OwnItems& mine,
                          std::span<double> predicted) const;
  // Predicts each known rating of this process's users from their other ones, by user and item. What the
  // method itself can't predict is missing. A step of the team.
  virtual Status PredictKnown(const Team& team, const RatingRows& known,
                              std::vector<double>& predicted) const;
  // Whether it rounds otherwise then than for a few items, so that those of the list want a closer look: what
  // it says mustn't depend on how many are asked for together, nor on the number of processes.
  virtual bool RoundsTogether() const { return false; }
  // Whether a glance at all items takes much less than that.
  virtual bool HasGlance() const { return false; }
  virtual Status LookAt(WorkerPool& pool, std::span<const Profile> users, const OwnItems& mine,
                        Glance& seen) const;
  // Who has fewer ratings is a new user, for whom means must do.
  virtual std::size_t FewestRatings() const { return 2; }
  // Of each item, for users for whom nothing else is found: even what they know, when there is no other.
  virtual std::span<const double> Popularity() const { return {}; }
  // Adds the factors that it must know of each user to tell him something.
  virtual void AddFactors(std::vector<const UserFactors*>&) const {}
  // Adds what the processes must find out together about some users before that, and tells for how many at a
  // time there is room. All name the same ones, within a step of the team.
  virtual Status FindSimilar(const Team&, std::span<const std::uint32_t>, std::vector<SimilarUsers>&) const {
    return {};
  }
  virtual std::size_t MostAtOnce() const { return std::numeric_limits<std::size_t>::max(); }
  // Whether each process could speak for all items as well: then they divide the users, where there are many.
  virtual bool KnowsAllItems() const { return false; }
  virtual void Describe(const Tell&) const {}
  // The same method for other ratings of the same users and items. Those can that may be in an ensemble.
  virtual Status LearnAnew(const Team&, SharedRatings, const RatingRows&, SharedMethod&) const {
    return ZOLT_E_INVALID_OPTION;
  }

  void PredictAny(const Profile& user, std::span<const std::uint32_t> items,
                  std::span<double> predicted) const;

  const SharedRatings ratings;
};

// One that nobody has chosen is the same in all processes, too. Within a step of the team.
Status SettleSeed(const Team& team, double& seed);

// By the means of the user and of the item, each with the weight of its ratings.
SharedMethod MeanMethod(SharedRatings ratings);

// Methods learn from `known`, which may be less than all ratings. All processes build them, and what follows
// are steps of a team; each knows what it takes to speak for its items.

// By how much better or worse an item is than those that the user has rated.
Status BuildSlopeOne(const Team& team, SharedRatings ratings, const RatingRows& known, SharedMethod& built);

struct NeighbourRules {
  enum Measure { kCosine = 1, kPearson = 2, kAdjustedCosine = 3 };

  int measure = kPearson;
  bool byThreshold = false;  // or as many as `most`
  int most = 10;
  double threshold = kMissing;
  bool withoutNegative = false;
};
// By the user's ratings of similar items.
Status BuildNeighbours(const Team& team, SharedRatings ratings, const RatingRows& known,
                       const NeighbourRules& rules, SharedMethod& built);

struct FactorRules {
  // What is made as small as possible: squared errors, with a penalty on each factor or on those of each
  // rating, or the divergence of ratings from predictions, which stay above 0.
  enum Loss { kSquares, kPenalty, kPenaltyByRating, kDivergence };

  bool isAlternating = true;  // least squares, with a penalty by rating; otherwise a search along gradients
  int loss = kPenaltyByRating;
  int factors = 1;
  double penalty = 0;  // on the squares of factors; missing: by the number and size of the ratings
  int iterations = 1, evaluations = 1;
  double tolerance = 0;  // of the relative change of the error; 0: none
  double slope = 0;      // the same of a search for its gradient
  double seed = 0;
  // Of a search: whether a rating is as high, not how high it is, with more weight for high ones.
  double liked = kMissing, confidence = 40;
};
// How a fit has gone on.
struct FitHistory {
  struct Errors {
    double rootMeanSquare = kMissing, meanAbsolute = kMissing;
  };
  struct Evaluation {
    double objective;
    Errors errors, ofHeldOut{};
    std::array<double, 4> rates{kMissing, kMissing, kMissing, kMissing};  // as HeldOut has them
  };
  struct Step {
    double number, evaluations, objective, change, activeBounds, size, gradient;
  };
  std::vector<Evaluation> evaluations;
  std::vector<Step> steps;  // of a search
  enum End { kTooManySteps, kValueConverged, kGradientConverged } end = kTooManySteps;
};
// By factors of users and items whose products come near to the ratings. Goes on from those of a method that
// is given; one of other users or items fails with ZOLT_E_RECOM_METHOD_OUTDATED.
Status BuildFactors(const Team& team, SharedRatings ratings, const RatingRows& known,
                    const FactorRules& rules, FitHistory& history, SharedMethod& built);

// Which users or items are alike, by what is known of them beside the ratings.
struct Likeness {
  Text column;  // whose values these are
  bool ofUsers = false, byDensity = false;
  std::size_t count = 0;  // of the clusters
  Distance distance{};
  // By their numbers among the ratings. All processes know all items, and each one as many users as the
  // others.
  std::size_t first = 0;
  std::vector<std::int32_t> clusters{};  // below 0: in none
  std::size_t dimension = 0;
  std::vector<double> points{};  // one after the other
};
// By what similar users say, or by what the user says of similar items. Only those of a cluster are alike.
Status BuildClusters(const Team& team, SharedRatings ratings, const RatingRows& known, Likeness alike,
                     const NeighbourRules& rules, SharedMethod& built);
// The same clusters, of which others count.
SharedMethod WithRules(const SharedMethod& clusters, const NeighbourRules& rules);

// What often comes together.
struct KnownItemsets {
  Itemsets sets{};
  std::vector<std::uint32_t> items{};  // which rated one each of theirs is; TextKeys::kNone for others
  double baskets = 0, itemsets = 0, rules = 0;
  double leastConfidence = kMissing;  // without it, how often items come with the user's best ones counts
};
// By what comes with the items that the user has.
SharedMethod RuleMethod(SharedRatings ratings, KnownItemsets known);
SharedMethod WithConfidence(const SharedMethod& rules, double least);
// The same for users whose items count in the order of their names, not by their ratings.
SharedMethod ByNamesOfItems(const SharedMethod& rules);

struct EnsembleRules {
  bool areShares = false;   // weights are at least 0 and make 1 together
  double liked = kMissing;  // the lowest such rating among those held out; without it the user's mean
};
struct EnsembleMember {
  EnsembleMember(SharedMethod itsMethod, const RatingRows* itsKnown = nullptr)
      : method(std::move(itsMethod)), known(itsKnown) {}

  SharedMethod method;
  const RatingRows* known;  // what it has learned from, unless it is all
};
// The weighted sum of what other methods predict. The fit starts from the given weights. It brings each
// member's prediction of a known rating, from the user's other ones, times its weight near to an equal share
// of that rating. `judged` is an ensemble of members that were built without the ratings that are held out of
// `known`; it stays null if there are none.
Status BuildEnsemble(const Team& team, SharedRatings ratings, const RatingRows& known,
                     std::span<const EnsembleMember> members, const EnsembleRules& rules,
                     std::vector<double>& weights, FitHistory& history, SharedMethod& built,
                     SharedMethod& judged);

// The best items of all, the best first, and the first of equals.
class BestItems {
 public:
  struct Entry {
    std::uint32_t item;
    double rating;
  };
  explicit BestItems(std::size_t itsMost) : most(itsMost) {}

  void Offer(std::uint32_t item, double rating);
  // The same for all items.
  template <typename Number>
  void OfferAll(std::span<const Number> ratings);
  // What is less is of no interest any more.
  double Least() const { return least; }
  std::vector<Entry> Take();

 private:
  static constexpr auto IsBetter = [](const Entry& one, const Entry& other) {
    return one.rating > other.rating || (one.rating == other.rating && one.item < other.item);
  };

  const std::size_t most;
  double least = -std::numeric_limits<double>::infinity();
  std::vector<Entry> entries;  // a heap with the worst in front
};

// For each user what he would like best of the items that he hasn't rated. Without a list of those that are
// wanted all are. Each process asks for some users, and gets what is found for these. A step of the team.
Status Recommend(const Team& team, const RecommenderMethod& method, std::span<const std::uint32_t> users,
                 std::size_t most, const std::vector<char>& isWanted,
                 std::vector<std::vector<BestItems::Entry>>& found);

}  // namespace zolt
