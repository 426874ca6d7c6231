// Ratings that a method doesn't learn from, and how well it tells them.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "engines/recommender/method.h"

namespace zolt {

struct HoldOutRules {
  double proportion = kMissing;  // of the users; none or 0: nothing is held out
  std::int64_t perUser = 1;      // items of each; below 0: all but so many
  double liked = kMissing;       // the lowest such rating; without it the user's mean
  double seed = 0;
};

// How near predictions come to ratings.
struct RatingErrors {
  double count = 0;
  RatingSum squares, absolutes;
  std::array<double, 4> counts{};  // liked and told so, told so only, liked only, neither

  // Without one of them nothing is added. `lowest` is the least rating of what is liked.
  void Add(double rating, double predicted, double lowest);
  void Merge(const RatingErrors& other);
  FitHistory::Errors Means() const;
};

// Predicts some ratings, which are in the order of their users, from what is known of these. Each process
// asks for some. Within a step of the team, as what follows.
enum class Fallback { Means, Nothing };  // Nothing: what the method itself can't predict is missing
Status Hear(const Team& team, const RecommenderMethod& method, std::span<const Rating> some,
            const RatingRows& known, std::vector<double>& told, Fallback fallback = Fallback::Means);

struct HeldOut {
  HoldOutRules rules;
  std::int64_t users = 0, count = 0;  // ratings, of all processes
  std::vector<Rating> ratings;        // of this one's users, by user and item
  std::array<double, 4> counts{};     // as RatingErrors has them
  double rootMeanSquare = kMissing;

  // Draws users and their items. Fails with ZOLT_E_RECOM_HOLDOUT when too few have rated enough.
  Status Draw(const Team& team, const RatingRows& all);
  // By what the method says of users whose other ratings it knows.
  Status Judge(const Team& team, const RecommenderMethod& method, const RatingRows& known);
};

// Precision, recall, specificity and accuracy; missing where nothing tells them.
std::array<double, 4> RatesOf(const std::array<double, 4>& counts);

}  // namespace zolt
