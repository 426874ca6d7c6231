// Distributes the data of some users that predictions need. Otherwise only the process with their ratings has
// it.
//
//   SharedUsers users;
//   RETURN_IF_FAILED(users.Gather(taskGroup, method, known, {&number, 1}));
//   Profile profile(*method.ratings);
//   users.Show(0, profile);
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "engines/recommender/recommender_method.h"

namespace zolt {

class SharedUsers {
 public:
  // All processes must pass the same users, in any order, and `known`, which may contain fewer ratings than
  // the method and must outlive this object. With `areDistributed`, each process only gets the users that it
  // processes, distributed like the jobs of a task group. Must be called within a step of the task group.
  Status Gather(const TaskGroup& taskGroup, const RecommenderMethod& method, const RatingRows& known,
                std::span<const std::uint32_t> users, bool areDistributed = false);
  void Show(std::size_t place, Profile& profile) const;

 private:
  // Followed by the ratings, factors and items of a user, each padded to whole words.
  struct Header {
    std::uint64_t place, ratings;
    double mean;
  };

  Status Distribute(const TaskGroup& taskGroup, const Ratings& ratings);
  // Serializes the users from `begin` to `end` whose ratings this process has.
  void Pack(const Ratings& ratings, std::size_t begin, std::size_t end);
  template <typename Value>
  void Pack(std::span<const Value> values);

  std::span<const std::uint32_t> numbers;
  std::vector<const UserFactors*> factors;
  std::vector<SimilarUsers> similar;
  const RatingRows* rows = nullptr;
  bool areHere = false;             // this process has all users
  std::vector<std::byte> bytes;     // otherwise the serialized users
  std::vector<std::size_t> places;  // position of each user in `bytes`; their end if the user is unknown
};

}  // namespace zolt
