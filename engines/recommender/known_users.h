// What all processes must know of some users to tell them something. Otherwise it lies with the one that has
// their ratings.
//
//   KnownUsers users;
//   RETURN_IF_FAILED(users.Gather(team, method, known, {&number, 1}));
//   Profile profile(*method.ratings);
//   users.Show(0, profile);
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "engines/recommender/method.h"

namespace zolt {

class KnownUsers {
 public:
  // All processes name the same users, in any order. What they have said may be less than all ratings:
  // `known`, which must stay as long as this. Where they are dealt, as the jobs of a team are, a process gets
  // to know its own ones only. Within a step of the team.
  Status Gather(const Team& team, const RecommenderMethod& method, const RatingRows& known,
                std::span<const std::uint32_t> users, bool areDealt = false);
  void Show(std::size_t place, Profile& profile) const;

 private:
  // Before the ratings, factors and items of a user, each of which takes whole words.
  struct Head {
    std::uint64_t place, ratings;
    double mean;
  };

  Status Deal(const Team& team, const Ratings& ratings);
  // Those from `begin` to below `end` whose ratings this process has.
  void Pack(const Ratings& ratings, std::size_t begin, std::size_t end);
  template <typename Value>
  void Pack(std::span<const Value> values);

  std::span<const std::uint32_t> numbers;
  std::vector<const UserFactors*> factors;
  std::vector<SimilarUsers> similar;
  const RatingRows* rows = nullptr;
  bool areHere = false;             // all of them
  std::vector<std::byte> bytes;     // otherwise: of those whom any process knows
  std::vector<std::size_t> places;  // of each there; their end: nobody knows him
};

}  // namespace zolt
