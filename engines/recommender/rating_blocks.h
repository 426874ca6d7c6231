// Passes all ratings to all processes in blocks of items, so that no process needs memory for much more than
// its part. The ratings of its own items are stored.
//
//   RatingBlocks blocks(taskGroup, mine, known);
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
  RatingBlocks(const TaskGroup& itsTaskGroup, const LocalItems& itsItems, const RatingRows& itsRatings)
      : taskGroup(itsTaskGroup), mine(itsItems), known(itsRatings) {}

  // The following functions are steps of the task group.
  Status Cut();
  Status Next();

  bool HasNext() const { return byItem.size() + 1 < cuts.size(); }
  std::uint32_t Begin() const { return cuts[byItem.size() - 1]; }
  std::uint32_t End() const { return cuts[byItem.size()]; }
  // A single process has one block with all ratings.
  const SparseMatrix<double>& ByUser() const { return taskGroup.IsAlone() ? known.byUser : gathered; }
  // `item` must belong to this process and be less than End().
  SparseRow<double> OfItem(std::uint32_t item) const {
    std::size_t its = byItem.size() - 1;
    while (item < cuts[its]) --its;
    return byItem[its][item];
  }

 private:
  Status Gather();

  const TaskGroup& taskGroup;
  const LocalItems& mine;
  const RatingRows& known;
  std::vector<std::uint32_t> cuts;           // first items of the blocks, multiples of LocalItems::kInARow
  SparseMatrix<double> gathered;             // ratings of the last block by all users
  std::vector<SparseMatrix<double>> byItem;  // by block
};

}  // namespace zolt
