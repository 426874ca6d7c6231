// Interface of recommender methods, which predict ratings of unrated items. A method is built from ratings
// and stores what it has learned; it keeps the ratings alive.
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
#include "scan/task_group.h"

namespace zolt {

// Factors of users, stored on the process with their ratings.
struct UserFactors {
  std::size_t width = 0;
  std::vector<double> all;  // user by user
};

class RecommenderMethod;

// The most similar users for each of some users, in descending order, found on a grid.
struct SimilarUsers {
  struct User {
    double similarity;
    std::uint32_t member;
  };
  using List = AreaVector<User>;
  const RecommenderMethod* method;
  std::vector<List> ofEach;
};

// What replaces predictions that a method itself can't make.
enum class Fallback : std::uint8_t {
  Means,  // of the user's and the item's ratings
  // The same, but they ignore how many ratings an item has. Other clients than our own also get no
  // predictions of nearest neighbours for items without similar ones, and their users' own items if no others
  // are left.
  ForOtherClients,
  Nothing,  // missing values
};

// The data of one user that predictions use. Not thread-safe; can be reused for other users.
class Profile {
 public:
  explicit Profile(const Ratings& all, Fallback itsFallback = Fallback::Means)
      : ratings(all), fallback(itsFallback) {}

  // Selects a user with ratings that must outlive their use. `number` is TextKeys::kNone for an unknown user;
  // a missing mean is replaced with the overall one.
  void Show(std::uint32_t number, const SparseRow<double>& itsRow, double itsMean);
  void ShowFactors(const UserFactors& of, const double* userFactors) {
    factors.emplace_back(&of, userFactors);
  }
  // Returns null if the user has none.
  const double* FactorsIn(const UserFactors& of) const {
    const auto found = std::ranges::find(factors, &of, &std::pair<const UserFactors*, const double*>::first);
    return found == factors.end() ? nullptr : found->second;
  }
  // Returns null if the method hasn't searched for similar users.
  const SimilarUsers::List* SimilarBy(const RecommenderMethod& method) const {
    const auto found = std::ranges::find(similar, &method, &SimilarUsers::method);
    return found == similar.end() ? nullptr : &found->ofEach[place];
  }
  // Whether a rating is for the same item as the previous one, which takes precedence.
  bool IsAgain(std::size_t i) const { return i > 0 && items[i] == items[i - 1]; }
  // The default prediction: the mean of the user's and the item's mean.
  double Guess(std::uint32_t item) const {
    if (fallback == Fallback::Nothing) return kMissing;
    const RatingMean& its = ratings.ofItems[item];
    return ((fallback == Fallback::Means ? its.ShrunkTowards(ratings.usualMean) : its.mean) + mean) / 2;
  }

  const Ratings& ratings;
  const Fallback fallback;
  std::uint32_t user = TextKeys::kNone;
  SparseRow<double> row;             // all items of the user, including unrated ones
  double mean = kMissing;            // of the user's ratings, or of all
  std::vector<std::uint32_t> items;  // rated items, ascending
  std::vector<double> values;        // none is missing
  std::span<const SimilarUsers> similar;
  std::size_t place = 0;  // index in `similar`

 private:
  std::vector<std::pair<const UserFactors*, const double*>> factors;
};

// Approximate predictions of a process's items for some users, which exclude most items from the exact
// computation.
struct ApproximateRatings {
  static constexpr float kNothing = -std::numeric_limits<float>::infinity();

  ApproximateRatings(std::size_t users, std::size_t items) : ratings(users * items), errors(users) {}

  std::vector<float> ratings;  // user by user; missing if only the exact prediction can tell
  std::vector<double> errors;  // maximum error for each user
};

using SharedMethod = std::shared_ptr<const RecommenderMethod>;
using SharedRatings = std::shared_ptr<const Ratings>;

class RecommenderMethod {
 public:
  struct Label {  // from the message catalogue, or literal
    Label(Status known) : code(known) {}
    Label(TextView own) : text(own) {}
    Status code{};
    TextView text{};
  };
  using ReportProperty = std::function<void(const Label& label, const Text& value)>;

  explicit RecommenderMethod(SharedRatings itsRatings) : ratings(std::move(itsRatings)) {}
  virtual ~RecommenderMethod() = default;

  // Predicts the user's ratings of some of this process's items; missing if that isn't possible. Existing
  // ratings of the same item are ignored.
  virtual void Predict(const Profile& user, std::span<const std::uint32_t> items,
                       std::span<double> predicted) const = 0;
  // Predicts all items of this process for each of some users. Results for new users are undefined.
  virtual void PredictAll(std::span<const Profile> users, const LocalItems& mine,
                          std::span<double> predicted) const;
  // Predicts each known rating of this process's users from their other ratings, by user and item. Missing if
  // the method itself can't predict it. A step of the task group.
  virtual Status PredictKnown(const TaskGroup& taskGroup, const RatingRows& known,
                              std::vector<double>& predicted) const;
  // Whether PredictAll rounds differently than Predict. Listed items are then predicted again, since results
  // mustn't depend on the number of users per call or on the number of processes.
  virtual bool RoundsTogether() const { return false; }
  // Whether PredictApproximately is much faster than PredictAll.
  virtual bool HasApproximation() const { return false; }
  virtual Status PredictApproximately(ThreadPool& pool, std::span<const Profile> users,
                                      const LocalItems& mine, ApproximateRatings& approximate) const;
  // Users with fewer ratings are new users, who get predictions from means.
  virtual std::size_t FewestRatings() const { return 2; }
  // The popularity of each item, for users without other recommendations.
  virtual std::span<const double> Popularity() const { return {}; }
  // Adds the user factors that predictions need.
  virtual void AddFactors(std::vector<const UserFactors*>&) const {}
  // Finds similar users in all processes, before predictions for these users. All processes must pass the
  // same ones, within a step of the task group. MostAtOnce() is the number of users for which there is enough
  // memory.
  virtual Status FindSimilar(const TaskGroup&, std::span<const std::uint32_t>,
                             std::vector<SimilarUsers>&) const {
    return {};
  }
  virtual std::size_t MostAtOnce() const { return std::numeric_limits<std::size_t>::max(); }
  // Whether each process can predict all items. If there are many users, these are distributed instead.
  virtual bool KnowsAllItems() const { return false; }
  virtual void Describe(const ReportProperty&) const {}
  // Builds the same method from other ratings of the same users and items. Required for members of ensembles.
  virtual Status Rebuild(const TaskGroup&, SharedRatings, const RatingRows&, SharedMethod&) const {
    return ZOLT_E_INVALID_OPTION;
  }

  void PredictAny(const Profile& user, std::span<const std::uint32_t> items,
                  std::span<double> predicted) const;

  const SharedRatings ratings;
};

// Replaces an unspecified seed by a random one, the same in all processes. Must be called within a step of
// the task group.
Status AgreeOnSeed(const TaskGroup& taskGroup, double& seed);

// Predicts the mean of the user's and the item's ratings, weighted by their numbers.
SharedMethod MeanMethod(SharedRatings ratings);

// The following functions build methods from `known`, which may contain fewer ratings than `ratings`. They
// are steps of a task group; each process gets what it needs to predict its items.

// Slope One: uses the mean differences between the ratings of pairs of items.
Status BuildSlopeOne(const TaskGroup& taskGroup, SharedRatings ratings, const RatingRows& known,
                     SharedMethod& built);

struct NeighbourRules {
  enum Measure { kCosine = 1, kPearson = 2, kAdjustedCosine = 3 };

  int measure = kPearson;
  bool byThreshold = false;  // otherwise uses the `most` most similar ones
  int most = 10;
  double threshold = kMissing;
  bool withoutNegative = false;
  // For clusters: a prediction uses no more neighbours than the user has ratings, and the threshold applies
  // to the weight of coinciding points instead of their similarity.
  bool forOtherClients = false;
};
// Item-based collaborative filtering: uses the user's ratings of similar items.
Status BuildNeighbours(const TaskGroup& taskGroup, SharedRatings ratings, const RatingRows& known,
                       const NeighbourRules& rules, SharedMethod& built);

struct FactorRules {
  // The loss: squared errors, optionally with a penalty per factor or per rating, or the divergence of
  // ratings from predictions, which stay positive.
  enum Loss { kSquares, kPenalty, kPenaltyByRating, kDivergence };

  bool isAlternating = true;  // alternating least squares with a penalty per rating; otherwise L-BFGS
  int loss = kPenaltyByRating;
  int factors = 1;
  double penalty = 0;  // L2 penalty on factors; missing: chosen by the number and size of ratings
  int iterations = 1, evaluations = 1;
  double tolerance = 0;  // relative change of the error; 0: none
  double slope = 0;      // the same for the gradient of L-BFGS
  double seed = 0;
  // For L-BFGS with implicit feedback: ratings from `liked` on count as 1, others as 0; `confidence`
  // increases the weight of high ratings.
  double liked = kMissing, confidence = 40;
};
// The progress of a fit.
struct FitHistory {
  struct Errors {
    double rootMeanSquare = kMissing, meanAbsolute = kMissing;
  };
  struct Evaluation {
    double objective;
    Errors errors, ofHeldOut{};
    std::array<double, 4> rates{kMissing, kMissing, kMissing, kMissing};  // as in HeldOut
  };
  struct Step {
    double number, evaluations, objective, change, activeBounds, size, gradient;
  };
  std::vector<Evaluation> evaluations;
  std::vector<Step> steps;  // of L-BFGS
  enum End { kTooManySteps, kValueConverged, kGradientConverged } end = kTooManySteps;
};
// Matrix factorization. Continues from the factors of `built`, if it isn't null; fails with
// ZOLT_E_RECOM_METHOD_OUTDATED if that has other users or items.
Status BuildFactors(const TaskGroup& taskGroup, SharedRatings ratings, const RatingRows& known,
                    const FactorRules& rules, FitHistory& history, SharedMethod& built);

// Clusters of users or items, based on other data than the ratings.
struct SimilarityClusters {
  Text column;  // the column that identifies users or items
  bool ofUsers = false, byDensity = false;
  std::size_t count = 0;  // number of clusters
  Distance distance{};
  // By number in the ratings. All processes have all items; users are evenly distributed.
  std::size_t first = 0;
  std::vector<std::int32_t> clusters{};  // negative: in no cluster
  std::size_t dimension = 0;
  std::vector<double> points{};  // one after the other
};
// Uses the ratings of similar users, or the user's ratings of similar items. Only members of the same cluster
// are similar.
Status BuildClusters(const TaskGroup& taskGroup, SharedRatings ratings, const RatingRows& known,
                     SimilarityClusters alike, const NeighbourRules& rules, SharedMethod& built);
// Reuses the clusters with other rules.
SharedMethod WithRules(const SharedMethod& clusters, const NeighbourRules& rules);

// Frequent itemsets.
struct ItemsetList {
  Itemsets sets{};
  // Rated item for each item of the sets; TextKeys::kNone if there is none.
  std::vector<std::uint32_t> items{};
  std::vector<double> countsWith{};  // number of baskets with each of these items, also infrequent ones
  double baskets = 0, itemsets = 0, rules = 0;
  double leastConfidence = kMissing;  // missing: rank items by support instead of confidence
};
// Uses association rules from the user's items.
SharedMethod RuleMethod(SharedRatings ratings, ItemsetList known);
SharedMethod WithConfidence(const SharedMethod& rules, double least);
// The same, but for users whose items are ordered by name instead of rating.
SharedMethod ByNamesOfItems(const SharedMethod& rules);

struct EnsembleRules {
  bool areShares = false;               // weights are nonnegative and sum to 1
  double liked = kMissing;              // lowest held-out rating of a liked item; missing: the user's mean
  Fallback fallback = Fallback::Means;  // for held-out ratings
};
struct EnsembleMember {
  EnsembleMember(SharedMethod itsMethod, const RatingRows* itsKnown = nullptr)
      : method(std::move(itsMethod)), known(itsKnown) {}

  SharedMethod method;
  const RatingRows* known;  // the ratings it was built from, unless it is all
};
// Builds the weighted sum of other methods' predictions. The fit starts from the given weights and makes each
// member's weighted prediction of a known rating, based on the user's other ratings, approximate an equal
// share of that rating. `assessed` returns an ensemble of members that were built without the held-out
// ratings of `known`; it stays null if there are none.
Status BuildEnsemble(const TaskGroup& taskGroup, SharedRatings ratings, const RatingRows& known,
                     std::span<const EnsembleMember> members, const EnsembleRules& rules,
                     std::vector<double>& weights, FitHistory& history, SharedMethod& built,
                     SharedMethod& assessed);

// Selects the items with the highest scores in descending order; equal scores are ordered by item.
class BestItems {
 public:
  struct Entry {
    std::uint32_t item;
    double rating, score;
  };
  explicit BestItems(std::size_t itsMost) : most(itsMost) {}

  void Offer(const Entry& entry);
  // Lower scores can't be among the best.
  double Least() const { return least; }
  std::vector<Entry> Take();

 private:
  static constexpr auto IsBetter = [](const Entry& one, const Entry& other) {
    return one.score > other.score || (one.score == other.score && one.item < other.item);
  };

  const std::size_t most;
  double least = -std::numeric_limits<double>::infinity();
  std::vector<Entry> entries;  // heap with the worst one in front
};

// Recommends for each user the best items that the user hasn't rated. `isWanted` selects items; if it is
// empty, all are candidates. Other clients than our own get the highest predicted ratings; see Ranking for
// our own. Each process passes its own users and gets their results. A step of the task group.
Status Recommend(const TaskGroup& taskGroup, const RecommenderMethod& method,
                 std::span<const std::uint32_t> users, std::size_t most, const std::vector<char>& isWanted,
                 std::vector<std::vector<BestItems::Entry>>& found, Fallback fallback = Fallback::Means);

}  // namespace zolt
