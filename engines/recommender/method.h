// A way to tell what users would say of items that they don't know yet. It is built from ratings and keeps
// what it has learned; the ratings live as long as it does.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "engines/recommender/ratings.h"

namespace zolt {

// A user as methods see him. Serves one thread, one user after the other.
class Profile {
 public:
  explicit Profile(const Ratings& all) : ratings(all), ofItems(all.ItemCount(), kMissing) {}

  // TextKeys::kNone stands for one whom nobody knows.
  void Show(std::uint32_t number, const SparseMatrix<double>& byUser);

  const Ratings& ratings;
  std::uint32_t user = TextKeys::kNone;
  double mean = kMissing;            // of his ratings, or of all
  std::vector<std::uint32_t> items;  // that he has rated, ascending
  std::vector<double> values;        // none is missing
  std::vector<double> ofItems;       // his first rating of each item, missing for most
};

class RecommenderMethod {
 public:
  using Tell = std::function<void(Status label, const Text& value)>;

  explicit RecommenderMethod(std::shared_ptr<const Ratings> itsRatings) : ratings(std::move(itsRatings)) {}
  virtual ~RecommenderMethod() = default;

  // Of each item; missing where that can't be told.
  virtual void Predict(const Profile& user, std::span<double> predicted) const = 0;
  // Who has fewer ratings is a new user, for whom means must do.
  virtual std::size_t FewestRatings() const { return 2; }
  virtual void Describe(const Tell&) const {}

  void PredictAny(const Profile& user, std::span<double> predicted) const;

  const std::shared_ptr<const Ratings> ratings;
};

using SharedMethod = std::shared_ptr<const RecommenderMethod>;
using SharedRatings = std::shared_ptr<const Ratings>;

// By the means of the user and of the item, each with the weight of its ratings.
SharedMethod MeanMethod(SharedRatings ratings);

// Methods learn from `known`, which may be less than all ratings.

// By how much better or worse an item is than those that the user has rated.
Status BuildSlopeOne(WorkerPool& pool, SharedRatings ratings, const RatingRows& known, SharedMethod& built);

struct NeighbourRules {
  enum Measure { kCosine = 1, kPearson = 2, kAdjustedCosine = 3 };

  int measure = kPearson;
  bool byThreshold = false;  // or as many as `most`
  int most = 10;
  double threshold = kMissing;
  bool withoutNegative = false;
};
// By the user's ratings of similar items.
Status BuildNeighbours(WorkerPool& pool, SharedRatings ratings, const RatingRows& known,
                       const NeighbourRules& rules, SharedMethod& built);

struct FactorRules {
  // What is made as small as possible: squared errors, with a penalty on each factor or on those of each
  // rating, or the divergence of ratings from predictions, which stay above 0.
  enum Loss { kSquares, kPenalty, kPenaltyByRating, kDivergence };

  bool isAlternating = true;  // least squares, with a penalty by rating; otherwise a search along gradients
  int loss = kPenaltyByRating;
  int factors = 1;
  double penalty = 0;  // on the squares of factors
  int iterations = 1, evaluations = 1;
  double tolerance = 0;  // of the relative change of the error; 0: none
  double slope = 0;      // the same of a search for its gradient
  double seed = 0;
  // Of a search: whether a rating is as high, not how high it is, with more weight for high ones.
  double liked = kMissing, confidence = 40;
};
struct FactorStep {  // what an iteration has come to
  double objective, rootMeanSquare, meanAbsolute;
};
struct FactorHistory {
  std::vector<FactorStep> steps;
  bool hasConverged = false;
};
// By factors of users and items whose products come near to the ratings.
Status BuildFactors(WorkerPool& pool, SharedRatings ratings, const RatingRows& known,
                    const FactorRules& rules, FactorHistory& history, SharedMethod& built);

// The best items of a list that keeps its order among equals.
class BestItems {
 public:
  struct Entry {
    std::uint32_t item;
    double rating;
  };
  explicit BestItems(std::size_t itsMost) : most(itsMost) {}

  void Offer(std::uint32_t item, double rating);
  std::vector<Entry> Take() { return std::move(entries); }

 private:
  const std::size_t most;
  std::vector<Entry> entries;
};

// For each user what he would like best of the items that he hasn't rated. Without a list of those that are
// wanted all are.
Status Recommend(WorkerPool& pool, const RecommenderMethod& method, std::span<const std::uint32_t> users,
                 std::size_t most, const std::vector<bool>& isWanted,
                 std::vector<std::vector<BestItems::Entry>>& found);

}  // namespace zolt
