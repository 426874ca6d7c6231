// Holds ratings out of the training data and measures how well a method predicts them.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "engines/recommender/recommender_method.h"

namespace zolt {

struct HoldOutRules {
  double proportion = kMissing;  // of users; missing or 0: nothing is held out
  std::int64_t perUser = 1;      // number of items per user; negative: all except so many
  double liked = kMissing;       // lowest rating of a liked item; missing: the user's mean
  double seed = 0;
  Fallback fallback = Fallback::Means;
};

// Errors of predicted ratings.
struct RatingErrors {
  double count = 0;
  CompensatedSum squares, absolutes;
  std::array<double, 4> counts{};  // true positives, false positives, false negatives, true negatives

  // Ignored if one of them is missing. `lowest` is the lowest rating of liked items.
  void Add(double rating, double predicted, double lowest);
  void Merge(const RatingErrors& other);
  FitHistory::Errors Means() const;
};

// Predicts ratings, which must be sorted by user, from `known`. Each process passes its own. Must be called
// within a step of the task group, like the following functions.
Status PredictRatings(const TaskGroup& taskGroup, const RecommenderMethod& method,
                      std::span<const Rating> some, const RatingRows& known, std::vector<double>& predicted,
                      Fallback fallback = Fallback::Means);

// Ratings that are held out, and how well a method predicts them.
struct HeldOut {
  HoldOutRules rules;
  std::int64_t users = 0, count = 0;  // number of users and ratings in all processes
  std::vector<Rating> ratings;        // of this process's users, by user and item
  std::array<double, 4> counts{};     // as in RatingErrors
  double rootMeanSquare = kMissing;

  // Draws users and their items. Fails with ZOLT_E_RECOM_HOLDOUT if too few users have enough ratings.
  Status Draw(const TaskGroup& taskGroup, const RatingRows& all);
  // Compares the held-out ratings with predictions from the other ones.
  Status Judge(const TaskGroup& taskGroup, const RecommenderMethod& method, const RatingRows& known);
};

// Returns precision, recall, specificity and accuracy; undefined ones are missing.
std::array<double, 4> RatesOf(const std::array<double, 4>& counts);

}  // namespace zolt
