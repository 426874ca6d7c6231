// All ratings, those of some items at a time, for processes that have some users each: at no time one of them
// has much more than its part. Of its own items it keeps what has come.
//
//   RatingBlocks blocks(team, mine, known);
//   RETURN_IF_FAILED(blocks.Cut());
//   while (blocks.HasNext()) {
//     RETURN_IF_FAILED(blocks.Next());
//     const auto [items, ratings] = blocks.ByUser()[17];  // from blocks.Begin() to below blocks.End()
//     ...
//   }
#pragma once

#include <cstdint>
#include <vector>

#include "engines/recommender/ratings.h"

namespace zolt {

class RatingBlocks {
 public:
  RatingBlocks(const Team& itsTeam, const OwnItems& itsItems, const RatingRows& itsRatings)
      : team(itsTeam), mine(itsItems), known(itsRatings) {}

  // What follows are steps of the team.
  Status Cut();
  Status Next();

  bool HasNext() const { return byItem.size() + 1 < cuts.size(); }
  std::uint32_t Begin() const { return cuts[byItem.size() - 1]; }
  std::uint32_t End() const { return cuts[byItem.size()]; }
  // A process that is alone has a single block with all ratings.
  const SparseMatrix<double>& ByUser() const { return team.IsAlone() ? known.byUser : gathered; }
  // One of this process, before End().
  SparseRow<double> OfItem(std::uint32_t item) const {
    std::size_t its = byItem.size() - 1;
    while (item < cuts[its]) --its;
    return byItem[its][item];
  }

 private:
  Status Gather();

  const Team& team;
  const OwnItems& mine;
  const RatingRows& known;
  std::vector<std::uint32_t> cuts;           // between items, in whole rows of those that are dealt
  SparseMatrix<double> gathered;             // what all users have said of the items of the last block
  std::vector<SparseMatrix<double>> byItem;  // of each block so far
};

}  // namespace zolt
